/*
 * Turns an error code of the agent SDK, plus whatever else is known of the failure, into the
 * title, message, details and actions shown to the user. The detail lines are built first, then a
 * switch on the code picks the error. Codes that say little are decided by searching the reported
 * text and status for hints, where the order of the checks settles overlaps. Provider metadata is
 * added last, in one place, so the branches need not care about it.
 */
import { getProviderMetadata } from '../config/omni-catalogue.ts';
import type { LastApiError } from '../ports/interceptor.ts';
import { type AgentError, createAgentError, type ErrorAction } from './errors.ts';

/** What is known of a failed model request besides the agent SDK's error code. */
export interface SdkErrorContext {
  /** From the debug log that the agent's executable writes. */
  actualError?: { message?: string | undefined; errorType?: string | undefined; requestId?: string | undefined };
  /**
   * Null and undefined both mean that no response was captured: there is no status line, and
   * classifyFailure counts the status as 0.
   */
  capturedApiError?: LastApiError | null | undefined;
  /** The failing message carried images or PDFs. */
  userTurnHadAttachments?: boolean | undefined;
  /**
   * Falls back to "anthropic" when null or undefined; an empty string is passed on as it is.
   */
  providerType?: string | undefined;
  omniAuthProvider?: string | undefined;
}

/**
 * The branches return this narrower type, so the compiler rejects one that sets providerInfo
 * itself.
 */
type MappedError = Omit<AgentError, 'providerInfo' | 'originalError'>;

const RETRY: ErrorAction = { key: 'r', label: 'Retry', action: 'retry' };
const SETTINGS: ErrorAction = { key: 's', label: 'Settings', action: 'settings' };
/**
 * Shares key and action with SETTINGS and differs in its label, so one error should list just one
 * of the two.
 */
const UPDATE_CREDENTIALS: ErrorAction = { key: 's', label: 'Update credentials', action: 'settings' };
const COMPACT: ErrorAction = { key: 'c', label: 'Compact', command: '/compact' };

/**
 * This and the patterns below are tested against text that reportedText has lowercased, so a
 * capital letter in them would never match. They must stay without the g flag, which would make
 * test() remember its position between calls.
 */
const PROVIDER_HINTS =
  /internal server error|overloaded|service unavailable|bad gateway|gateway timeout|api_error|upstream/;
/**
 * Overlaps with the provider hints: "gateway timeout" also contains "timeout". classifyFailure
 * tests the provider first, so that text counts as a provider failure.
 */
const NETWORK_HINTS =
  /fetch failed|network|econnrefused|enotfound|timed out|timeout|dns|connection reset|connection refused/;
const ONE_M_CONTEXT_HINTS = /context-1m|context_1m/;
/**
 * Too general to decide alone, since "context" also occurs in plain overflow messages. These words
 * count only when the text mentions "tier" too.
 */
const ONE_M_TIER_PHRASES = /context|1m|extended|200k|1000k/;
const CONTEXT_OVERFLOW_HINTS =
  /context window|context_window|exceeds the context|prompt is too long|prompt exceeds|too many tokens|maximum context|context length|input is too long/;
const ATTACHMENT_REJECTION_HINTS = /image|attachment|media|unsupported format|could not process/;

/** The error that the user sees for an error code of the agent SDK. */
export function mapClaudeSdkAssistantError(code: string, context: SdkErrorContext = {}): AgentError {
  const providerInfo = getProviderMetadata(context.providerType ?? 'anthropic', context.omniAuthProvider);
  // Spreading undefined adds nothing, so without metadata the providerInfo key is absent.
  return { ...mapCode(code, context), ...(providerInfo && { providerInfo }) };
}

