import { splitBatchCommands, tokenizeCommand } from './browser-command-language.ts';
import { isCanonicalBrowserToolName } from './browser-tool-names.ts';

/** How the browser tool's result reports a password field; a field's reference follows the first one. */
const PASSWORD_FILL_MARKER = 'Filled password field';
const PASSWORD_TEXT_MARKER = 'Entered text into a password field';

type BrowserToolInput = Record<string, unknown>;

interface Secrets {
  /** References of fields that got a password. */
  refs: readonly string[];
  /** Typed or pasted text went into a password field. */
  typedText: boolean;
}

/** The input without the passwords that the result reports, or undefined when it holds none. */
export function redactBrowserPasswordFills(
  toolName: string,
  input: BrowserToolInput | undefined,
  result: string | undefined,
): BrowserToolInput | undefined {
  if (!input || !result || !isCanonicalBrowserToolName(toolName)) return undefined;
  const secrets = { refs: passwordFillRefs(result), typedText: result.includes(PASSWORD_TEXT_MARKER) };
  const redacted = redactBrowserToolInput(input, secrets);
  return redacted === input ? undefined : redacted;
}

/** The input with the value of every matching command hidden; the same object when there is none. */
export function redactBrowserToolInput(input: BrowserToolInput, secrets: Secrets): BrowserToolInput {
  const { command } = input;
  if (Array.isArray(command) && command.every((token) => typeof token === 'string')) {
    const secret = findSecret(command, secrets);
    return secret ? { ...input, command: [...secret.head, secret.placeholder] } : input;
  }
  if (typeof command !== 'string') return input;
  const redacted = redactCommandText(command, secrets);
  return redacted === command ? input : { ...input, command: redacted };
}

/** A shortened result that still reports the password fields of the whole one. */
export function keepPasswordEntryLines(result: string, replacement: string): string {
  const lines = passwordFillRefs(result).map((ref) => `${PASSWORD_FILL_MARKER} ${ref}`);
  if (result.includes(PASSWORD_TEXT_MARKER)) lines.push(PASSWORD_TEXT_MARKER);
  return lines.length === 0 ? replacement : `${replacement}\n\n${lines.join('\n')}`;
}

function passwordFillRefs(result: string): string[] {
  const matches = result.matchAll(new RegExp(`${PASSWORD_FILL_MARKER} (\\S+)`, 'g'));
  return [...new Set([...matches].flatMap((match) => match[1] ?? []))];
}

/** What of a command stays and what stands for its secret value. */
function findSecret(tokens: readonly string[], secrets: Secrets): { head: string[]; placeholder: string } | undefined {
  const verb = tokens[0]?.toLowerCase();
  let headLength: number;
  if (verb === 'fill' && secrets.refs.includes(tokens[1] ?? '')) headLength = 2;
  else if ((verb === 'type' || verb === 'paste') && secrets.typedText) headLength = 1;
  else return undefined;

  if (tokens.length <= headLength) return undefined;
  const value = tokens.slice(headLength).join(' ');
  if (/^\[password: \d+ characters\]$/.test(value)) return undefined;
  return { head: tokens.slice(0, headLength), placeholder: `[password: ${value.length} characters]` };
}

function redactCommandText(text: string, secrets: Secrets): string {
  let redacted = '';
  let position = 0;
  for (const command of attempt(() => splitBatchCommands(text)) ?? []) {
    const secret = findSecret(attempt(() => tokenizeCommand(command)) ?? [], secrets);
    const start = text.indexOf(command, position);
    const end = start + command.length;
    redacted += secret
      ? text.slice(position, start) + headText(command, secret.head) + secret.placeholder
      : text.slice(position, end);
    position = end;
  }
  return redacted + text.slice(position);
}

/** The head as it was written, quotes and blanks included. */
function headText(command: string, head: readonly string[]): string {
  for (const match of command.matchAll(/(?<=\s)\S/g)) {
    const prefix = command.slice(0, match.index);
    const tokens = attempt(() => tokenizeCommand(prefix));
    if (tokens?.length === head.length && tokens.every((token, index) => token === head[index])) return prefix;
  }
  return `${head.join(' ')} `;
}

/** Undefined for a text that does not parse: the browser tool refused it, so nothing of it was entered. */
function attempt<T>(parse: () => T): T | undefined {
  try {
    return parse();
  } catch {
    return undefined;
  }
}
