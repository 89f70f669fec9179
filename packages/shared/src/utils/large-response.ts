import { mkdirSync } from 'node:fs';
import { basename } from 'node:path';
import { joinQuenlowManagedPath } from '../config/paths.ts';
import {
  createUniqueFile,
  detectExtensionFromMagic,
  extractBase64Binary,
  looksLikeBinary,
  sanitizeFilename,
  saveBinaryResponse,
  timeStamp,
} from './binary-detection.ts';
import { debug } from './debug.ts';
import { messageOf } from './errors.ts';
import type {
  LargeResponseContext,
  LargeResultExcerpt,
  LargeResultFilter,
  LargeResultFilterInput,
  SummarizeCallback,
} from './large-response-types.ts';
import { extractAssetsFromStructuredJson, formatStructuredMediaExtractionMessage } from './structured-media.ts';
import { cutText } from './text.ts';

export interface GuardOptions {
  /** Absolute path of the session folder. */
  sessionPath: string;
  /** Without path separators. */
  toolName: string;
  input?: Record<string, unknown>;
  /** What the agent wanted from the call; lets the filter pick the relevant parts. */
  intent?: string;
  /** Without it, an oversized text is neither filtered nor summarized. */
  summarize?: SummarizeCallback;
  /** Tokens; sets the limit of one result. */
  contextWindow?: number;
}

export interface LargeResponseOptions {
  text: string;
  sessionPath: string;
  context: LargeResponseContext;
  summarize?: SummarizeCallback;
  contextWindow?: number;
}

export interface LargeResponseResult {
  /** Stands in place of the result. */
  message: string;
  /** Absolute path of the saved result; empty when saving failed. */
  filePath: string;
  wasSummarized: boolean;
}

const TOKEN_LIMIT = 12_000;
const TOKEN_LIMIT_FLOOR = 2_000;
const PER_RESULT_CONTEXT_FRACTION = 0.1;
const MAX_SUMMARIZATION_INPUT = 100_000;
const PREVIEW_LENGTH = 2_000;
const DENSITY_AWARE_MIN_LENGTH = 20_000;
const BASE64_RUN_MIN = 60;
const BASE64_DENSITY_THRESHOLD = 0.7;
const BASE64_CHARS_PER_TOKEN = 1.5;

const IS_BASE64_CHARACTER = Uint8Array.from({ length: 128 }, (_, code) =>
  /[A-Za-z0-9+/=]/.test(String.fromCharCode(code)) ? 1 : 0,
);

let largeResultFilter: LargeResultFilter | undefined;

/**
 * Looks at a tool result before the model or the transcript sees it. Binary data, media and text that is too large go
 * into files of the session, and the answer is the notice that takes the result's place. Undefined lets the result pass.
 */
export async function guardLargeResult(
  result: string | Uint8Array,
  options: GuardOptions,
): Promise<string | undefined> {
  const { sessionPath, toolName, contextWindow } = options;
  // The test reads 8192 bytes; a long text need not be encoded for it.
  if (looksLikeBinary(typeof result === 'string' ? Buffer.from(result.slice(0, 8192)) : result)) {
    return saveBinaryResult(Buffer.from(result), options);
  }
  const text = typeof result === 'string' ? result : Buffer.from(result).toString('utf8');

  const mediaNotice = extractMedia(text, options);
  if (mediaNotice) return mediaNotice;

  const binary = extractBase64Binary(text);
  if (binary) {
    log(`${toolName}: ${binary.source} binary detected (${binary.buffer.length} decoded bytes)`);
    const saved = saveBinaryResponse(sessionPath, downloadName(toolName, binary.ext), binary.buffer, binary.mimeType);
    if (saved.type === 'file_download_error') {
      return `[Base64-encoded binary detected but save failed: ${saved.error}]`;
    }
    return [
      '[Base64-encoded binary detected and saved]',
      '',
      `File: ${saved.path}`,
      `Size: ${saved.sizeHuman}`,
      `Type: ${binary.ext.slice(1).toUpperCase() || 'unknown'}`,
      '',
      'The tool result contained base64-encoded binary data which has been decoded and saved.',
    ].join('\n');
  }

  const { input, intent, summarize } = options;
  const handled = await handleLargeResponse({
    text,
    sessionPath,
    context: { toolName, ...(input && { input }), ...(intent && { intent }) },
    ...(summarize && { summarize }),
    ...(contextWindow && { contextWindow }),
  });
  return handled?.message;
}

