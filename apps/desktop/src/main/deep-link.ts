/*
 * Turns a link into a window action. `handleDeepLink` parses the link, logs it in redacted form
 * and cuts the target down with `restrictForeignLink`; `openTarget` then creates a window or
 * brings an existing one forward and navigates it. Refusals decided here come back as a result
 * with `success: false`, while an error thrown by a window call rejects the promise.
 */
import type { ShellWindow } from '@orvik/desktop-shell/shell-host';
import {
  type DeepLinkTarget,
  isSignInLink,
  parseDeepLink,
  restrictForeignLink,
} from '@orvik/shared/protocol/deep-links';
import { redactUrlForLog } from '@orvik/shared/utils/redaction';
import { mainLog } from './logger.ts';
import type { WindowManager } from './window-manager.ts';

export interface DeepLinkResult {
  success: boolean;
  /** Number of the window that took the link. */
  windowId?: number | undefined;
  error?: string | undefined;
}

/**
 * Opens a link of the application, which may come from any program, mail or page: it shows views and fills in texts, but
 * starts nothing. `source` is the window in which it was clicked.
 */
export async function handleDeepLink(
  link: string,
  windows: WindowManager,
  source?: ShellWindow,
): Promise<DeepLinkResult> {
  const target = parseDeepLink(link);
  // A sign-in link that gives no target counts as handled, though no window is touched and nothing
  // is logged.
  if (!target) return isSignInLink(link) ? { success: true } : failure('Invalid deep link URL');
  mainLog.info('[DeepLink] Handling:', redactUrlForLog(link));
  return openTarget(restrictForeignLink(target), windows, source);
}

async function openTarget(
  { workspaceId: named, windowMode, ...navigation }: DeepLinkTarget,
  windows: WindowManager,
  source: ShellWindow | undefined,
): Promise<DeepLinkResult> {
  const workspaceId = named && windows.workspaces.find(named);
  if (named && !workspaceId) return failure(`Workspace not found: ${named}`);
  const current = source ?? windows.getLastActiveWindow();
  // `navigation` is what remains without workspace and window mode. A link that names only a
  // workspace therefore just brings its window forward.
  const goesSomewhere = Boolean(navigation.view || navigation.action);
  if (windowMode) {
    // Without a named workspace the new window takes that of the current window, so this fails
    // only when neither exists.
    const shown = workspaceId ?? (current && windows.getWorkspaceForWindow(current.id));
    if (!shown) return failure('No workspace available for new window');
    const window = windows.createWindow({
      workspaceId: shown,
      focused: windowMode === 'focused',
      ...(goesSomewhere && { navigation }),
    });
    return { success: true, windowId: window.id };
  }
  const window = workspaceId ? await windows.focusOrCreateWindow(workspaceId) : current;
  if (!window) return failure('No active window to navigate');
  await window.focus();
  if (goesSomewhere) await windows.navigate(window, navigation);
  // The window can be closed during the awaits above; -1 then takes the place of its id.
  return { success: true, windowId: window.isDestroyed ? -1 : window.id };
}

function failure(error: string): DeepLinkResult {
  return { success: false, error };
}
