/*
 * Derives the setup method from a connection's provider and login type, and tells from a method's
 * name whether it uses an account.
 */
import type { LlmConnection } from '@orvik/shared/config/llm-connections';
import type { LlmSetupMethod } from './setup-payload.ts';

/** The way in which a stored connection is set up again. */
export function methodOfConnection(
  connection: Pick<LlmConnection, 'providerType' | 'authType' | 'omniAuthProvider'>,
): LlmSetupMethod {
  const { providerType, authType, omniAuthProvider } = connection;
  const isAccount = authType === 'oauth';
  if (providerType === 'anthropic') return isAccount ? 'claude_oauth' : 'anthropic_api_key';
  if (!isAccount) return 'omni_api_key';
  return omniAuthProvider === 'github-copilot' ? 'omni_copilot_oauth' : 'omni_chatgpt_oauth';
}

export function usesAccount(method: LlmSetupMethod): boolean {
  // Relies on the ending: 'omni_copilot_oauth' passes, 'omni_api_key' does not.
  return method.endsWith('_oauth');
}
