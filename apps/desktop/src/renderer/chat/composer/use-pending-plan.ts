/*
 * Sends a stored plan as a message when its session is idle. One effect makes a dispatcher for
 * each session and gives it the steps for loading, claiming, submitting and clearing; the other
 * asks it to look for a plan. Submitting leads to `startPlan`, which may change the mode, writes
 * the message and sends it.
 */
import { type PermissionMode, planExecutionMode } from '@orvik/shared/agent/mode-types';
import type { PendingPlanExecution } from '@orvik/shared/sessions/types';
import { useEffect, useEffectEvent, useRef } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { t } from '../../ui/i18n.ts';
import { toast } from '../../ui/toast/toast.ts';
import { type DraftAccess, EMPTY_DRAFT } from './drafts.ts';
import { toPathMention } from './mentions.ts';
import { QueueDispatcher } from './queue-dispatcher.ts';

export interface PendingPlanOptions {
  sessionId: string;
  isProcessing: boolean;
  permissionMode: PermissionMode;
  previousPermissionMode: PermissionMode | undefined;
  onPermissionModeChange: (mode: PermissionMode) => void;
  draft: DraftAccess;
  send: (text: string) => Promise<void>;
}

/** Starts an approved plan once the conversation has been compacted, also after the window was loaded anew. */
export function usePendingPlan(options: PendingPlanOptions): void {
  const { sessionId, isProcessing } = options;
  // The dispatcher outlives many renders. Effect events let it see the current props; plain
  // closures would keep those from the render that made it.
  const isBusy = useEffectEvent(() => isProcessing);
  const submit = useEffectEvent((plan: PendingPlanExecution) => startPlan(plan, options));
  const dispatcher = useRef<QueueDispatcher<PendingPlanExecution>>(undefined);

  // Has to stay above the next effect: they run in this order, so on mount and after a change of
  // session the request goes to the new dispatcher.
  useEffect(() => {
    const created = new QueueDispatcher<PendingPlanExecution>({
      isBusy,
      load: () => bridge().getPendingPlanExecution(sessionId),
      claim: () => bridge().sessionCommand(sessionId, { type: 'markPendingPlanExecutionDispatched' }),
      submit,
      clear: () => bridge().sessionCommand(sessionId, { type: 'clearPendingPlanExecution' }),
    });
    dispatcher.current = created;
    return () => created.dispose();
  }, [sessionId]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another session has a dispatcher of its own
  useEffect(() => {
    // Looks on mount if the session is idle, and again each time that processing ends.
    if (isProcessing) return;
    dispatcher.current
      ?.request()
      .catch((error) => console.error('[Composer] Failed to look for an approved plan, or to start it:', error));
  }, [sessionId, isProcessing]);
}

async function startPlan(plan: PendingPlanExecution, options: PendingPlanOptions): Promise<void> {
  const { permissionMode, previousPermissionMode, onPermissionModeChange, draft, send } = options;
  // The draft is emptied below only while it still equals this text; anything written since then
  // stays.
  const { planPath, draftInputSnapshot: context } = plan;
  if (permissionMode === 'safe') onPermissionModeChange(planExecutionMode(previousPermissionMode));
  // What was written beside the plan goes with it.
  if (context && draft.draft.text === context) draft.change({ text: '' });
  // With context the message has two paragraphs: the approval with the plan's path, then the
  // heading with the context under it. Without, only the first.
  const parts = [`${t('plan.approved')} ${toPathMention('file', planPath)}`];
  if (context) parts.push(`${t('plan.additionalUserContext')}:\n${context}`);
  const text = parts.join('\n\n');
  try {
    await send(text);
  } catch (error) {
    // The whole message goes back into the field, as the context may already have been taken out
    // of it.
    draft.restore({ ...EMPTY_DRAFT, text });
    toast.failure(error, t('toast.cannotSendRightNow'));
    // Passed on, so that the dispatcher doesn't take a failed send for a finished one.
    throw error;
  }
}
