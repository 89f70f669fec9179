/*
 * Turns whatever ended a turn into one coded record with the wording, the actions and the retry
 * rule for the user. parseError gathers the text of an error, its causes and captured output, lets
 * classify choose a code by substring, and fills the record from ERROR_DEFINITIONS. For two codes
 * it then rewords the message with what the text reveals, such as an HTTP status or a model name.
 * parseSDKErrorText stands in front of this path and decides whether a printed line is a failure
 * at all.
 */
import { appSettings } from '../config/app-settings.ts';
import { getProviderMetadata, type ProviderMetadata } from '../config/omni-catalogue.ts';
import { messageOf } from '../utils/errors.ts';

/** A failure of a turn as the user sees it. */
export interface AgentError {
  code: ErrorCode;
  title: string;
  /**
   * Starts as the wording of the definition; parseError may replace it for proxy_error and
   * model_no_tool_support.
   */
  message: string;
  /** Extra diagnostic lines. */
  details?: string[] | undefined;
  /** In display order; may be empty. */
  actions: ErrorAction[];
  /**
   * Says only that a repeat is possible. Without retryDelayMs, as for invalid_request,
   * canAutoRetry still answers false.
   */
  canRetry: boolean;
  /** Present only for errors that may be retried without the user. */
  retryDelayMs?: number | undefined;
  /** The raw message that was classified. */
  originalError?: string | undefined;
  providerInfo?: ProviderMetadata | undefined;
}

export interface ErrorAction {
  /** One letter: the keyboard shortcut. */
  key: string;
  label: string;
  /** A slash command that the window runs. */
  command?: string | undefined;
  /**
   * An action may carry this, a command or both: RETRY has only the action, WORKSPACE_MENU only
   * the command, and settings() gives both.
   */
  action?: 'settings' | 'reauth' | 'retry' | undefined;
}

/**
 * A new code needs an entry in ERROR_DEFINITIONS before it compiles. It also needs a rule in
 * classify if parseError is to find it; token_expired and sdk_cwd_missing, for example, have none
 * and must be named by a caller of createAgentError.
 */
export type ErrorCode =
  | 'invalid_api_key'
  | 'invalid_credentials'
  | 'response_too_large'
  | 'expired_oauth_token'
  | 'token_expired'
  | 'rate_limited'
  | 'service_error'
  | 'service_unavailable'
  | 'network_error'
  | 'proxy_error'
  | 'mcp_auth_required'
  | 'mcp_unreachable'
  | 'billing_error'
  | 'model_no_tool_support'
  | 'invalid_model'
  | 'data_policy_error'
  | 'invalid_request'
  | 'image_too_large'
  | 'provider_error'
  | 'queued_message_replay_failed'
  | 'sdk_binary_missing'
  | 'sdk_cwd_missing'
  | 'unknown_error';

/** Whose models the failed turn used. */
export interface ProviderContext {
  /**
   * A context without a type is looked up as 'anthropic'; leaving out the whole context skips the
   * lookup.
   */
  providerType?: string | undefined;
  omniAuthProvider?: string | undefined;
}

type ErrorDefinition = Pick<AgentError, 'title' | 'message' | 'canRetry'> & {
  /**
   * Read-only because the table is shared by all errors; createAgentError hands out a copy of the
   * list.
   */
  actions: readonly ErrorAction[];
  retryDelayMs?: number;
};

/**
 * The same object stands in many definitions, and only the list around it is copied, so changing a
 * field here through one error would change the others too.
 */
const RETRY: ErrorAction = { key: 'r', label: 'Retry', action: 'retry' };
const WORKSPACE_MENU: ErrorAction = { key: 'w', label: 'Open workspace menu', command: '/workspace' };

/**
 * Each of these actions takes the key s, so a definition has room for one of them; the label says
 * what the user should do there.
 */
function settings(label: string): ErrorAction {
  return { key: 's', label, command: '/settings', action: 'settings' };
}

/**
 * retryDelayMs is what makes a failure repeat without the user, so give it only to failures that
 * may pass on their own. The keys within one entry must differ: expired_oauth_token uses r for
 * signing in again and therefore offers no RETRY.
 */
