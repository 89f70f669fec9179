import type { SessionView } from '@orvik/shared/views/storage';
import { compileExpression } from 'filtrex';
import type { SessionMeta } from '../session/types.ts';

/** What a view's expression may ask for. */
function sessionFilterFields(session: SessionMeta) {
  const { lastMessageRole = '', sessionStatus = '', tokenUsage, labels = [] } = session;
  return {
    name: session.name ?? '',
    preview: session.preview ?? '',
    sessionStatus,
    todoState: sessionStatus,
    permissionMode: session.permissionMode ?? '',
    model: session.model ?? '',
    lastMessageRole,
    lastUsedAt: session.lastMessageAt ?? 0,
    createdAt: session.createdAt ?? 0,
    messageCount: session.messageCount ?? 0,
    labelCount: labels.length,
    isFlagged: session.isFlagged ?? false,
    hasUnread: session.hasUnread ?? false,
    isProcessing: session.isProcessing ?? false,
    hasPendingPlan: lastMessageRole === 'plan',
    'tokenUsage.inputTokens': tokenUsage?.inputTokens ?? 0,
    'tokenUsage.outputTokens': tokenUsage?.outputTokens ?? 0,
    'tokenUsage.totalTokens': tokenUsage?.totalTokens ?? 0,
    'tokenUsage.costUsd': tokenUsage?.costUsd ?? 0,
    'tokenUsage.contextTokens': tokenUsage?.contextTokens ?? 0,
    labels,
  };
}

type Fields = ReturnType<typeof sessionFilterFields>;

/** Answers which of the views a session is in, in their order. */
export function createViewEvaluator(views: readonly SessionView[]): (session: SessionMeta) => readonly SessionView[] {
  const compiled = views.map((view) => ({ view, matches: compileView(view) }));
  return (session) => {
    if (compiled.length === 0) return [];
    const fields = sessionFilterFields(session);
    return compiled.filter(({ matches }) => matches(fields)).map(({ view }) => view);
  };
}

/** Whether a session is in a view. One whose expression makes no sense has no sessions. */
function compileView({ id, expression }: SessionView): (fields: Fields) => boolean {
  try {
    const evaluate = compileExpression(expression, { constants: { true: true, false: false } });
    // A failure comes back as an object.
    return (fields) => evaluate(fields) === true;
  } catch (error) {
    console.warn(`[Views] View ${id} has no valid expression:`, error);
    return () => false;
  }
}
