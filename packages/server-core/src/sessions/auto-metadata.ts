import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { type AutoLabelMatch, autoLabelMatchToEntry, newAutoLabelEntries } from '@orvik/shared/labels/auto';
import type { LabelNode } from '@orvik/shared/labels/types';
import { foldsValueCase, LabelEntrySet } from '@orvik/shared/labels/values';
import { loadStatusConfig } from '@orvik/shared/statuses/storage';
import type { SessionCore } from './core.ts';
import { findLastAnswer, type ManagedSession } from './managed-session.ts';
import { setSessionStatus } from './metadata.ts';

/** Where a session goes whose agent waits for the user. */
const TURN_OUTCOME_ATTENTION_STATUS = 'needs-review';

/** Adds the labels that the session doesn't have. */
export function applyAutoLabelMatches(
  core: SessionCore,
  session: ManagedSession,
  matches: readonly AutoLabelMatch[],
  tree: readonly LabelNode[],
): void {
  const entries = newAutoLabelEntries(session.labels ?? [], matches, tree);
  if (entries.length === 0) return;
  const labels = [...(session.labels ?? []), ...entries];
  session.labels = labels;
  core.persistSession(session);
  core.sendEvent({ type: 'labels_changed', sessionId: session.id, labels }, session.workspace.id);
}

/** Lets the decision model label a message. Not awaited, never rejects. */
export async function applySemanticAutoLabels(
  core: SessionCore,
  session: ManagedSession,
  message: string,
  tree: readonly LabelNode[],
): Promise<void> {
  const existingEntries = [...(session.labels ?? [])];
  try {
    await yieldToEventLoop();
    const matches = await core.ports.decisions.evaluateSemanticLabelsForMessage(message, tree, {
      ...core.decisionOptions(session),
      existingEntries,
    });
    if (!core.isLive(session)) return;
    // A label that was there at first and is gone now was removed by the user.
    const before = new LabelEntrySet(existingEntries, foldsValueCase(tree));
    const fresh = matches
      .map((match) => ({ ...match, value: match.value ?? '' }))
      .filter((match) => !before.has(autoLabelMatchToEntry(match)));
    applyAutoLabelMatches(core, session, fresh, tree);
  } catch (error) {
    core.log.warn(`Semantic auto-label evaluation failed for session ${session.id}:`, error);
  }
}

/**
 * Moves an open session to the status for attention when its answer leaves the user something to do. Not awaited, never
 * rejects.
 */
export async function applyTurnOutcome(
  core: SessionCore,
  session: ManagedSession,
  finalMessageId: string,
): Promise<void> {
  try {
    await yieldToEventLoop();
    const index = session.messages.findIndex((message) => message.id === finalMessageId);
    const reply = session.messages[index]?.content;
    if (!reply) return;
    const request = session.messages.slice(0, index).findLast((message) => message.role === 'user')?.content;
    const judgement = await core.ports.decisions.classifyTurnOutcome({ request, reply }, core.decisionOptions(session));
    if (!judgement || judgement.outcome === 'finished') return;
    const isOvertaken =
      !core.isLive(session) || session.isProcessing || findLastAnswer(session.messages)?.id !== finalMessageId;
    if (isOvertaken || !mayNeedAttention(session)) return;
    const confidence = judgement.confidence.toFixed(2);
    core.log.info(
      `Turn outcome ${judgement.outcome} (confidence ${confidence}): session ${session.id} → ${TURN_OUTCOME_ATTENTION_STATUS}`,
    );
    await setSessionStatus(core, session.id, TURN_OUTCOME_ATTENTION_STATUS);
  } catch (error) {
    core.log.warn(`Turn outcome check failed for session ${session.id}:`, error);
  }
}

/** The workspace has the status for attention, and the session is open and somewhere else. */
function mayNeedAttention({ workspace, sessionStatus }: ManagedSession): boolean {
  const { statuses } = loadStatusConfig(workspace.rootPath);
  const target = statuses.find((status) => status.id === TURN_OUTCOME_ATTENTION_STATUS);
  const current = statuses.find((status) => status.id === sessionStatus);
  return target?.category === 'open' && current !== target && current?.category !== 'closed';
}