export const ERROR_DEFINITIONS: Readonly<Record<ErrorCode, ErrorDefinition>> = {
  invalid_api_key: {
    title: 'Invalid API Key',
    message: 'Your API key was rejected. It may be invalid or expired.',
    actions: [settings('Update API key')],
    canRetry: false,
  },
  invalid_credentials: {
    title: 'Invalid Credentials',
    message: 'Your API key or OAuth token is missing or invalid.',
    actions: [settings('Update credentials')],
    canRetry: false,
  },
  response_too_large: {
    title: 'Response Too Large',
    message: 'The tool response was too large to display inline. The full output has been saved to disk.',
    actions: [],
    canRetry: false,
  },
  expired_oauth_token: {
    title: 'Session Expired',
    message: 'Your session has expired. Please try signing in again.',
    actions: [{ key: 'r', label: 'Re-authenticate', action: 'reauth' }, settings('Switch API setup')],
    canRetry: false,
  },
  token_expired: {
    title: 'Workspace Session Expired',
    message: 'Your workspace authentication has expired. Please re-authenticate the workspace.',
    actions: [WORKSPACE_MENU],
    canRetry: false,
  },
  rate_limited: {
    title: 'Rate Limited',
    message: 'Rate limit reached. Will auto-retry shortly.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 5000,
  },
  service_error: {
    title: 'Service Error',
    message: 'The AI service is temporarily unavailable. This usually resolves on its own.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  },
  service_unavailable: {
    title: 'Service Unavailable',
    message: 'The AI service is experiencing issues. All credentials appear valid. Try again in a moment.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  },
  network_error: {
    title: 'Connection Error',
    message: 'Could not reach the AI service. Check your internet connection or VPN settings.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 1000,
  },
  proxy_error: {
    title: 'Network Proxy Error',
    message:
      'A proxy, firewall, or captive portal intercepted the API request and returned an HTML page instead of the expected response.',
    actions: [RETRY, settings('Check proxy settings')],
    canRetry: true,
    retryDelayMs: 2000,
  },
  mcp_auth_required: {
    title: 'Workspace Authentication Required',
    message: 'Your workspace connection needs to be re-authenticated.',
    actions: [WORKSPACE_MENU],
    canRetry: false,
  },
  mcp_unreachable: {
    title: 'MCP Server Unreachable',
    message: 'Cannot connect to the Orvik MCP server. Check your network connection.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  },
  billing_error: {
    title: 'Payment Required',
    message: 'Your account has a billing issue. Check your provider account status.',
    actions: [settings('Update credentials')],
    canRetry: false,
  },
  model_no_tool_support: {
    title: 'Model Does Not Support Tools',
    message:
      'The selected model does not support tool/function calling, which is required for Orvik Agent. Please choose a model with tool support (e.g., Claude, GPT-4, Gemini).',
    actions: [settings('Change model')],
    canRetry: false,
  },
  invalid_model: {
    title: 'Invalid Model',
    message: 'The selected model was not found. Please check your model configuration in settings.',
    actions: [settings('Change model')],
    canRetry: false,
  },
  data_policy_error: {
    title: 'Data Policy Restriction',
    message: `OpenRouter blocked this request due to your data policy settings. Configure your privacy settings at ${appSettings.openRouterPrivacyPage} to allow this model.`,
    actions: [settings('Open Settings')],
    canRetry: false,
  },
  invalid_request: {
    title: 'Invalid Request',
    message: 'The API rejected this request.',
    actions: [RETRY],
    canRetry: true,
  },
  image_too_large: {
    title: 'Image Too Large',
    message: 'The image exceeds API limits (max 8000px or 5MB). Please resize or use a smaller image.',
    actions: [],
    canRetry: false,
  },
  provider_error: {
    title: 'AI Provider Error',
    message: 'The AI provider is experiencing issues. This usually resolves on its own — retry in a moment.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 5000,
  },
  queued_message_replay_failed: {
    title: 'Queued message could not be sent',
    message:
      'A message you sent while the agent was running could not be re-sent automatically. Tap retry to send it now.',
    actions: [RETRY],
    canRetry: true,
  },
  sdk_binary_missing: {
    title: 'Claude Code binary missing from app bundle',
    message:
      'The Claude Agent SDK binary expected on disk is not present. This usually means the app bundle is incomplete (interrupted download, partial update, or a security tool removed it). Reinstalling Orvik Agents typically fixes this.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 1000,
  },
  sdk_cwd_missing: {
    title: 'Branch source unavailable on this machine',
    message:
      "The folder this branched session was forked from doesn't exist on this machine. This typically happens after importing a session from another workspace. Retrying will start a fresh fork from a summary of the parent conversation.",
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 1000,
  },
  unknown_error: {
    title: 'Error',
    message: 'Something went wrong. If this persists, check the provider status page or retry.',
    actions: [RETRY],
    canRetry: true,
  },
};

/**
 * The tags are left open so that attributes do not matter: '<html' also finds '<html lang="en">'.
 */
const HTML_DOC_HINTS = ['<html', '<!doctype html', '<head', '<body', '<title', '<h1'];
/**
 * Consulted only once a text counts as HTML, because words such as 'access denied' may stand in an
 * ordinary API error too.
 */
const HTML_PROXY_HINTS = [
  'cloudflare',
  'cf-ray',
  'captcha',
  'security check',
  'access denied',
  'attention required',
  'web application firewall',
  'waf',
  'proxy authentication required',
  'sucuri',
  'imperva',
  'akamai',
];
/**
 * Counts only together with a status number. A page saying '500 Internal Server Error' has no
 * title here, so without a proxy hint it goes on to the service_error rule.
 */
const HTTP_ERROR_TITLES = [
  'bad request',
  'unauthorized',
  'forbidden',
  'service unavailable',
  'bad gateway',
  'gateway timeout',
  'proxy authentication required',
];
/**
 * The word boundaries keep 502 from being found inside 15021. There is no global flag, so test and
 * exec keep no position between calls.
 */
const HTML_STATUS_PATTERN = /\b(400|401|403|407|408|409|429|500|502|503|504)\b/;

/** The record of a known failure. */
export function createAgentError(code: ErrorCode, originalError?: string, provider?: ProviderContext): AgentError {
  const definition = ERROR_DEFINITIONS[code];
  const providerInfo = provider && getProviderMetadata(provider.providerType ?? 'anthropic', provider.omniAuthProvider);
  // Optional fields are spread in only when they have a value, so an unknown provider leaves no
  // key behind. An empty originalError is kept, since only undefined counts as missing.
  return {
    code,
    ...definition,
    actions: [...definition.actions],
    ...(originalError !== undefined && { originalError }),
    ...(providerInfo && { providerInfo }),
  };
}

/** Classifies whatever a turn failed with, causes and captured output included. */
export function parseError(error: unknown, provider?: ProviderContext): AgentError {
  // The code is chosen from the full text, while originalError keeps only the result of messageOf.
  // A 'Request failed' caused by 'status 429' is thus rate_limited although its own message names
  // no reason.
  const fullText = extractErrorMessages(error);
  const message = messageOf(error);
  // The phrases in classify are all lower-case, so the text must be lowered first. fullText itself
  // keeps its case for the model name below.
  const parsed = createAgentError(classify(fullText.toLowerCase()), message, provider);
  if (parsed.code === 'proxy_error') parsed.message = buildProxyErrorMessage(message, fullText);
  if (parsed.code === 'model_no_tool_support') {
    const model = findModelName(fullText);
    if (model) {
      parsed.message = `Model "${model}" does not support tool/function calling, which is required for Orvik Agent. Please choose a different model with tool support in Settings.`;
    }
  }
  return parsed;
}

/** The order decides: texts often meet several rules. */
function classify(text: string): ErrorCode {
  const has = (...parts: string[]) => parts.some((part) => text.includes(part));

  // Stands first because such refusals may also carry a status: 'Your privacy settings forbid this
  // (401)' would otherwise be taken for a bad key.
  if (has('data policy', 'privacy')) return 'data_policy_error';
  if (
    has(
      'no endpoints found that support tool use',
      'does not support tool',
      'tool_use is not supported',
      'function calling not available',
      'tools are not supported',
      "doesn't support tool",
      'tool use is not supported',
    )
  ) {
    return 'model_no_tool_support';
  }
  // Like the tool rule above, this comes before the status numbers, so '401 model not found'
  // points to the model and not to the key.
  if (has('is not a valid model', 'model not found', 'invalid model', 'model identifier is invalid')) {
    return 'invalid_model';
  }
  // Must come before the numbers: a page titled '502 Bad Gateway' would otherwise end as
  // service_error, and its markup would not be replaced by a sentence.
  if (isLikelyProxyInterception(text)) return 'proxy_error';
  if (has('402', 'payment required')) return 'billing_error';
  if (
    has(
      '401',
      'unauthorized',
      'invalid api key',
      'invalid x-api-key',
      'authentication failed',
      'token is expired',
      'token expired',
    )
  ) {
    // The same refusal has two remedies. '401 Unauthorized' asks for a new key, while '401
    // Unauthorized for this session' offers to sign in again.
    return has('oauth', 'token', 'session') ? 'expired_oauth_token' : 'invalid_api_key';
  }
  // Before the service rule, so a text with both '429' and 'overloaded' waits 5000 ms instead of
  // 2000.
  if (has('429', 'rate limit', 'too many requests')) return 'rate_limited';
  if (has('500', '502', '503', '504', '529', 'internal server error', 'service unavailable', 'overloaded')) {
    return 'service_error';
  }
  // Comes before the MCP rule, so a lost connection to an MCP server is retried even when the text
  // also mentions authentication.
  if (has('network', 'econnrefused', 'enotfound', 'fetch failed', 'connection')) return 'network_error';
  if (has('mcp') && has('auth', '401')) return 'mcp_auth_required';
  // One word of each group is needed: 'image dimension too large' has all three, while '8000'
  // alone says nothing about an image.
  if (has('image') && has('dimension', '8000', '5mb') && has('exceed', 'too large')) return 'image_too_large';
  // Near the end because an exit code says little. The program's output is part of the text, so a
  // '429' in stderr has already been caught above, and 'bad credential' there turns service_error
  // into invalid_api_key.
  if (has('exited with code', 'process exited')) {
    return has('api', 'key', 'credential') ? 'invalid_api_key' : 'service_error';
  }
  // The space after 400 keeps 4000 from matching; parseSDKErrorText puts the status and a space in
  // front for this rule.
  if (has('invalid_request_error', '400 ')) return 'invalid_request';
  return 'unknown_error';
}

/** Every text found in an error, its causes and the output of a failed program. */
export function extractErrorMessages(error: unknown): string {
  const parts: string[] = [];
  // Ends the walk when causes form a circle, and remembers the errors in order for their outputs.
  const seen = new Set<Error>();
  let current = error;
  while (current instanceof Error && !seen.has(current)) {
    seen.add(current);
    parts.push(current.message);
    current = current.cause;
  }
  // Takes in a thrown string or a cause that is not an Error. The empty end of a chain is skipped,
  // but a bare undefined as the whole failure becomes the text 'undefined', which classifies as
  // unknown_error.
  if (!(current instanceof Error) && (current || seen.size === 0)) parts.push(String(current));
  // Outputs follow all the messages, the innermost cause first. The order matters to the patterns
  // that take the first match, such as the HTTP status and the model name.
  for (const source of [...seen].reverse()) parts.push(...outputsOf(source));
  return parts.filter((part) => part !== '').join(' ');
}

function outputsOf(error: Error): string[] {
  // Reflect.get reads properties that the Error type does not declare; a value that is not a
  // string is left out.
  return ['stdout', 'stderr', 'output'].flatMap((property) => {
    const value: unknown = Reflect.get(error, property);
    return typeof value === 'string' ? [value] : [];
  });
}

/** The agent SDK prints some failures as the assistant's text. Undefined for any other text. */
export function parseSDKErrorText(text: string): AgentError | undefined {
  const line = text.trim();
  // Checked after trimming, so a final line break does no harm, while a longer answer that begins
  // with 'API Error:' stays an answer.
  if (/[\r\n]/.test(line)) return undefined;
  if (line.startsWith('API Error:')) {
    // Trimming may leave 'API Error: 400' without a space after the number. With the status in
    // front it becomes '400 API Error: 400' and meets the invalid_request rule.
    const status = /^API Error:\s*(\d{3})/.exec(line)?.[1];
    return parseError(status ? `${status} ${line}` : line);
  }
  // Short notices look like 'Invalid API key · Please run /login'. The limit is 199 characters
  // after trimming, and a line that no rule knows still counts, as unknown_error.
  return line.length < 200 && line.includes(' · ') ? parseError(line) : undefined;
}

/** @contract */
export function isSDKErrorText(text: string): boolean {
  return parseSDKErrorText(text) !== undefined;
}

/** Whether the user's account with the provider is the cause. @contract */
export function isBillingError(error: AgentError): boolean {
  return ['billing_error', 'invalid_api_key', 'expired_oauth_token'].includes(error.code);
}

export function canAutoRetry(error: AgentError): boolean {
  // Compares with undefined, so a delay of 0 would still mean an automatic retry.
  return error.canRetry && error.retryDelayMs !== undefined;
}

/** Takes lower-case text, like the two tests below. */
export function isLikelyProxyInterception(text: string): boolean {
  // The first phrase is also the wording of buildProxyErrorMessage, so a message that was already
  // replaced is recognised again when it is parsed anew.
  if (text.includes('unexpected html error page') || text.includes('network proxy')) return true;
  if (!looksLikeHtmlPayload(text)) return false;
  return HTML_PROXY_HINTS.some((hint) => text.includes(hint)) || hasHtmlErrorPageSignals(text);
}

export function looksLikeHtmlPayload(text: string): boolean {
  if (text.includes('<!doctype html') || text.includes('<html')) return true;
  // Since '<html' and the doctype have returned above, this needs three of the other four tags, as
  // in a fragment with '<head', '<title' and '<body'.
  return HTML_DOC_HINTS.filter((hint) => text.includes(hint)).length >= 3;
}

export function hasHtmlErrorPageSignals(text: string): boolean {
  // Both are needed: '502' together with 'bad gateway' tells of an error page, a number alone may
  // be part of any page.
  return HTML_STATUS_PATTERN.test(text) && HTTP_ERROR_TITLES.some((title) => text.includes(title));
}

/** Replaces an HTML page by a sentence; any other message says enough itself. */
export function buildProxyErrorMessage(message: string, fullText: string): string {
  // Looks at the message alone. A page found only in a cause or in stderr leaves the message as it
  // is.
  if (!looksLikeHtmlPayload(message.toLowerCase())) return message;
  const details: string[] = [];
  // Read from the full text, so the first listed number in the message, a cause or the output is
  // used. With Cloudflare named as well, the suffix becomes ' (HTTP 403, Cloudflare)'.
  const status = HTML_STATUS_PATTERN.exec(fullText)?.[1];
  if (status) details.push(`HTTP ${status}`);
  if (fullText.toLowerCase().includes('cloudflare')) details.push('Cloudflare');
  const suffix = details.length > 0 ? ` (${details.join(', ')})` : '';
  return `Received an unexpected HTML error page${suffix} instead of a JSON API response. This is usually caused by a proxy, firewall, or captive portal intercepting the request. Check your proxy settings in Settings > Network.`;
}

function findModelName(text: string): string | undefined {
  // 'Model: acme/chat-1' passes the test below without quotes because of its slash, hyphen and
  // digit; the 'does' of 'this model does not' has none of these.
  const afterWord = /\bmodel[:\s]+(["']?)([\w\-/:.]+)/i.exec(text);
  // Without quotes it may be the next word of a sentence: "this model does not support tools".
  if (afterWord?.[2] && (afterWord[1] || /[\d\-/:]/.test(afterWord[2]))) return afterWord[2];
  // Covers a quoted name without the word model before it, as in "'llama' does not support tools".
  // Undefined leaves the general message in place.
  return /["']([\w\-/:.]+)["']\s+does not support/i.exec(text)?.[1];
}