function saveBinaryResult(data: Buffer, { sessionPath, toolName }: GuardOptions): string {
  log(`${toolName}: binary content detected (${data.length} bytes)`);
  const extension = detectExtensionFromMagic(data) || '.bin';
  const saved = saveBinaryResponse(sessionPath, downloadName(toolName, extension), data);
  if (saved.type === 'file_download_error') return `[Binary content detected but save failed: ${saved.error}]`;
  return [
    '[Binary content detected and saved]',
    '',
    `File: ${saved.path}`,
    `Size: ${saved.sizeHuman}`,
    `Type: ${extension.slice(1).toUpperCase()}`,
    '',
    'Use the Read tool or reference this path to work with the file.',
  ].join('\n');
}

function extractMedia(text: string, { sessionPath, toolName }: GuardOptions): string | undefined {
  try {
    const extraction = extractAssetsFromStructuredJson(text, sessionPath, toolName);
    if (!extraction) return undefined;
    log(`${toolName}: extracted ${extraction.assets.length} media assets from structured JSON payload`);
    return formatStructuredMediaExtractionMessage(extraction);
  } catch (error) {
    // JSON can be nested deeper than the stack allows; the result is good all the same.
    log(`${toolName}: media extraction failed: ${messageOf(error)}`);
    return undefined;
  }
}

function downloadName(toolName: string, extension: string): string {
  return `${sanitizeFilename(toolName)}_${timeStamp().slice(0, 19)}${extension}`;
}

/**
 * Saves a text that is over the limit of one result and answers a short message with a summary, the relevant parts or
 * the beginning. Undefined when the text is within the limit.
 */
export async function handleLargeResponse(options: LargeResponseOptions): Promise<LargeResponseResult | undefined> {
  const { text, sessionPath, context, summarize } = options;
  const estimatedTokens = estimateTokensDensityAware(text);
  const limit = tokenLimitFor(options.contextWindow);
  if (estimatedTokens <= limit) return undefined;
  log(`${context.toolName}: ${text.length} bytes, ~${estimatedTokens} tokens`);

  const preview = `Preview:\n${cutText(text, PREVIEW_LENGTH)}...`;
  const saved = saveLargeResponse(sessionPath, context.toolName, context.path ?? '', text);
  if (!saved) {
    const message = `[Response too large (~${estimatedTokens} tokens)]\n\n${preview}`;
    return { message, filePath: '', wasSummarized: false };
  }

  const filePath = saved.absolutePath;
  const reference = [
    `Full data saved to: ${filePath}`,
    '- Use Read/Grep to access specific content',
    `- Use transform_data with inputFiles: ["${saved.relativePath}"] for data analysis`,
  ].join('\n');
  const answer = (heading: string, body: string, wasSummarized = false): LargeResponseResult => ({
    message: `[${heading}]\n\n${reference}\n\n${body}`,
    filePath,
    wasSummarized,
  });

  if (summarize && estimatedTokens <= MAX_SUMMARIZATION_INPUT) {
    const { intent } = context;
    const sessionId = basename(sessionPath);
    const excerpt =
      intent && (await askLargeResultFilter({ text, context, budgetChars: 2 * limit, filePath, sessionId }));
    if (excerpt) {
      const share = `${excerpt.kept} of ${excerpt.total} parts kept as relevant to "${cutText(intent, 200)}"`;
      return answer(`Large response (~${estimatedTokens} tokens): ${share}`, excerpt.text);
    }
    const summary = await trySummary(summarize, buildSummarizationPrompt(text, context));
    if (summary) return answer(`Large response (~${estimatedTokens} tokens) summarized`, summary, true);
  }
  return answer(`Response too large (~${estimatedTokens} tokens)`, preview);
}

async function trySummary(summarize: SummarizeCallback, prompt: string): Promise<string | null | undefined> {
  try {
    return await summarize(prompt);
  } catch (error) {
    log(`Summarization failed: ${messageOf(error)}`);
    return undefined;
  }
}

