import { query, type SDKMessage } from '@anthropic-ai/claude-agent-sdk';
import { isolateClaudeEnv } from '../../config/claude-auth-env.ts';
import { createLogger } from '../../utils/debug.ts';
import { messageOf } from '../../utils/errors.ts';
import { getTextCompletionOptions } from '../options.ts';
import { fetchFromEndpoint } from './endpoint-request.ts';

const DEFAULT_TIMEOUT_MS = 45_000;
const PROBE_TIMEOUT_MS = 5000;

export const NO_RESPONSE = 'No response from provider. Check your API key.';

const UNREACHABLE = 'Cannot connect to API server. Check the URL and ensure the server is running.';

/** Tested against the lower-cased text; the first match gives the message. */
type FailureRules = readonly (readonly [pattern: RegExp, message: string])[];

const VALIDATION_RULES: FailureRules = [
  [/econnrefused|enotfound|fetch failed/, UNREACHABLE],
  [/401|unauthorized|authentication/, 'Authentication failed. Check your API key or OAuth token.'],
  [/403|forbidden|permission/, 'Access denied. Check your API key permissions.'],
  [/429|rate limit|quota/, 'Rate limited or quota exceeded. Try again later.'],
  [/402|credit|billing|insufficient/, 'Billing issue. Check your account credits or payment method.'],
  [/model not found|invalid model/, 'Model not found. Check the connection configuration.'],
  [/^(?!.*model).*404/s, 'Endpoint not found. Ensure the server supports the Anthropic Messages API.'],
  [/500|502|503|service unavailable/, 'API temporarily unavailable. Try again in a few seconds.'],
];

const SETUP_RULES: FailureRules = [
  [/econnrefused|enotfound|fetch failed/, UNREACHABLE],
  [
    /no api key found for/,
    'Provider mismatch during setup. Select a provider preset in Orvik Agents Backend API Key mode, or use Anthropic API Key mode for arbitrary compatible endpoints.',
  ],
  [/401|unauthorized|authentication/, 'Invalid API key'],
  [/404.*model|model.*404/s, 'Model not found. Check the model name and try again.'],
  [/404/, 'API endpoint not found. Check the URL.'],
  [/429|rate limit/, 'Rate limit exceeded. Please try again.'],
  [/403/, 'API key does not have permission to access this resource'],
];

const log = createLogger('connection-test');

export type ConnectionTestResult = { success: true } | { success: false; error: string };

export interface ClaudeConnectionTest {
  model: string;
  /** Endpoint and credential, as `resolveAuthEnvVars` or `claudeAuthEnv` gives them. */
  envVars: Record<string, string>;
  timeoutMs?: number | undefined;
}

/** Tests a stored connection; a failure is a message for the user. */
export async function validateAnthropicConnection(test: ClaudeConnectionTest): Promise<ConnectionTestResult> {
  const result = await testClaudeConnection(test);
  return result.success ? result : { success: false, error: parseValidationError(result.error) };
}

/** One short turn of the Claude agent with nothing but the given variables. Never rejects; a failure is a raw text. */
export async function testClaudeConnection(test: ClaudeConnectionTest): Promise<ConnectionTestResult> {
  const { model, envVars, timeoutMs = DEFAULT_TIMEOUT_MS } = test;
  log.debug('Testing connection', { model, variables: Object.keys(envVars) });
  const abortController = new AbortController();
  const timer = setTimeout(() => abortController.abort(), timeoutMs);
  let stderr = '';
  try {
    const messages = query({
      prompt: 'hi',
      options: {
        // By itself the agent repeats a failed request for minutes.
        ...getTextCompletionOptions({ ...isolateClaudeEnv(envVars), CLAUDE_CODE_MAX_RETRIES: '0' }),
        model,
        maxTurns: 1,
        abortController,
        systemPrompt: 'Reply with OK.',
        persistSession: false,
        stderr: (text) => {
          stderr += text;
        },
      },
    });
    const result = await firstAnswer(messages);
    const isAddressWrong = !result.success && result.error.startsWith('404') && (await lacksApi(envVars));
    return isAddressWrong ? { success: false, error: '404 Not Found' } : result;
  } catch (error) {
    log.debug('Connection test failed', messageOf(error));
    return {
      success: false,
      error: abortController.signal.aborted ? timeoutError(timeoutMs, stderr) : messageOf(error),
    };
  } finally {
    clearTimeout(timer);
    abortController.abort();
  }
}

export function timeoutError(timeoutMs: number, stderr: string | undefined): string {
  return withStderr(`Connection test timed out after ${timeoutMs}ms`, stderr);
}

/** A child process says on its standard error why it failed. */
export function withStderr(message: string, stderr: string | undefined): string {
  if (message.includes('subprocess stderr')) return message;
  return stderr
    ? `${message}\n--- subprocess stderr (last ~8KB) ---\n${stderr.slice(-8192)}`
    : `${message} (subprocess produced no stderr output)`;
}

export function parseValidationError(text: string): string {
  return explain(text, VALIDATION_RULES) ?? text.slice(0, 200);
}

/** The same for settings that are not saved yet. */
export function parseTestConnectionError(text: string): string {
  return explain(text, SETUP_RULES) ?? text.slice(0, 300);
}

function explain(text: string, rules: FailureRules): string | undefined {
  const lower = text.toLowerCase();
  return rules.find(([pattern]) => pattern.test(lower))?.[1];
}

/** The agent takes every 404 for a missing model. Where the API is, a request that names none gets another answer. */
async function lacksApi({ ANTHROPIC_BASE_URL: baseUrl }: Record<string, string>): Promise<boolean> {
  if (!baseUrl) return false;
  const response = await fetchFromEndpoint(baseUrl, '/v1/messages', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: '{}',
    signal: AbortSignal.timeout(PROBE_TIMEOUT_MS),
  });
  return response.status === 404;
}

async function firstAnswer(messages: AsyncIterable<SDKMessage>): Promise<ConnectionTestResult> {
  let reason = '';
  for await (const message of messages) {
    if (message.type === 'assistant') {
      if (!message.error) return { success: true };
      reason = message.error.replaceAll('_', ' ');
    }
    if (message.type === 'result' && message.is_error) {
      const text = message.subtype === 'success' ? message.result : message.errors.join('; ');
      const status = message.subtype === 'success' ? message.api_error_status : undefined;
      // The status is exact where there is one; the agent takes every 404 for a missing model.
      return { success: false, error: status ? `${status} ${text}${status === 404 ? ` (${reason})` : ''}` : text };
    }
  }
  return { success: false, error: reason || NO_RESPONSE };
}
