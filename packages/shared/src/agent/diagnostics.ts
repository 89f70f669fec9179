/*
 * Turns the bare failure of an agent's program into an error code, a title and a message for the
 * user. Several checks run side by side: the last captured request error, and for Anthropic or an
 * unset provider type also the endpoint and the stored credential. A wrapper limits the time of
 * each and turns its own breakdown into a neutral line. The first failure in the order of the
 * checks, not of their completion, becomes the diagnosis, and the lines of all checks go along as
 * details.
 */
import { appSettings } from '../config/app-settings.ts';
import { claudeAuthEnv } from '../config/claude-auth-env.ts';
import type { LlmAuthType, LlmProviderType } from '../config/llm-connections.ts';
import { getDefaultSummarizationModel } from '../config/models.ts';
import { getCredentialManager } from '../credentials/manager.ts';
import type { LastApiError } from '../ports/interceptor.ts';
import { messageOf } from '../utils/errors.ts';
import { withTimeLimit } from '../utils/waiting.ts';
import { validateAnthropicConnection } from './backend/connection-test.ts';
import { fetchFromEndpoint } from './backend/endpoint-request.ts';
import type { ErrorCode } from './errors.ts';

/** What a failed turn is told apart by. The connection is the session's own. */
export interface DiagnosticsInput {
  /** Error output of the agent's program, or the error's message. */
  rawError: string;
  /**
   * Without a connection the credential check is left out.
   */
  connectionSlug?: string | undefined;
  authType?: LlmAuthType | undefined;
  /**
   * When unset, the same checks run as for `anthropic`, but the label is taken from the address.
   */
  providerType?: LlmProviderType | undefined;
  baseUrl?: string | undefined;
  /** The session's last failed request; reading forgets it. */
  getLastApiError: () => LastApiError | null;
}

export interface ErrorDiagnosis {
  code: ErrorCode;
  title: string;
  message: string;
  /** One line for each check. */
  details: string[];
}

interface DiagnosticCheck {
  detail: string;
  /** Present when the check found the fault. */
  failure?: Pick<ErrorDiagnosis, 'code' | 'title' | 'message'>;
}

/**
 * The checks run at the same time, so the longest of these limits bounds the whole, not their sum.
 */
const CAPTURED_ERROR_LIMIT_MS = 1000;
const AVAILABILITY_LIMIT_MS = 4000;
const CREDENTIAL_LIMIT_MS = 5000;
/**
 * Shorter than the availability limit, so a silent endpoint is reported as unreachable after 3
 * seconds. Were it longer, the outer limit would strike first, and that decides nothing.
 */
const HEAD_REQUEST_LIMIT_MS = 3000;
const MAX_RAW_ERROR_CHARS = 200;

/** Finds out why an agent's program died without a useful word. Never fails, and takes 5 seconds at most. */
export async function runErrorDiagnostics(input: DiagnosticsInput): Promise<ErrorDiagnosis> {
  const label = providerLabel(input);
  // The order in which checks are added is their rank. A captured 402 therefore wins over a
  // missing token, even if the token's check ends sooner.
  const checks = [
    within(CAPTURED_ERROR_LIMIT_MS, 'API error', () => checkCapturedApiError(label, input.getLastApiError())),
  ];
  if (!input.providerType || input.providerType === 'anthropic') {
    checks.push(within(AVAILABILITY_LIMIT_MS, 'API', () => checkApiAvailability(input.baseUrl)));
    const credentialCheck = credentialCheckOf(input, label);
    if (credentialCheck) checks.push(within(CREDENTIAL_LIMIT_MS, 'Credentials', credentialCheck));
  }
  // Keeps the order of `checks`, and one rejected check can't discard the others because `within`
  // catches it.
  const results = await Promise.all(checks);

  const { rawError } = input;
  // A text of 250 characters is shown as its first 200 followed by `...`; one of exactly 200 stays
  // whole.
  const shownError = rawError.slice(0, MAX_RAW_ERROR_CHARS) + (rawError.length > MAX_RAW_ERROR_CHARS ? '...' : '');
  const details = [...results.map(({ detail }) => detail), `Raw error: ${shownError}`];
  const failure = results.find((result) => result.failure)?.failure;
  if (failure) return { ...failure, details };
  return {
    code: 'service_unavailable',
    title: 'Service Unavailable',
    message: `The ${label} service is experiencing issues. All credentials appear valid. Try again in a moment.`,
    details,
  };
}

