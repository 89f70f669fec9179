/*
 * Tests ConnectionSetup against a fake server, without any window. The start helper builds both
 * and returns logs: the calls in order, the saved payloads and each state that subscribers could
 * see. A table covers submitting credentials; separate tests cover the sign-ins, the choice of
 * slugs and a user who leaves in the middle of an attempt.
 */
import type { LlmConnection } from '@orvik/shared/config/llm-connections';
import type { LlmConnectionSetup } from '@orvik/shared/protocol/areas/connections';
import { expect, test, vi } from 'vitest';
import { ConnectionSetup, type ConnectionSetupOptions, type OnboardingState } from './connection-setup.ts';
import type { EndpointSetupValues, LlmSetupMethod } from './setup-payload.ts';

/**
 * The type of the server's calls is not exported, so it is taken from the options.
 */
type Api = ConnectionSetupOptions['api'];

/**
 * One test looks for this very object in the states, so it has to be handed over without copying.
 */
const GITHUB_CODE = { userCode: 'AB-12', verificationUri: 'https://github.com/login/device' };

/** A server that accepts everything unless told otherwise, and notes what it was asked. */
function start(options: Partial<ConnectionSetupOptions> & { answers?: Partial<Api>; stored?: string[] } = {}) {
  const calls: string[] = [];
  const saved: LlmConnectionSetup[] = [];
  // Builds a fake call that logs its name with its string arguments and resolves to a fixed
  // result. Objects are left out of the log: exchanging a code reads "exchange code claude-max-2",
  // while a connection test reads just "test".
  const note =
    <Result>(name: string, result: Result) =>
    async (...args: unknown[]): Promise<Result> => {
      calls.push([name, ...args.filter((arg) => typeof arg === 'string')].join(' '));
      return result;
    };
  // Only the slugs matter to the choice of a new one; the rest satisfies the type.
  const stored = (options.stored ?? []).map(
    (slug): LlmConnection => ({ slug, name: slug, providerType: 'anthropic', authType: 'api_key', createdAt: 0 }),
  );
  const api: Api = {
    listLlmConnections: async () => stored,
    testLlmConnectionSetup: note('test', { success: true }),
    // Written out because the payload has to be kept as well as the call noted.
    setupLlmConnection: async (setup) => {
      calls.push('save');
      saved.push(setup);
      return { success: true };
    },
    startChatGptOAuth: note('chatgpt', { success: true }),
    startCopilotOAuth: note('copilot', { success: true }),
    cancelCopilotOAuth: note('cancel', { success: true }),
    // Delivers the code at once, while subscribing, which is before the sign-in is started.
    onCopilotDeviceCode: (listener) => {
      listener(GITHUB_CODE);
      return () => calls.push('unsubscribe');
    },
    startClaudeOAuth: note('claude', { success: true }),
    exchangeClaudeCode: note('exchange', { success: true, token: 'token' }),
    clearClaudeOAuthState: note('clear', { success: true }),
    checkGitBash: async () => ({ found: true, path: null, platform: 'linux' }),
    browseForGitBash: async () => null,
    setGitBashPath: async () => ({ success: true }),
    ...options.answers,
  };
  const setup = new ConnectionSetup({ ...options, api });
  const history: OnboardingState[] = [];
  // Each change replaces the state object, so the entries keep what was true at their time.
  setup.subscribe(() => history.push(setup.getState()));
  return { setup, calls, saved, history };
}

const withMethod = (apiSetupMethod: LlmSetupMethod) => ({
  initial: { step: 'credentials', apiSetupMethod } as const,
});
/**
 * A loopback address, for which an empty key is accepted.
 */
const LOCAL = 'http://localhost:11434';
/**
 * Expected states are partial: they are compared with toMatchObject, which ignores fields not
 * named here.
 */
const DONE = { step: 'complete', credentialStatus: 'success', completionStatus: 'complete' };
const failed = (errorMessage: string) => ({ step: 'credentials', credentialStatus: 'error', errorMessage });

/**
 * Each row is one submission with the calls and the state it must lead to. A row without saved
 * expects nothing to reach the server's store.
 */
const submissions: {
  what: string;
  values: EndpointSetupValues;
  editedSlug?: string;
  answers?: Partial<Api>;
  calls: string[];
  saved?: object;
  state: object;
}[] = [
  {
    what: 'a key is tested, then saved',
    values: { apiKey: 'sk-1' },
    calls: ['test', 'save'],
    saved: { slug: 'anthropic-api', credential: 'sk-1' },
    state: DONE,
  },
  {
    what: 'a server on this computer is tested and saved with an empty key',
    values: { apiKey: '', baseUrl: LOCAL, models: ['qwen3-coder'], connectionDefaultModel: 'qwen3-coder' },
    calls: ['test', 'save'],
    saved: { credential: '', baseUrl: LOCAL, defaultModel: 'qwen3-coder' },
    state: DONE,
  },
  {
    what: 'any other address needs a key',
    values: { apiKey: ' ', baseUrl: 'https://models.example.com' },
    calls: [],
    state: failed('Please enter a valid API key'),
  },
  {
    what: 'an edited connection keeps its key',
    values: { apiKey: '', baseUrl: 'https://models.example.com' },
    editedSlug: 'mine',
    calls: ['save'],
    saved: { slug: 'mine', credential: undefined, baseUrl: 'https://models.example.com' },
    state: DONE,
  },
  {
    what: 'a failed test saves nothing',
    values: { apiKey: 'sk-1' },
    answers: { testLlmConnectionSetup: async () => ({ success: false, error: 'Invalid API key' }) },
    calls: [],
    state: failed('Invalid API key'),
  },
  {
    what: 'a failed save stays on the step',
    values: { apiKey: 'sk-1' },
    answers: { setupLlmConnection: async () => ({ success: false }) },
    calls: ['test'],
    state: { ...failed('Failed to save configuration'), completionStatus: 'saving' },
  },
  {
    what: 'a lost server is reported',
    values: { apiKey: 'sk-1' },
    answers: { testLlmConnectionSetup: () => Promise.reject(new Error('Not connected')) },
    calls: [],
    state: failed('Not connected'),
  },
];