function mapCode(code: string, context: SdkErrorContext): MappedError {
  const apiDetails = buildApiDetails(context);
  switch (code) {
    // The details here are fixed, as they are for billing_error, rate_limit and max_output_tokens:
    // a captured 401 does not show up in them.
    case 'authentication_failed':
      return {
        code: 'invalid_api_key',
        title: 'Authentication Failed',
        message: 'Unable to authenticate. Your API key may be invalid or expired.',
        details: ['Check your API key in settings', 'Ensure your API key has not been revoked'],
        actions: [SETTINGS, RETRY],
        canRetry: true,
        retryDelayMs: 1000,
      };
    case 'billing_error':
      return {
        code: 'billing_error',
        title: 'Billing Error',
        message: 'Your account has a billing issue.',
        details: ['Check your account billing status'],
        actions: [UPDATE_CREDENTIALS],
        canRetry: false,
      };
    case 'verification_required':
      return {
        code: 'invalid_credentials',
        title: 'Verification Required',
        message:
          'Anthropic requires your account or organization to complete verification before this request can run.',
        details: [
          ...apiDetails,
          'Complete verification in the Anthropic Console, then retry',
          'Some models and features are only available to verified organizations',
        ],
        actions: [SETTINGS, RETRY],
        canRetry: false,
      };
    case 'cloud_credential_error':
      return {
        code: 'invalid_credentials',
        title: 'Cloud Credential Error',
        message: 'The cloud provider credentials used for this connection were rejected.',
        details: [
          ...apiDetails,
          'Check the AWS, Google Cloud, or Azure credentials configured for this connection',
          'Cloud credentials often expire and need to be refreshed',
        ],
        actions: [SETTINGS, RETRY],
        canRetry: false,
      };
    case 'rate_limit':
      return {
        code: 'rate_limited',
        title: 'Rate Limit Exceeded',
        message: 'Too many requests. Please wait a moment before trying again.',
        details: ['Rate limits reset after a short period', 'Consider upgrading your plan for higher limits'],
        actions: [RETRY],
        canRetry: true,
        retryDelayMs: 5000,
      };
    case 'invalid_request':
      return mapInvalidRequest(context, apiDetails);
    case 'server_error':
    case 'overloaded':
      // The code already points at the provider, so only clear network hints overrule it. "fetch
      // failed" without a 5xx status becomes a connection error, while an empty context stays a
      // provider error.
      return classifyFailure(context) === 'network' ? networkError(apiDetails) : providerError(apiDetails);
    case 'model_not_found':
      // Title and actions come from the shared definition, but its details are replaced, with an
      // empty list if nothing was reported.
      return { ...createAgentError('invalid_model'), details: apiDetails };
    case 'max_output_tokens':
      return {
        code: 'invalid_request',
        title: 'Output Too Large',
        message: 'The response exceeded the maximum output token limit.',
        details: ['Try breaking the task into smaller parts', 'Reduce the scope of the request'],
        actions: [RETRY],
        canRetry: true,
        retryDelayMs: 1000,
      };
    case 'unknown': {
      // Unlike server_error, this code gives no lean of its own, so an undefined kind ends as the
      // unknown error.
      const kind = classifyFailure(context);
      if (kind === 'provider') return providerError(apiDetails);
      return kind === 'network' ? networkError(apiDetails) : unknownError(apiDetails);
    }
    default:
      // Unlisted codes are not classified, whatever their text says.
      return unknownError(apiDetails);
  }
}

function mapInvalidRequest(context: SdkErrorContext, apiDetails: string[]): MappedError {
  const text = reportedText(context);
  // Has to come before the overflow check, because a text such as "exceeds the context limit of
  // your tier" matches both and would otherwise lose the advice about the 1M setting. "Your tier
  // has no extended window" passes through the second half, by "tier" and "extended".
  if (ONE_M_CONTEXT_HINTS.test(text) || (text.includes('tier') && ONE_M_TIER_PHRASES.test(text))) {
    return {
      code: 'invalid_request',
      title: '1M Context Not Available',
      message:
        'The request exceeded the standard 200K context window, and 1M context is not available on your API tier.',
      details: [
        ...apiDetails,
        'Disable "Extended Context (1M)" in AI Settings → Performance',
        'Or start a new conversation, or run /compact to reduce context',
      ],
      actions: [SETTINGS, COMPACT],
      canRetry: false,
    };
  }
  // Offers no Retry, as sending the same conversation again would exceed the window again.
  if (CONTEXT_OVERFLOW_HINTS.test(text)) {
    return {
      code: 'invalid_request',
      title: 'Context Window Exceeded',
      message: 'The conversation has grown larger than the model can handle.',
      details: [
        ...apiDetails,
        'Run /compact to summarize history and free up context',
        'Or start a new conversation to keep going',
      ],
      actions: [COMPACT],
      canRetry: false,
    };
  }
  // Reached when the text names no context problem. The attachment flag is enough by itself, so
  // the advice to remove attachments appears even when the provider gave no reason.
  const hints =
    context.userTurnHadAttachments || ATTACHMENT_REJECTION_HINTS.test(text)
      ? [
          'Try removing any attachments and resending',
          'Check if images are in a supported format (PNG, JPEG, GIF, WebP)',
        ]
      : ['If this keeps repeating, the conversation may have grown too large — try /compact or start a new session'];
  // Pushed last so that the practical advice stays on top. The array is new on each call, so the
  // push changes nothing shared.
  if (apiDetails.length === 0) {
    hints.push("No detailed error info available — check the app's main process log for the raw response");
  }
  return {
    code: 'invalid_request',
    title: 'Invalid Request',
    message: 'The API rejected this request.',
    details: [...apiDetails, ...hints],
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 1000,
  };
}

