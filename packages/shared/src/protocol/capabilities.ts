export const CLIENT_OPEN_EXTERNAL = 'client:openExternal';
export const CLIENT_OPEN_PATH = 'client:openPath';
export const CLIENT_SHOW_IN_FOLDER = 'client:showItemInFolder';
export const CLIENT_CONFIRM_DIALOG = 'client:confirmDialog';
export const CLIENT_OPEN_FILE_DIALOG = 'client:openFileDialog';
export const CLIENT_BROWSER_INVOKE = 'client:browser:invoke';

/** What every window does for a server, on the user's own machine. */
export const LOCAL_CLIENT_CAPABILITIES: readonly string[] = [
  CLIENT_OPEN_EXTERNAL,
  CLIENT_OPEN_PATH,
  CLIENT_SHOW_IN_FOLDER,
  CLIENT_CONFIRM_DIALOG,
  CLIENT_OPEN_FILE_DIALOG,
  CLIENT_BROWSER_INVOKE,
];

export interface ConfirmDialogSpec {
  type?: 'none' | 'info' | 'error' | 'question' | 'warning' | undefined;
  buttons: string[];
  /** Index of the button that Enter presses. */
  defaultId?: number | undefined;
  /** Index that a dismissed dialog gives. */
  cancelId?: number | undefined;
  title?: string | undefined;
  message: string;
  detail?: string | undefined;
}

export interface OpenFileDialogSpec {
  title?: string | undefined;
  defaultPath?: string | undefined;
  filters?: { name: string; extensions: string[] }[] | undefined;
  properties?: ('openFile' | 'openDirectory' | 'multiSelections' | 'createDirectory')[] | undefined;
}

export interface OpenFileDialogResult {
  canceled: boolean;
  filePaths: string[];
}

/** One operation of an embedded browser pane, run on the client's machine for a session of the server. */
export interface BrowserInvokeRequest {
  v: 1;
  method: string;
  args: unknown[];
  sessionId: string;
  workspaceId: string;
}
