import { CLIENT_BROWSER_INVOKE, CLIENT_CONFIRM_DIALOG, CLIENT_OPEN_FILE_DIALOG } from './capabilities.ts';
import { RPC_CHANNELS } from './channels.ts';

/** Calls that wait for a person; they end with the answer or with the connection. */
const UNLIMITED: ReadonlySet<string> = new Set([
  CLIENT_CONFIRM_DIALOG,
  CLIENT_OPEN_FILE_DIALOG,
  RPC_CHANNELS.file.OPEN_DIALOG,
  RPC_CHANNELS.dialog.OPEN_FOLDER,
  RPC_CHANNELS.gitbash.BROWSE,
  RPC_CHANNELS.auth.SHOW_LOGOUT_CONFIRMATION,
  RPC_CHANNELS.auth.SHOW_DELETE_SESSION_CONFIRMATION,
  RPC_CHANNELS.copilot.START_OAUTH,
  RPC_CHANNELS.enterpriseSync.IMPORT_AUTHORIZATION,
  RPC_CHANNELS.enterpriseSync.IMPORT_QUARANTINE_PACKAGE,
]);

/** Calls whose work may take as long as the usual limit, or longer. */
const SLOW_MS: ReadonlyMap<string, number> = new Map([
  [RPC_CHANNELS.transfer.COMMIT, 120_000],
  [RPC_CHANNELS.sessions.EXPORT, 120_000],
  [RPC_CHANNELS.sessions.IMPORT, 120_000],
  [RPC_CHANNELS.sessions.EXPORT_REMOTE_TRANSFER, 120_000],
  // Publishes whole sessions and asks models for titles, among quicker things.
  [RPC_CHANNELS.sessions.COMMAND, 120_000],
  // Converts office files.
  [RPC_CHANNELS.file.STORE_ATTACHMENT, 60_000],
  [RPC_CHANNELS.settings.SETUP_LLM_CONNECTION, 60_000],
  [RPC_CHANNELS.settings.TEST_LLM_CONNECTION_SETUP, 60_000],
  [RPC_CHANNELS.llmConnections.TEST, 60_000],
  [RPC_CHANNELS.pages.EXECUTE_ACTION, 60_000],
  [RPC_CHANNELS.browserPane.NAVIGATE, 60_000],
  [CLIENT_BROWSER_INVOKE, 60_000],
]);

/** Milliseconds that a call may take, given what its caller or server allows by default; null for no limit. */
export function callTimeLimit(channel: string, usualMs: number): number | null {
  return UNLIMITED.has(channel) ? null : Math.max(usualMs, SLOW_MS.get(channel) ?? 0);
}
