import type { CreateSessionOptions, Session } from '@orvik/shared/protocol/session-records';
import { bridge } from '../../ui/bridge.ts';
import { toast } from '../../ui/toast/toast.ts';
import { sessionAtomFamily, sessionOptionsAtom } from '../session/atoms.ts';
import { storeSessionOptions } from '../session/session-options.ts';
import type { MessageExtras } from '../session/shell-context.ts';
import { applySessionList, storeSession } from '../session/store.ts';
import { append, createMessageId } from '../session/transcript.ts';
import type { SessionOptions } from '../session/types.ts';
import type { WindowState } from './window-state.ts';

type Store = WindowState['store'];

export async function createSession(
  store: Store,
  workspaceId: string,
  options?: CreateSessionOptions,
): Promise<Session> {
  const session = await bridge().createSession(workspaceId, options);
  applySessionList(store.get, store.set, { sessions: [session], removeMissing: false });
  return session;
}

/** The message shows before the server has it. One that it does not take disappears again, for the caller to keep. */
export async function sendMessage(
  store: Store,
  sessionId: string,
  text: string,
  { attachments, storedAttachments, ...options }: MessageExtras = {},
): Promise<void> {
  const id = createMessageId();
  const before = store.get(sessionAtomFamily(sessionId));
  if (before && !options.hidden) {
    const { badges } = options;
    const fields = { id, isPending: true, attachments: storedAttachments, badges };
    const shown = append(before, { role: 'user', content: text, ...fields });
    storeSession(store.get, store.set, { ...shown, isProcessing: true });
  }
  try {
    const extra = { ...options, optimisticMessageId: id };
    await bridge().sendMessage(sessionId, text, attachments, storedAttachments, extra);
  } catch (error) {
    const session = store.get(sessionAtomFamily(sessionId));
    const isWaiting = session?.messages.some((message) => message.id === id && message.isPending);
    if (session && isWaiting) {
      const messages = session.messages.filter((message) => message.id !== id);
      const isProcessing = session.isProcessing && before?.isProcessing === true;
      storeSession(store.get, store.set, { ...session, messages, isProcessing });
    }
    throw error;
  }
}

/** Shows the choice at once, and the old one again when the server refuses. */
export async function changeSessionOptions(
  store: Store,
  sessionId: string,
  change: Partial<SessionOptions>,
): Promise<void> {
  const before = store.get(sessionOptionsAtom).get(sessionId);
  storeSessionOptions(store.get, store.set, sessionId, change);
  try {
    const { permissionMode: mode, thinkingLevel: level } = change;
    if (mode) await bridge().sessionCommand(sessionId, { type: 'setPermissionMode', mode });
    if (level) await bridge().sessionCommand(sessionId, { type: 'setThinkingLevel', level });
  } catch (error) {
    if (before) storeSessionOptions(store.get, store.set, sessionId, before);
    toast.failure(error);
  }
}

/** Shows the choice at once: another one, made before the server has answered, adds to it. */
export async function changeLabels(store: Store, sessionId: string, labels: string[]): Promise<void> {
  const before = store.get(sessionAtomFamily(sessionId));
  if (before) storeSession(store.get, store.set, { ...before, labels });
  try {
    await bridge().sessionCommand(sessionId, { type: 'setLabels', labels });
  } catch (error) {
    const session = store.get(sessionAtomFamily(sessionId));
    if (before && session?.labels === labels) {
      storeSession(store.get, store.set, { ...session, labels: before.labels });
    }
    toast.failure(error);
  }
}

/** Tells the server what the user looks at: that counts as read. */
export function viewSession({ store, workspaceId }: WindowState, sessionId: string | null): void {
  if (!workspaceId) return;
  // An empty id stands for none.
  bridge()
    .sessionCommand(sessionId ?? '', { type: 'setActiveViewing', workspaceId })
    .catch((error) => console.error('[App] Failed to report the viewed session:', error));
  const session = sessionId === null ? null : store.get(sessionAtomFamily(sessionId));
  if (session?.hasUnread) storeSession(store.get, store.set, { ...session, hasUnread: false });
}

/**
 * The server knows one viewed session for all windows of a workspace, so an answer can come unread while a window in
 * the back shows it. What the user marked as unread stays so.
 */
export function viewOnReturn(window: WindowState, sessionId: string): () => void {
  const isUnread = () => window.store.get(sessionAtomFamily(sessionId))?.hasUnread === true;
  let wasUnread = false;
  const onBlur = () => {
    wasUnread = isUnread();
  };
  const onFocus = () => {
    if (!wasUnread) viewSession(window, sessionId);
  };
  addEventListener('blur', onBlur);
  addEventListener('focus', onFocus);
  return () => {
    removeEventListener('blur', onBlur);
    removeEventListener('focus', onFocus);
  };
}