/**
 * Waits 5000 ms before a retry, against 2000 ms for network and unknown errors.
 */
function providerError(apiDetails: string[]): MappedError {
  return {
    code: 'provider_error',
    title: 'AI Provider Issue',
    message: 'The AI provider may be experiencing temporary issues. Please retry in a moment.',
    details: [...apiDetails, 'Your credentials and local setup may still be correct.'],
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 5000,
  };
}

function networkError(apiDetails: string[]): MappedError {
  return {
    code: 'network_error',
    title: 'Connection Error',
    message: 'Unable to connect to the API server. Check your internet connection.',
    details: [
      ...apiDetails,
      'Verify your network connection is active',
      'Firewall or VPN may be blocking the connection',
    ],
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  };
}

function unknownError(apiDetails: string[]): MappedError {
  return {
    code: 'unknown_error',
    title: 'Unknown Error',
    message: 'An unexpected error occurred.',
    details: [...apiDetails, 'This may be a temporary issue', 'Check your network connection'],
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  };
}

/** The provider's own words, each once. */
function buildApiDetails({ capturedApiError: captured, actualError: actual }: SdkErrorContext): string[] {
  const lines: string[] = [];
  if (captured) {
    const { status, statusText, message } = captured;
    // The status text can be empty, as HTTP/2 has no reason phrase; the number then stands alone:
    // "Status: 503".
    lines.push(statusText.trim() ? `Status: ${status} ${statusText}` : `Status: ${status}`);
    // Some responses repeat the status text as their message, which would tell the user the same
    // thing twice.
    if (message && message !== statusText) lines.push(`API message: ${message}`);
  }
  if (actual?.message) lines.push(`Error: ${actual.message}`);
  if (actual?.errorType) lines.push(`Type: ${actual.errorType}`);
  if (actual?.requestId) lines.push(`Request ID: ${actual.requestId}`);
  return [...new Set(lines)];
}

/** Whose fault a failure is; undefined when nothing tells. */
function classifyFailure(context: SdkErrorContext): 'provider' | 'network' | undefined {
  const text = reportedText(context);
  // The error type is not part of reportedText, so it is lowercased and matched separately.
  // "overloaded_error" is recognised this way even when there is no message.
  const errorType = context.actualError?.errorType?.toLowerCase() ?? '';
  // Any one sign of the provider is enough, and all of them go before the network hints: status
  // 529 together with "fetch failed" gives "provider". A status below 500 decides nothing, so the
  // text is still searched.
  if (
    (context.capturedApiError?.status ?? 0) >= 500 ||
    /api_error|overloaded|server_error/.test(errorType) ||
    PROVIDER_HINTS.test(text)
  ) {
    return 'provider';
  }
  return NETWORK_HINTS.test(text) ? 'network' : undefined;
}

function reportedText({ capturedApiError, actualError }: SdkErrorContext): string {
  // Missing parts become empty strings, so callers can search the result without a check. The
  // space keeps the last word of one message from running into the first word of the next.
  return `${capturedApiError?.message ?? ''} ${actualError?.message ?? ''}`.toLowerCase();
}
