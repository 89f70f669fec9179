import { getDefaultLlmConnection, getLlmConnection } from '../config/llm-storage.ts';
import { getActiveWorkspace } from '../config/storage.ts';
import { getCredentialManager } from '../credentials/manager.ts';
import type { AuthState, SetupNeeds } from '../protocol/areas/sign-in.ts';

const MASK = '••••';

/** How the default connection is signed in. Secrets are masked: the state is for windows. */
export async function getAuthState(): Promise<AuthState> {
  const active = getActiveWorkspace();
  return { billing: await getBillingState(), workspace: { hasWorkspace: active !== null, active } };
}

/** A user who put the set-up off is not asked again, even without any connection. */
export function getSetupNeeds({ billing }: AuthState, isDeferred: boolean): SetupNeeds {
  const needsBillingConfig = billing.type === null;
  const needsCredentials = !needsBillingConfig && !billing.hasCredentials;
  return {
    needsBillingConfig,
    needsCredentials,
    isFullyConfigured: isDeferred || !(needsBillingConfig || needsCredentials),
    needsMigration: billing.migrationRequired,
  };
}

async function getBillingState(): Promise<AuthState['billing']> {
  const slug = getDefaultLlmConnection();
  const connection = slug && getLlmConnection(slug);
  if (!connection) return { type: null, hasCredentials: false, apiKey: null, claudeOAuthToken: null };
  const { authType, baseUrl } = connection;
  const credentials = getCredentialManager();
  const hasCredentials = await credentials.hasLlmCredentials(slug, authType);
  if (authType === 'oauth') {
    const account = await credentials.getLlmOAuth(slug);
    const claudeOAuthToken = account?.accessToken ? MASK : null;
    return { type: 'oauth_token', hasCredentials, apiKey: null, claudeOAuthToken };
  }
  const usesKey = authType === 'api_key' || authType === 'api_key_with_endpoint' || authType === 'bearer_token';
  return {
    type: 'api_key',
    // An endpoint of the user's own may need no key.
    hasCredentials: hasCredentials || (usesKey && Boolean(baseUrl)),
    apiKey: usesKey && hasCredentials ? MASK : null,
    claudeOAuthToken: null,
  };
}
