import type { LlmConnection, LlmConnectionWithStatus } from '@orvik/shared/config/llm-connections';
import { bridge } from '../../ui/bridge.ts';

/** Changes fields of a stored connection. Rejects when the server didn't take them. */
export async function saveConnection({ slug }: LlmConnectionWithStatus, change: Partial<LlmConnection>): Promise<void> {
  // The newest state: what the page shows may be older.
  const stored = await bridge().getLlmConnection(slug);
  if (!stored) throw new Error('Connection not found');
  await expectSuccess(bridge().saveLlmConnection({ ...stored, ...change }));
}

/** Turns an answer that reports a failure into one. */
export async function expectSuccess(answer: Promise<{ success: boolean; error?: string | undefined }>): Promise<void> {
  const { success, error } = await answer;
  if (!success) throw new Error(error);
}
