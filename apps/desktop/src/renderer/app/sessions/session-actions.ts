/*
 * Sends a session's commands over the bridge and tells the user by toast how they went. Flagging,
 * archiving and deleting form a set of callbacks that `useSessionActions` hands to
 * `useSessionActionToasts`. The other commands go through `ask`, which turns a refusal and an
 * exception alike into a toast and null, so its callers deal with success alone. Sharing and
 * copying a path then end in `copy`, which reports on the clipboard separately.
 */
import type { SessionCommand } from '@orvik/shared/protocol/session-records';
import { useSetAtom } from 'jotai';
import { useMemo } from 'react';
import { z } from 'zod';
import { bridge } from '../../ui/bridge.ts';
import { t } from '../../ui/i18n.ts';
import { useSessionActionToasts } from '../../ui/toast/session-action-toasts.ts';
import { toast } from '../../ui/toast/toast.ts';
import { closeSessionPanelAtom } from '../panels/panel-stack.ts';
import { runSessionCommand } from '../session/run-command.ts';

/**
 * The promise is dropped with `void`, so callers of these four get nothing to wait for.
 */
const run = (type: 'flag' | 'unflag' | 'archive' | 'unarchive') => (sessionId: string) =>
  void runSessionCommand(sessionId, { type });

/**
 * Built once for the module: these need no hook value, unlike `onDelete`, and keep their identity
 * between renders.
 */
const ACTIONS = {
  onFlag: run('flag'),
  onUnflag: run('unflag'),
  onArchive: run('archive'),
  onUnarchive: run('unarchive'),
};

/** Flagging, archiving and deleting, each with a toast and, where there is a way back, Undo. */
export function useSessionActions(): ReturnType<typeof useSessionActionToasts> {
  const closePanel = useSetAtom(closeSessionPanelAtom);
  const actions = useMemo(
    () => ({
      ...ACTIONS,
      // Answers whether the session is gone instead of throwing. The panel closes after the
      // deletion, so a failed one leaves the session open.
      async onDelete(sessionId: string): Promise<boolean> {
        try {
          await bridge().deleteSession(sessionId);
          closePanel(sessionId);
          return true;
        } catch (error) {
          toast.failure(error, t('toast.failedToDeleteSession'));
          return false;
        }
      },
    }),
    [closePanel],
  );
  return useSessionActionToasts(actions);
}

/** What these commands answer. */
const outcome = z.object({ success: z.boolean(), url: z.string(), path: z.string(), error: z.string() }).partial();
type Outcome = z.infer<typeof outcome>;

/** Null when it failed, which a toast has said then. */
async function ask(sessionId: string, command: SessionCommand, failure: string): Promise<Outcome | null> {
  try {
    // A command that answers nothing becomes `{}` and counts as done, since only an explicit
    // `success: false` is a refusal. A field of the wrong type makes `parse` throw and ends in the
    // catch.
    const answer = outcome.parse((await bridge().sessionCommand(sessionId, command)) ?? {});
    if (answer.success !== false) return answer;
    toast.error(failure, { description: answer.error });
  } catch (error) {
    toast.failure(error, failure);
  }
  return null;
}

/** Puts a copy of the session online and its link into the clipboard. */
export async function shareSession(sessionId: string): Promise<void> {
  const answer = await ask(sessionId, { type: 'shareToViewer' }, t('toast.failedToShare'));
  if (answer?.url) await copy(answer.url, 'toast.linkCopied');
}

export async function updateShare(sessionId: string): Promise<void> {
  const answer = await ask(sessionId, { type: 'updateShare' }, t('chat.failedToUpdateShare'));
  if (answer) toast.success(t('chat.shareUpdated'));
}

export async function revokeShare(sessionId: string): Promise<void> {
  const answer = await ask(sessionId, { type: 'revokeShare' }, t('chat.failedToStopSharing'));
  if (answer) toast.success(t('chat.sharingStopped'));
}

export async function refreshTitle(sessionId: string): Promise<void> {
  const answer = await ask(sessionId, { type: 'refreshTitle' }, t('toast.failedToRefreshTitle'));
  if (answer) toast.success(t('toast.titleRefreshed'));
}

export async function setSessionProject(sessionId: string, projectId: string | null): Promise<void> {
  // Success stays silent here; only a failure is announced.
  await ask(sessionId, { type: 'setProjectId', projectId }, t('toast.failedToUpdateProject'));
}

export async function copySessionPath(sessionId: string): Promise<void> {
  const answer = await ask(sessionId, { type: 'copyPath' }, t('toast.copyFailed'));
  if (answer?.path) await copy(answer.path, 'toast.pathCopied');
}

/**
 * `fileManager` is just a name for the failure text; the command does not carry it.
 */
export async function revealSession(sessionId: string, fileManager: string): Promise<void> {
  await ask(sessionId, { type: 'showInFinder' }, t('toast.failedToReveal', { fileManager }));
}

/**
 * Catches its own failure, so a session that was shared but not copied reports the clipboard and
 * not the sharing.
 */
export async function copy(text: string, doneKey: 'toast.linkCopied' | 'toast.pathCopied') {
  try {
    await navigator.clipboard.writeText(text);
    toast.success(t(doneKey));
  } catch (error) {
    toast.failure(error, t('toast.copyFailed'));
  }
}
