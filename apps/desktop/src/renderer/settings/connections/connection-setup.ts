/*
 * Holds the state of connecting a model and the operations that move it from step to step,
 * independent of any view. Each operation calls the server and merges the outcome into an
 * immutable state, after which subscribers are told. Attempts are numbered: starting one or
 * leaving a step raises the number, and an answer to an older attempt is ignored. Keys are tested
 * and then saved; sign-ins choose a slug first, because tokens are stored under it, and then save
 * the connection. The Claude sign-in spans two calls, joined by a remembered slug.
 */
import { isLoopbackBaseUrl } from '@orvik/shared/config/llm-connections';
import type { RequestResult } from '@orvik/shared/protocol/channel-types';
import { messageOf } from '@orvik/shared/utils/errors';
import type { DesktopApi } from '../../../shared/desktop-api.ts';
import {
  buildSetupPayload,
  buildTestRequest,
  type EndpointSetupValues,
  type LlmSetupMethod,
  newConnectionSlug,
  type SaveOptions,
} from './setup-payload.ts';

export type OnboardingStep = 'welcome' | 'git-bash' | 'provider-select' | 'local-model' | 'credentials' | 'complete';

/**
 * Also idle while a Claude sign-in waits for its code; isWaitingForCode tells the two apart.
 */
export type CredentialStatus = 'idle' | 'validating' | 'success' | 'error';

/** What the user types on GitHub's page during a sign-in. */
export interface CopilotDeviceCode {
  userCode: string;
  verificationUri: string;
}

export interface OnboardingState {
  step: OnboardingStep;
  /** The set-up changes an existing one. */
  isExistingUser: boolean;
  isCheckingGitBash: boolean;
  /**
   * Undefined until a check has answered, and still so if the check failed.
   */
  gitBashStatus: RequestResult<'gitbash:check'> | undefined;
  isRecheckingGitBash: boolean;
  /** Of the step in view. */
  errorMessage: string | undefined;
  credentialStatus: CredentialStatus;
  apiSetupMethod: LlmSetupMethod | undefined;
  /**
   * Starts as 'saving' and keeps that value after a failed save; credentialStatus and errorMessage
   * tell of the failure.
   */
  completionStatus: 'saving' | 'complete';
  /** The browser shows a code for the user to paste. */
  isWaitingForCode: boolean;
  copilotDeviceCode: CopilotDeviceCode | undefined;
}

/**
 * Only the calls used here, so a plain object can take the place of the whole bridge.
 */
type SetupApi = Pick<
  DesktopApi,
  | 'listLlmConnections'
  | 'setupLlmConnection'
  | 'testLlmConnectionSetup'
  | 'startChatGptOAuth'
  | 'startCopilotOAuth'
  | 'cancelCopilotOAuth'
  | 'onCopilotDeviceCode'
  | 'startClaudeOAuth'
  | 'exchangeClaudeCode'
  | 'clearClaudeOAuthState'
  | 'checkGitBash'
  | 'browseForGitBash'
  | 'setGitBashPath'
>;

export interface ConnectionSetupOptions {
  api: SetupApi;
  /**
   * Overrides the defaults field by field, for instance to start at the credentials.
   */
  initial?: Partial<OnboardingState> | undefined;
  /** The connection that is edited or signed in to again; absent for a new one. */
  editedSlug?: string | undefined;
  onSaved?: ((slug: string) => void) | undefined;
}

const INITIAL: OnboardingState = {
  step: 'welcome',
  isExistingUser: false,
  isCheckingGitBash: false,
  gitBashStatus: undefined,
  isRecheckingGitBash: false,
  errorMessage: undefined,
  credentialStatus: 'idle',
  apiSetupMethod: undefined,
  completionStatus: 'saving',
  isWaitingForCode: false,
  copilotDeviceCode: undefined,
};

/** Connects a model step by step. Failures become part of the state, nothing is thrown. */
export class ConnectionSetup {
  #state: OnboardingState;
  readonly #api: SetupApi;
  readonly #editedSlug: string | undefined;
  readonly #onSaved: ((slug: string) => void) | undefined;
  readonly #listeners = new Set<() => void>();
  /** Raised when the user goes elsewhere: what was begun before must not act on the new step. */
  #generation = 0;
  /** Where the running Claude sign-in will be saved. */
  #claudeSlug: string | undefined;

  constructor({ api, initial, editedSlug, onSaved }: ConnectionSetupOptions) {
    this.#api = api;
    this.#state = { ...INITIAL, ...initial };
    this.#editedSlug = editedSlug;
    this.#onSaved = onSaved;
  }