function saveLargeResponse(sessionPath: string, toolName: string, label: string, text: string) {
  try {
    const folder = joinQuenlowManagedPath(sessionPath, 'long_responses');
    mkdirSync(folder, { recursive: true });
    const cleanLabel = label.replace(/[^A-Za-z0-9]/g, '_').slice(0, 30);
    const name = createUniqueFile(folder, `${timeStamp()}_${toolName}_${cleanLabel}.txt`, text);
    // Tools take this path with "/" on every system.
    const relativePath = `long_responses/${name}`;
    log(`Saved ${text.length} bytes to ${relativePath}`);
    return { absolutePath: joinQuenlowManagedPath(folder, name), relativePath };
  } catch (error) {
    log(`Failed to save: ${messageOf(error)}`);
    return undefined;
  }
}

/**
 * Four characters per token.
 * @contract
 */
export function estimateTokens(text: string): number {
  return Math.ceil(text.length / 4);
}

/** Like `estimateTokens`, but a long text that is mostly base64 costs far more tokens. */
export function estimateTokensDensityAware(text: string): number {
  const isDense =
    text.length >= DENSITY_AWARE_MIN_LENGTH && countDenseCharacters(text) >= BASE64_DENSITY_THRESHOLD * text.length;
  return isDense ? Math.ceil(text.length / BASE64_CHARS_PER_TOKEN) : estimateTokens(text);
}

/** Characters in long runs of the base64 alphabet. A regular expression overflows the stack on a run of 100 MB. */
function countDenseCharacters(text: string): number {
  let dense = 0;
  let runStart = 0;
  for (let index = 0; index <= text.length; index++) {
    if (IS_BASE64_CHARACTER[text.charCodeAt(index)]) continue;
    if (index - runStart >= BASE64_RUN_MIN) dense += index - runStart;
    runStart = index + 1;
  }
  return dense;
}

/** Tokens that one result may take of a context window. */
export function tokenLimitFor(contextWindow?: number): number {
  if (!contextWindow || contextWindow <= 0) return TOKEN_LIMIT;
  const share = Math.floor(contextWindow * PER_RESULT_CONTEXT_FRACTION);
  return Math.min(TOKEN_LIMIT, Math.max(TOKEN_LIMIT_FLOOR, share));
}

/** Installs what picks the relevant parts of oversized results in this process. */
export function setLargeResultFilter(filter: LargeResultFilter): void {
  largeResultFilter = filter;
}

/**
 * Asks the installed filter; a failing one counts as no answer.
 * @contract
 */
export async function askLargeResultFilter(input: LargeResultFilterInput): Promise<LargeResultExcerpt | undefined> {
  try {
    return await largeResultFilter?.(input);
  } catch (error) {
    log(`Large-result filter failed, summarizing: ${messageOf(error)}`);
    return undefined;
  }
}

function buildSummarizationPrompt(text: string, context: LargeResponseContext): string {
  const limit = MAX_SUMMARIZATION_INPUT * 4;
  const isCut = text.length > limit;
  const { toolName, path, intent, userRequest } = context;
  const goal = intent
    ? [`The AI assistant's goal: "${cutText(intent, 500)}"`]
    : userRequest
      ? [`User's original request: "${cutText(userRequest, 300)}"`]
      : [];
  return [
    'You are summarizing a tool result that was too large to fit in context.',
    '',
    `Tool: ${toolName}`,
    path ? `Endpoint: ${path}` : '',
    describeInput(context.input),
    '',
    ...goal,
    '',
    ...(isCut ? ['Note: The response was truncated before summarization due to extreme size.'] : []),
    '',
    'Your task:',
    '1. Extract the MOST RELEVANT information based on the stated goal or request above',
    '2. Preserve key data points, IDs, URLs, and actionable information that relate to the goal',
    '3. Summarize long text content but keep essential details needed to complete the task',
    '4. Format the output cleanly for the AI assistant to use',
    '',
    'Tool result to summarize:',
    isCut ? `${cutText(text, limit)}\n\n[... truncated for summarization ...]` : text,
    '',
    'Provide a concise but comprehensive summary that captures the essential information needed to accomplish the stated goal.',
  ].join('\n');
}

function describeInput(input: Record<string, unknown> | undefined): string {
  if (!input) return 'No specific parameters provided.';
  try {
    return `Request parameters: ${JSON.stringify(input)}`;
  } catch {
    return 'Request parameters: [non-serializable input]';
  }
}

function log(message: string): void {
  debug(`large-response ${message}`);
}