/** A check that fails itself, or takes too long, decides nothing. */
async function within(
  limitMs: number,
  name: string,
  check: () => DiagnosticCheck | Promise<DiagnosticCheck>,
): Promise<DiagnosticCheck> {
  // The check is started inside the `try`, so one that throws at once is caught as well. The
  // `await` is needed for the `catch` to see a later rejection.
  try {
    return await withTimeLimit(limitMs, check(), () => ({ detail: '? Check: Timeout' }));
  } catch (error) {
    return { detail: `✓ ${name}: Check failed (${messageOf(error)})` };
  }
}

function checkCapturedApiError(label: string, captured: LastApiError | null): DiagnosticCheck {
  if (!captured) return { detail: '✓ API error: None captured' };
  const { status, message } = captured;
  // Builds the detail line and the verdict together, so a failure never comes without its line.
  const failed = (code: ErrorCode, title: string, text: string): DiagnosticCheck => ({
    detail: `✗ API error: ${status} ${message}`,
    failure: { code, title, message: text },
  });

  // For 402 and 401 the captured message is preferred and the fixed text fills in for an empty
  // one; 429 and server errors use fixed texts.
  if (status === 402) {
    return failed('billing_error', 'Payment Required', message || `Your ${label} account has a billing issue.`);
  }
  if (status === 401) {
    return failed(
      'invalid_credentials',
      'Invalid Credentials',
      message || 'Your API credentials are invalid or expired.',
    );
  }
  if (status === 429) {
    return failed('rate_limited', 'Rate Limited', 'Too many requests. Please wait a moment before trying again.');
  }
  if (status >= 500) {
    const text = `The ${label} API returned an error (${status}). This is usually temporary.`;
    return failed('service_unavailable', `${label} Service Error`, text);
  }
  // Other statuses, such as 400 or 404, are listed but decide nothing, which leaves the verdict to
  // the later checks.
  return { detail: `✓ API error: ${status} - ${message}` };
}

async function checkApiAvailability(baseUrl: string | undefined): Promise<DiagnosticCheck> {
  const url = effectiveBaseUrl(baseUrl);
  // Named after the address and not the provider type, so a local server is reported as `API
  // endpoint`.
  const label = labelOfUrl(url);
  const unreachable = (reason: string): DiagnosticCheck => ({
    detail: `✗ ${label}: ${reason}`,
    failure: {
      code: 'service_unavailable',
      title: `${label} Unreachable`,
      message: `Cannot connect to ${label}. Check your internet connection.`,
    },
  });

  // Held in a variable because the `catch` below asks it whether the time limit was the cause.
  const signal = AbortSignal.timeout(HEAD_REQUEST_LIMIT_MS);
  try {
    const { status } = await fetchFromEndpoint(url, '/v1/models', { method: 'HEAD', signal });
    // Any other answer, also a refusal, comes from a service that runs.
    if (status < 500) return { detail: `✓ ${label}: Reachable (${status})` };
    return {
      detail: `✗ ${label}: Service error (${status})`,
      failure: {
        code: 'service_unavailable',
        title: `${label} Service Error`,
        message: `The ${label} is experiencing issues. Please try again later.`,
      },
    };
  } catch (error) {
    // Comes before the look at the message, so a timeout is recognised whatever the error's
    // wording.
    if (signal.aborted) return unreachable('Timeout');
    const message = messageOf(error);
    if (/ECONNREFUSED|ENOTFOUND|fetch failed/.test(message)) return unreachable(`Unreachable (${message})`);
    // An error that is not known to mean a lost connection is only noted, without a failure.
    return { detail: `✓ ${label}: Unknown (${message})` };
  }
}