  /**
   * An arrow function, like subscribe, so that both can be passed on without binding. The same
   * object is returned until something changes.
   */
  getState = (): OnboardingState => this.#state;

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  /** Shows a step anew and gives up what runs on the one in view. */
  goTo(step: OnboardingStep, method: LlmSetupMethod | undefined = this.#state.apiSetupMethod): void {
    // Has to come before the new method is set: cancelling reads the old method to know whether a
    // GitHub sign-in is running.
    this.cancelSignIn();
    this.#set({ step, apiSetupMethod: method });
  }

  clearError(): void {
    this.#set({ errorMessage: undefined });
  }

  /** Resolves to whether the connection is saved. */
  async handleSaveConfig(
    credential: string | undefined,
    options: SaveOptions = {},
    target: { method?: LlmSetupMethod | undefined; slug?: string | undefined; updateOnly?: boolean | undefined } = {},
  ): Promise<boolean> {
    const method = target.method ?? this.#state.apiSetupMethod;
    if (!method) return false;
    // Only reads the number. Raising it here would make the attempt that called this save look
    // outdated.
    const generation = this.#generation;
    // Shows the message only to a user who is still there, but returns false in either case. An
    // empty message is replaced by the general one.
    const fail = (message: string | undefined) => {
      if (generation === this.#generation) this.#set({ errorMessage: message || 'Failed to save configuration' });
      return false;
    };
    this.#set({ completionStatus: 'saving' });
    let slug = target.slug;
    try {
      // A sign-in passes the slug under which its tokens lie, and that one must be kept. Only
      // without it is a new one chosen, inside the try so that a failed listing is reported too.
      slug ??= await this.#chooseSlug(method);
      const payload = buildSetupPayload(method, slug, credential, options);
      const { success, error } = await this.#api.setupLlmConnection({
        ...payload,
        ...(target.updateOnly && { updateOnly: true }),
      });
      if (!success) {
        console.error('[Onboarding] Save failed:', error);
        return fail(error);
      }
    } catch (error) {
      console.error('[Onboarding] handleSaveConfig error:', error);
      return fail(messageOf(error));
    }
    this.#set({ completionStatus: 'complete' });
    // The connection exists now even if the user has moved on, so the caller is told without
    // asking the generation.
    this.#onSaved?.(slug);
    return true;
  }

  /** Tests what was entered, and saves it when it works. */
  async handleSubmitCredential(values: EndpointSetupValues): Promise<void> {
    const isCurrent = this.#begin();
    const method = this.#state.apiSetupMethod;
    // Splits off what only some branches may pass on. The rest, such as the address and models, is
    // saved in all of them.
    const { apiKey, customEndpoint, bedrockAuthMethod, iamCredentials, awsRegion, ...endpoint } = values;
    const fail = (errorMessage: string) => {
      if (isCurrent()) this.#set({ credentialStatus: 'error', errorMessage });
    };
    // When saving fails, handleSaveConfig has already set the message; #finish adds the error
    // status.
    const save = async (credential: string | undefined, options: SaveOptions) =>
      this.#finish(isCurrent, await this.handleSaveConfig(credential, options));
    try {
      // Bedrock is saved without a connection test, and the custom endpoint is left out of its
      // options.
      if (bedrockAuthMethod) {
        return await save(undefined, { ...endpoint, iamCredentials, awsRegion, bedrockAuthMethod });
      }
      const hasKey = apiKey.trim() !== '';
      // The stored key stays.
      if (!hasKey && this.#editedSlug) return await save(undefined, { ...endpoint, customEndpoint });
      if (!hasKey && !isLoopbackBaseUrl(values.baseUrl ?? undefined)) return fail('Please enter a valid API key');
      if (!method) return fail('Select an authentication method first.');

      const request = buildTestRequest(method, values, this.#editedSlug);
      const { success, error } = await this.#api.testLlmConnectionSetup(request);
      // The user may have left during the test; without this check the connection would be saved
      // all the same.
      if (!isCurrent()) return;
      if (!success) return fail(error || 'Connection test failed');
      await save(apiKey, { ...endpoint, customEndpoint });
    } catch (error) {
      fail(messageOf(error) || 'Validation failed');
    }
  }

  /** Connects a server on this computer that speaks the OpenAI protocol. */
  async submitLocalModel({ baseUrl, models }: { baseUrl: string; models: string[] }): Promise<void> {
    // Set first, because handleSubmitCredential reads the method from the state.
    this.#set({ apiSetupMethod: 'omni_api_key' });
    await this.handleSubmitCredential({
      apiKey: '',
      baseUrl,
      models,
      connectionDefaultModel: models[0],
      omniAuthProvider: 'openai',
      customEndpoint: { api: 'openai-completions' },
      modelSelectionMode: 'userDefined3Tier',
    });
  }

  async handleStartOAuth(
    method: LlmSetupMethod | undefined = this.#state.apiSetupMethod,
    slugToRenew: string | undefined = this.#editedSlug,
  ): Promise<void> {
    // Another method than the one in view also brings up the credentials step, where the progress
    // and errors of the sign-in belong.
    if (method && method !== this.#state.apiSetupMethod) this.#set({ apiSetupMethod: method, step: 'credentials' });
    const isCurrent = this.#begin();
    const fail = (errorMessage: string) => {
      if (isCurrent()) this.#set({ credentialStatus: 'error', errorMessage });
    };
    if (!method) return fail('Select an authentication method first.');
    /** The server has stored the tokens under the slug. */
    const saveSignedIn = async (slug: string) => {
      // A sign-in that completes after the user has left is not turned into a connection.
      if (!isCurrent()) return;
      // With a slug to renew, the server is asked to update what is there; otherwise the
      // connection is a new one.
      const updateOnly = slugToRenew !== undefined;
      this.#finish(isCurrent, await this.handleSaveConfig(undefined, {}, { method, slug, updateOnly }));
    };
    try {
      switch (method) {
        case 'omni_chatgpt_oauth': {
          // Chosen before the sign-in, since the tokens are stored under it: with chatgpt-plus and
          // chatgpt-plus-2 taken, both the sign-in and the save use chatgpt-plus-3.
          const slug = slugToRenew ?? (await this.#chooseSlug(method));
          const { success, error } = await this.#api.startChatGptOAuth(slug);
          return success ? await saveSignedIn(slug) : fail(error || 'ChatGPT authentication failed');
        }
        case 'omni_copilot_oauth': {
          const slug = slugToRenew ?? (await this.#chooseSlug(method));
          const { success, error } = await this.#signInToGitHub(slug, isCurrent);
          return success ? await saveSignedIn(slug) : fail(error || 'GitHub authentication failed');
        }
        case 'claude_oauth': {
          // Kept in a field because the sign-in goes on in submitAuthCode, which is called once
          // the user has the code.
          this.#claudeSlug = slugToRenew ?? (await this.#chooseSlug(method));
          const { success, error } = await this.#api.startClaudeOAuth();
          if (!success) return fail(error || 'Failed to start OAuth');
          // Ends this attempt without a result: back to idle so the code can be entered. Pasting
          // it begins an attempt of its own.
          if (isCurrent()) this.#set({ isWaitingForCode: true, credentialStatus: 'idle' });
          return;
        }
        default:
          return fail('This connection uses API keys, not OAuth.');
      }
    } catch (error) {
      fail(messageOf(error) || 'OAuth failed');
    }
  }

  /** Takes the code that the Claude sign-in page has shown. */
  async submitAuthCode(code: string): Promise<void> {
    // Stays set when the exchange fails, so another code can be submitted for the same slug until
    // the sign-in is cancelled.
    const slug = this.#claudeSlug;
    const isCurrent = this.#begin();
    const fail = (errorMessage: string) => {
      if (isCurrent()) this.#set({ credentialStatus: 'error', errorMessage });
    };
    if (!slug) return fail('OAuth session expired. Please start again.');
    try {
      const { success, token, identity, error } = await this.#api.exchangeClaudeCode(code, slug);
      if (!isCurrent()) return;
      if (!success) return fail(error || 'OAuth failed');
      // The exchange returns a token to save, unlike the other sign-ins, whose save has no
      // credential. It counts as an update only if the slug is the edited one.
      const target = { method: 'claude_oauth', slug, updateOnly: slug === this.#editedSlug } as const;
      this.#finish(isCurrent, await this.handleSaveConfig(token, { oauthIdentity: identity }, target));
    } catch (error) {
      fail(messageOf(error) || 'OAuth failed');
    }
  }

  /** Gives up whatever runs. A browser page that is still open no longer leads anywhere. */
  cancelSignIn(): void {
    // Read before the reset below, which would hide what was running.
    const { apiSetupMethod, credentialStatus, isWaitingForCode } = this.#state;
    this.#generation += 1;
    const ignore = (error: unknown) => console.error('[Onboarding] Failed to cancel a sign-in:', error);
    // Only 'validating' means that a GitHub sign-in is still open on the server.
    if (apiSetupMethod === 'omni_copilot_oauth' && credentialStatus === 'validating') {
      // Not awaited, so going to another step is immediate; a failure is only logged.
      this.#api.cancelCopilotOAuth().catch(ignore);
    }
    if (isWaitingForCode) this.#api.clearClaudeOAuthState().catch(ignore);
    this.#claudeSlug = undefined;
    this.#set({
      credentialStatus: 'idle',
      errorMessage: undefined,
      isWaitingForCode: false,
      copilotDeviceCode: undefined,
    });
  }

  /** Leaves the welcome step: agents on Windows need a Git shell. */
  async continueFromWelcome(): Promise<void> {
    this.#set({ isCheckingGitBash: true });
    try {
      const gitBashStatus = await this.#api.checkGitBash();
      this.#set({ gitBashStatus, step: gitBashStatus.found ? 'provider-select' : 'git-bash' });
    } catch (error) {
      console.error('[Onboarding] Failed to look for Git Bash:', error);
      // A failed check does not hold the user up, while a missing shell leads to the step that
      // asks for it.
      this.#set({ step: 'provider-select' });
    } finally {
      this.#set({ isCheckingGitBash: false });
    }
  }

  async recheckGitBash(): Promise<void> {
    this.#set({ isRecheckingGitBash: true, errorMessage: undefined });
    try {
      const gitBashStatus = await this.#api.checkGitBash();
      // Spreading false adds nothing, so the step stays as it is when no shell was found.
      this.#set({ gitBashStatus, ...(gitBashStatus.found && { step: 'provider-select' }) });
    } catch (error) {
      this.#set({ errorMessage: messageOf(error) });
    } finally {
      this.#set({ isRecheckingGitBash: false });
    }
  }

  /** Resolves to the chosen path, or null. */
  async browseForGitBash(): Promise<string | null> {
    try {
      // Only picks a path; saveGitBashPath stores it.
      return await this.#api.browseForGitBash();
    } catch (error) {
      this.#set({ errorMessage: messageOf(error) });
      return null;
    }
  }

  async saveGitBashPath(path: string): Promise<void> {
    try {
      const { success, error } = await this.#api.setGitBashPath(path);
      // Moves on without another check, so gitBashStatus keeps its last answer.
      if (success) this.#set({ step: 'provider-select', errorMessage: undefined });
      else this.#set({ errorMessage: error });
    } catch (error) {
      this.#set({ errorMessage: messageOf(error) });
    }
  }

  /** Starts an attempt; the returned function says whether the user still waits for it. */
  #begin(): () => boolean {
    // Raising the number also outdates an attempt that is still running, so of two submissions
    // only the later one may report.
    this.#generation += 1;
    const generation = this.#generation;
    this.#set({ credentialStatus: 'validating', errorMessage: undefined });
    return () => generation === this.#generation;
  }

  /**
   * Ends an attempt after its save. On failure the step and the message stay, so the user can try
   * again.
   */
  #finish(isCurrent: () => boolean, isSaved: boolean): void {
    if (!isCurrent()) return;
    if (isSaved) this.#set({ credentialStatus: 'success', step: 'complete' });
    else this.#set({ credentialStatus: 'error' });
  }

  /** Asks the server: another window may have added a connection. */
  async #chooseSlug(method: LlmSetupMethod): Promise<string> {
    // An edited connection keeps its slug, and the server need not be asked.
    if (this.#editedSlug) return this.#editedSlug;
    const connections = await this.#api.listLlmConnections();
    return newConnectionSlug(
      method,
      connections.map(({ slug }) => slug),
    );
  }

  async #signInToGitHub(slug: string, isCurrent: () => boolean): Promise<RequestResult<'copilot:startOAuth'>> {
    // Subscribes before starting, because the code arrives while the call below is still pending:
    // the call resolves only once the sign-in has ended.
    const unsubscribe = this.#api.onCopilotDeviceCode((copilotDeviceCode) => {
      if (isCurrent()) this.#set({ copilotDeviceCode });
    });
    try {
      return await this.#api.startCopilotOAuth(slug);
    } finally {
      // Runs after success, refusal and rejection alike, so no listener outlives its sign-in.
      unsubscribe();
      // A newer attempt may already show its own code, which must not be cleared from here.
      if (isCurrent()) this.#set({ copilotDeviceCode: undefined });
    }
  }

  #set(change: Partial<OnboardingState>): void {
    // Replaced before the listeners run, so that getState gives them the new state. Fields not
    // named in the change keep their values, while a field given as undefined is cleared.
    this.#state = { ...this.#state, ...change };
    for (const listener of this.#listeners) listener();
  }
}
