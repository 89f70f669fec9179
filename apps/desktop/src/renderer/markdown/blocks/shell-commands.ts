/**
 * Pulls runnable commands out of shell fences and pasted text. The language of a fence decides how
 * it is read: consoles are searched for prompts, shells are taken whole unless each written line
 * has a prompt, and others give undefined. A pasted fence takes the same path; pasted text without
 * one is read only if it begins with a prompt.
 */
const SHELLS = new Set(['bash', 'sh', 'shell', 'zsh', 'fish']);
/** Transcripts of a prompt: output stands between the commands. */
const CONSOLES = new Set(['console', 'shell-session', 'shellsession', 'sh-session', 'terminal']);

const PROMPT = /^\s*\$\s+/;

/** The commands of a fence, if it holds any. */
export function extractShellCommands(body: string, language: string | undefined): string | undefined {
  const name = language?.toLowerCase() ?? '';
  const lines = body.replaceAll('\r\n', '\n').split('\n');
  if (CONSOLES.has(name)) return readPrompts(lines);
  if (!SHELLS.has(name)) return undefined;
  const written = lines.filter((line) => line.trim() !== '');
  if (written.length === 0) return undefined;
  return written.every((line) => PROMPT.test(line)) ? readPrompts(lines) : lines.join('\n').trim();
}

/** The commands of a text from elsewhere: one whole fence, or what begins with a prompt. */
export function extractShellCommandsFromText(text: string): string | undefined {
  const unified = text.replaceAll('\r\n', '\n');
  const fence = /^\s*```([\w-]*)[ \t]*\n([\s\S]*)\n\s*```\s*$/.exec(unified);
  // A fence without a language counts as a console, so its prompts are what marks the commands.
  if (fence) return extractShellCommands(fence[2] ?? '', fence[1] || 'console');
  const lines = unified.split('\n');
  const first = lines.find((line) => line.trim() !== '');
  return first !== undefined && PROMPT.test(first) ? readPrompts(lines) : undefined;
}

function readPrompts(lines: readonly string[]): string | undefined {
  const commands: string[] = [];
  let isContinued = false;
  for (const line of lines) {
    // After a trailing backslash the next line joins the same command, even without a prompt: "$
    // ls \" and "-l" make one entry of two lines.
    if (isContinued) commands.push(`${commands.pop()}\n${line}`);
    else if (PROMPT.test(line)) commands.push(line.replace(PROMPT, ''));
    else continue;
    isContinued = /\\\s*$/.test(line);
  }
  const written = commands.map((command) => command.trimEnd()).filter((command) => command !== '');
  return written.length > 0 ? written.join('\n') : undefined;
}