/** The check that fits the connection's way of signing in; undefined when it needs no credential. */
function credentialCheckOf(
  { connectionSlug, authType, baseUrl }: DiagnosticsInput,
  label: string,
): (() => Promise<DiagnosticCheck>) | undefined {
  if (!connectionSlug) return undefined;
  switch (authType) {
    case 'api_key':
    case 'api_key_with_endpoint':
    case 'bearer_token':
      // Returned as a function, so that reading the credential store starts inside `within` and
      // falls under its time limit and error handling.
      return async () => {
        const key = await getCredentialManager().getLlmApiKey(connectionSlug);
        const envVars = claudeAuthEnv({ authType, baseUrl }, key);
        return envVars
          ? validateKey(envVars, label)
          : missing('API key', 'API Key Missing', `Your ${label} API key is missing. Please add it in settings.`);
      };
    case 'oauth':
      return async () => {
        const credentials = getCredentialManager();
        // The connection's own token comes first. The general one is asked for only when no entry
        // exists; an entry with an empty token counts as missing.
        const stored =
          (await credentials.getLlmOAuth(connectionSlug)) ?? (await credentials.getClaudeOAuthCredentials());
        // Only the presence of a token is tested here; no request is made with it.
        if (stored?.accessToken) return { detail: '✓ OAuth token: Present' };
        return missing(
          'OAuth token',
          'OAuth Token Missing',
          `Your ${label} OAuth token is missing. Please re-authenticate.`,
        );
      };
    default:
      return undefined;
  }
}

function missing(what: string, title: string, message: string): DiagnosticCheck {
  return { detail: `✗ ${what}: Not found`, failure: { code: 'invalid_credentials', title, message } };
}

async function validateKey(envVars: Record<string, string>, label: string): Promise<DiagnosticCheck> {
  const model = getDefaultSummarizationModel();
  const result = await validateAnthropicConnection({ model, envVars, timeoutMs: CREDENTIAL_LIMIT_MS });
  if (result.success) return { detail: '✓ API key: Valid' };
  const { error } = result;
  // The kind of refusal is read from the error's text. A text that matches both patterns counts as
  // an invalid key, since this one is tried first.
  if (/401|authentication|unauthorized/i.test(error)) {
    return {
      detail: '✗ API key: Invalid or expired',
      failure: {
        code: 'invalid_credentials',
        title: 'Invalid API Key',
        message: `Your ${label} API key is invalid or has expired. Please update it in settings.`,
      },
    };
  }
  if (/403|permission|forbidden/i.test(error)) {
    return {
      detail: '✗ API key: Insufficient permissions',
      failure: {
        code: 'invalid_credentials',
        title: 'API Key Permission Error',
        message: `Your API key does not have permission to access the ${label} API. Check your dashboard.`,
      },
    };
  }
  // Errors of another kind, such as a lost connection, say nothing about the key, so there is no
  // failure here.
  return { detail: `✓ API key: Validation skipped (${error.slice(0, 50)})` };
}

function providerLabel({ providerType, baseUrl }: DiagnosticsInput): string {
  if (providerType === 'anthropic') return 'Anthropic';
  // Any other provider type gets one fixed name; only an unset type is named by its address.
  return providerType ? 'Orvik Agents Backend' : labelOfUrl(effectiveBaseUrl(baseUrl));
}

function labelOfUrl(url: string): string {
  // Tried first, so an address containing both names counts as OpenRouter.
  if (url.includes('openrouter')) return 'OpenRouter';
  return url.includes('anthropic') ? 'Anthropic' : 'API endpoint';
}

function effectiveBaseUrl(baseUrl: string | undefined): string {
  // Not ANTHROPIC_BASE_URL of this process: the agent doesn't get it either.
  return baseUrl || appSettings.anthropicApiUrl;
}
