import { isCanonicalBrowserToolName } from '@orvik/shared/agent/browser-tool-names';

/** Commands that ask for help or change a window as a whole; with all others the agent works on the page. */
const WINDOW_COMMANDS = new Set(['--help', '-h', 'help', 'open', 'release', 'close', 'hide']);

/** Whether a tool call takes the session's browser window in hand, which the window then shows. */
export function shouldActivateBrowserOverlay(toolName: string, toolInput: Record<string, unknown>): boolean {
  if (!isCanonicalBrowserToolName(toolName) || typeof toolInput.command !== 'string') return false;
  const verb = toolInput.command.trim().toLowerCase().split(/\s/, 1)[0];
  return Boolean(verb) && !WINDOW_COMMANDS.has(verb ?? '');
}
