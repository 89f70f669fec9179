import { extractShellCommandsFromText } from '../../markdown/blocks/shell-commands.ts';

/** A command that the user pasted from a terminal. */
export interface ConsoleSnippet {
  /** What was pasted. */
  text: string;
  command: string;
}

/** Other prompts than a plain "$". */
const PROMPT = /^[ \t]*(?:[%❯]|PS [^>\n]*>|[\w.-]+@[\w.-]+[:\s][^$#\n]*[$#])[ \t]+/gm;

/** Only what has a prompt in front is surely a command; the lines without one are its output, or go on with it. */
export function detectConsoleCommand(text: string): ConsoleSnippet | undefined {
  const command = extractShellCommandsFromText(text.replace(PROMPT, '$ '));
  return command === undefined ? undefined : { text, command };
}
