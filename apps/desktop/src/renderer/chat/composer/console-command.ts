/** A command that the user pasted from a terminal. */
export interface ConsoleSnippet {
  /** What was pasted. */
  text: string;
  command: string;
}

const PROMPT = /^\s*(?:[$%❯]|PS [^>]*>|[\w.-]+@[\w.-]+[:\s][^$#]*[$#])\s+/;

/** Only what has a prompt in front is surely a command; the lines without one are its output, or go on with it. */
export function detectConsoleCommand(text: string): ConsoleSnippet | undefined {
  const lines = text.trim().split(/\r?\n/);
  if (!PROMPT.test(lines[0] ?? '')) return undefined;
  let isContinued = false;
  const commands = lines.filter((line) => {
    const isCommand = isContinued || PROMPT.test(line);
    isContinued = isCommand && line.endsWith('\\');
    return isCommand;
  });
  const command = commands.map((line) => line.replace(PROMPT, '')).join('\n');
  return command ? { text, command } : undefined;
}