test.each(submissions)('$what', async ({ values, editedSlug, answers = {}, calls, saved, state }) => {
  // Failed saves are logged by the code under test; this keeps them out of the test output.
  vi.spyOn(console, 'error').mockReturnValue();
  const run = start({ ...withMethod('anthropic_api_key'), editedSlug, answers });
  await run.setup.handleSubmitCredential(values);
  expect(run.calls).toEqual(calls);
  expect(run.setup.getState()).toMatchObject(state);
  if (saved) expect(run.saved[0]).toMatchObject(saved);
});

test('Bedrock is saved without a test and without an endpoint', async () => {
  const { setup, calls, saved } = start(withMethod('omni_api_key'));
  // The empty key would be refused for other methods, and the custom endpoint is passed in to show
  // that it does not reach the payload.
  await setup.handleSubmitCredential({
    apiKey: '',
    bedrockAuthMethod: 'environment',
    awsRegion: 'us-east-1',
    customEndpoint: { api: 'openai-completions' },
  });
  expect(calls).toEqual(['save']);
  expect(saved[0]).toMatchObject({ bedrockAuthMethod: 'environment', awsRegion: 'us-east-1' });
  expect(saved[0]?.customEndpoint).toBeUndefined();
});

test('a further connection of a kind gets a number before its sign-in starts', async () => {
  const stored = ['chatgpt-plus', 'chatgpt-plus-2'];
  const { setup, calls, saved } = start({ ...withMethod('omni_chatgpt_oauth'), stored });
  await setup.handleStartOAuth();
  // The slug is part of the first call, which shows that it was chosen before the sign-in and not
  // at the save. With two connections stored, the next number is 3.
  expect(calls).toEqual(['chatgpt chatgpt-plus-3', 'save']);
  // An exact comparison, so it would also fail if the new connection were marked as updateOnly.
  expect(saved).toEqual([{ slug: 'chatgpt-plus-3', credential: undefined }]);
});

test('signing in again updates the connection that is there', async () => {
  const { setup, saved } = start({ ...withMethod('omni_chatgpt_oauth'), editedSlug: 'chatgpt-plus' });
  await setup.handleStartOAuth();
  expect(saved).toMatchObject([{ slug: 'chatgpt-plus', updateOnly: true }]);
});

test('the code for GitHub shows during the sign-in alone', async () => {
  // The sign-in fails here to show that the listener is removed on that path too. This replacement
  // logs nothing, hence the single "unsubscribe" below.
  const startCopilotOAuth = async () => ({ success: false, error: 'Expired' });
  const { setup, calls, history } = start({ answers: { startCopilotOAuth } });
  await setup.handleStartOAuth('omni_copilot_oauth');
  // The final state no longer has the code, so only the history can show that it was there.
  expect(history.some(({ copilotDeviceCode }) => copilotDeviceCode === GITHUB_CODE)).toBe(true);
  expect(calls).toEqual(['unsubscribe']);
  expect(setup.getState()).toMatchObject({ ...failed('Expired'), copilotDeviceCode: undefined });
});

test('the code of the Claude page is exchanged for the connection that was begun', async () => {
  const { setup, calls, saved } = start({ ...withMethod('claude_oauth'), stored: ['claude-max'] });
  await setup.handleStartOAuth();
  // The first half ends idle, waiting for the user to paste the code.
  expect(setup.getState()).toMatchObject({ isWaitingForCode: true, credentialStatus: 'idle' });
  await setup.submitAuthCode('code');
  // The slug chosen in the first half comes back in the exchange, although the caller passes only
  // the code.
  expect(calls).toEqual(['claude', 'exchange code claude-max-2', 'save']);
  expect(saved).toMatchObject([{ slug: 'claude-max-2', credential: 'token' }]);
});

test('keys are no sign-in', async () => {
  const { setup, calls } = start(withMethod('anthropic_api_key'));
  await setup.handleStartOAuth();
  expect(setup.getState()).toMatchObject(failed('This connection uses API keys, not OAuth.'));
  expect(calls).toEqual([]);
});

test('nothing is saved for a user who went back during the test', async () => {
  // Holds the connection test open until the user has left the step.
  const answer = Promise.withResolvers<{ success: boolean }>();
  const { setup, calls } = start({
    ...withMethod('anthropic_api_key'),
    answers: { testLlmConnectionSetup: () => answer.promise },
  });
  // Not awaited: it runs up to the pending test and stops there, so goTo happens in the middle of
  // the attempt.
  const submitted = setup.handleSubmitCredential({ apiKey: 'sk-1' });
  setup.goTo('provider-select');
  answer.resolve({ success: true });
  await submitted;
  expect(calls).toEqual([]);
  // The late success must not change the step that the user went to.
  expect(setup.getState()).toMatchObject({ step: 'provider-select', credentialStatus: 'idle' });
});
