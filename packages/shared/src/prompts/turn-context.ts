/*
 * Builds two pieces of prompt text: one tells the model the present time, the other where the
 * session works. The two functions share no state and can be called in either order. Folder paths
 * pass through `sanitizePromptLine` before they are placed between tags, while the fixed notes go
 * in as written.
 */
import { sanitizePromptLine } from './sanitize.ts';

const WORKING_DIRECTORY_TAGS = ['working_directory', 'working_directory_context'];

const SESSION_ROOT_NOTE = `<working_directory_context>
This is the session's own root folder (the default). It holds session files (conversation history, plans, attachments) and is no code repository. Files that the user attaches can be reached here.
To work on a code project, the user can choose a working directory in the application or give you files directly.
</working_directory_context>`;

/** The present moment for the model, to the minute. */
export function getDateTimeContext(): string {
  const now = new Date();
  // Clears seconds and milliseconds, so calls within one minute give the same text: 10:15:42.318
  // becomes 10:15:00.000 in the ISO part.
  now.setSeconds(0, 0);
  const local = now.toLocaleString('en-US', {
    weekday: 'long',
    year: 'numeric',
    month: 'long',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    timeZoneName: 'short',
  });
  return `**USER'S DATE AND TIME: ${local}; ISO: ${now.toISOString()}** - Take this as the current "now" when you reason about relative dates. It never overrides explicit dates in the user's message, source data, files or tool results.`;
}

/** Where the session works; "" without a folder. */
export function getWorkingDirectoryContext(
  workingDirectory: string | undefined,
  folder: {
    /** The user has selected none: it is the session's own. */
    isSessionRoot: boolean;
    /** Where the agent's shell runs. */
    shellDirectory?: string | undefined;
  },
): string {
  if (!workingDirectory) return '';
  const clean = (path: string) => sanitizePromptLine(path, WORKING_DIRECTORY_TAGS);
  const block = `<working_directory>${clean(workingDirectory)}</working_directory>`;
  // Returns before `shellDirectory` is read, so the session's own folder never gets the shell
  // note.
  if (folder.isSessionRoot) return `${block}\n\n${SESSION_ROOT_NOTE}`;

  const { shellDirectory } = folder;
  const selected = 'The user explicitly selected this folder as the working directory of this session.';
  // Compares the paths as given, before cleaning. An absent or equal shell directory adds nothing;
  // `/work/a` against `/work/b` adds the note.
  const shellNote =
    shellDirectory && shellDirectory !== workingDirectory
      ? `\n\nNote: the shell runs from another directory (${clean(shellDirectory)}), because the working directory was changed during the session. Use absolute paths in shell commands.`
      : '';
  return `${block}\n\n<working_directory_context>${selected}${shellNote}</working_directory_context>`;
}
