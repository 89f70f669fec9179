import { getCredentialManager } from '@orvik/shared/credentials/manager';
import { type CopilotTokens, noSignIns, type SignInsPort } from '@orvik/shared/ports/sign-ins';
import { CLIENT_OPEN_EXTERNAL } from '@orvik/shared/protocol/capabilities';
import { type HeadlessServer, startHeadlessServer } from '@orvik/testkit/headless-server';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';

let host: HeadlessServer;
const deviceLogins: PromiseWithResolvers<CopilotTokens>[] = [];
let exchanges = 0;
let hasClaudeState = false;
let states = 0;

const signIns: SignInsPort = {
  ...noSignIns,
  prepareChatGptOAuth: () => ({ authUrl: 'https://chat', state: `state-${++states}`, codeVerifier: 'v' }),
  exchangeChatGptTokens: async (code, verifier) => {
    exchanges++;
    if (code === 'bad') throw new Error('Refused');
    return { accessToken: code + verifier, idToken: 'i', refreshToken: 'r' };
  },
  loginGitHubCopilot: ({ onDeviceCode, signal }) => {
    const login = Promise.withResolvers<CopilotTokens>();
    signal?.addEventListener('abort', () => login.reject(new Error('GitHub Copilot login cancelled')));
    deviceLogins.push(login);
    onDeviceCode({ userCode: 'AB-12', verificationUri: 'https://device' });
    return login.promise;
  },
  prepareClaudeOAuth: () => {
    hasClaudeState = true;
    return 'https://claude';
  },
  hasValidOAuthState: () => hasClaudeState,
  exchangeClaudeCode: async () => ({
    accessToken: 'claude-access-token-0123456789',
    refreshToken: 'claude-refresh',
    expiresAt: Date.now() + 3_600_000,
    account: { uuid: 'u', emailAddress: 'ann@example.com' },
  }),
};

beforeAll(async () => {
  host = await startHeadlessServer({ ports: { signIns } });
});
afterEach(() => vi.unstubAllEnvs());
afterAll(() => host.dispose());

test('a ChatGPT sign-in is ended once, by who began it', async () => {
  const { client } = host;
  const other = host.connect();
  const { state, flowId } = await client.invoke('chatgpt:startOAuth', 'chatgpt-plus');
  const complete = (code = 'c') => client.invoke('chatgpt:completeOAuth', { state, flowId, code });
  await expect(other.invoke('chatgpt:completeOAuth', { state, flowId, code: 'c' })).rejects.toThrow('different client');
  await other.invoke('chatgpt:cancelOAuth', { state });
  other.destroy();

  const [first, second] = await Promise.allSettled([complete(), complete()]);
  expect(first).toMatchObject({ value: { success: true } });
  expect(second).toMatchObject({ reason: { message: 'Unknown or expired ChatGPT OAuth flow' } });
  expect(exchanges).toBe(1);
  expect(await client.invoke('chatgpt:getAuthStatus', 'chatgpt-plus')).toMatchObject({ authenticated: true });
  expect(await getCredentialManager().getLlmOAuth('chatgpt-plus')).toMatchObject({ accessToken: 'cv' });
  expect(await client.invoke('chatgpt:logout', 'chatgpt-plus')).toEqual({ success: true });
  expect(await client.invoke('chatgpt:getAuthStatus', 'chatgpt-plus')).toEqual({ authenticated: false });

  const next = await client.invoke('chatgpt:startOAuth', 'chatgpt-plus');
  expect(await client.invoke('chatgpt:completeOAuth', { ...next, code: 'bad' })).toEqual({
    success: false,
    error: 'Refused',
  });
});

test('a token that ends soon counts only with a refresh token', async () => {
  const status = async (refresh: object) => {
    const expiresAt = Date.now() + 4 * 60_000;
    await getCredentialManager().setLlmOAuth('chatgpt-plus', { accessToken: 'a', expiresAt, ...refresh });
    return (await host.client.invoke('chatgpt:getAuthStatus', 'chatgpt-plus')).authenticated;
  };
  expect(await status({})).toBe(false);
  expect(await status({ refreshToken: 'r' })).toBe(true);
});

test('a newer GitHub sign-in ends the older one', async () => {
  const start = () => host.client.invoke('copilot:startOAuth', 'github-copilot');
  expect(await start()).toEqual({ success: false, error: expect.stringMatching(/^Quenlow disables/) });
  expect(deviceLogins).toHaveLength(0);

  vi.stubEnv('ORVIK_DEBUG', '1');
  vi.stubEnv('QUENLOW_ENABLE_OMNI_DEV', '1');
  const client = host.connect({ clientCapabilities: [CLIENT_OPEN_EXTERNAL] });
  const opened = new Promise((resolve) => client.handleCapability(CLIENT_OPEN_EXTERNAL, resolve));
  const code = new Promise((resolve) => client.on('copilot:deviceCode', resolve));
  const older = start();
  await expect.poll(() => deviceLogins.length).toBe(1);
  const newer = client.invoke('copilot:startOAuth', 'github-copilot');
  expect(await older).toEqual({ success: false, error: 'GitHub Copilot login cancelled' });
  expect(await code).toEqual({ userCode: 'AB-12', verificationUri: 'https://device' });
  expect(await opened).toBe('https://device');
  deviceLogins[1]?.resolve({ access: 'a', refresh: 'g', expires: 5 });
  expect(await newer).toEqual({ success: true });
  expect(await getCredentialManager().getLlmOAuth('github-copilot')).toEqual({
    accessToken: 'a',
    refreshToken: 'g',
    expiresAt: 5,
  });
  client.destroy();
});

test('the Claude token stays on the server, whole, through the set-up that follows', async () => {
  const { client } = host;
  const slug = 'claude-max';
  expect(await client.invoke('onboarding:exchangeClaudeCode', 'code', slug)).toEqual({
    success: false,
    error: 'OAuth session expired. Please start again.',
  });
  expect(await client.invoke('onboarding:startClaudeOAuth')).toEqual({ success: true, authUrl: 'https://claude' });
  const { token, identity } = await client.invoke('onboarding:exchangeClaudeCode', 'code', slug);
  expect(token).not.toContain('claude');
  const setup = { slug, credential: token, oauthIdentity: identity };
  expect(await client.invoke('settings:setupLlmConnection', setup)).toEqual({ success: true });
  const stored = { accessToken: 'claude-access-token-0123456789', refreshToken: 'claude-refresh' };
  expect(await getCredentialManager().getLlmOAuth(slug)).toMatchObject(stored);
  expect(await getCredentialManager().getClaudeOAuthCredentials()).toMatchObject({ ...stored, source: 'native' });
  expect(await client.invoke('onboarding:getAuthState')).toMatchObject({
    authState: { billing: { type: 'oauth_token', claudeOAuthToken: '••••', apiKey: null } },
    setupNeeds: { isFullyConfigured: true },
  });
});
