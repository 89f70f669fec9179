import { redactBrowserToolInput } from '@orvik/shared/agent/browser-password-redaction';
import { isCanonicalBrowserToolName } from '@orvik/shared/agent/browser-tool-names';
import type { Message } from '@orvik/shared/protocol/messages';
import { CALL_FAILED, CALL_INTERRUPTED } from '@orvik/shared/protocol/outcomes';
import { appendAnswer } from './append-message.ts';
import type { SessionCore, TurnEndReason } from './core.ts';
import { flushDelta } from './delta-batcher.ts';
import type { ManagedSession } from './managed-session.ts';

/** What is shown as the result of calls that had none when their turn failed. */
const FAILURES: Partial<Record<TurnEndReason, string>> = {
  interrupted: CALL_INTERRUPTED,
  timeout: CALL_INTERRUPTED,
  error: CALL_FAILED,
};

/** Nothing stays open behind an error within a turn, or in the next turn, which may begin at once. */
export function settleOpenWork(core: SessionCore, session: ManagedSession, reason: TurnEndReason): void {
  keepStreamedText(core, session);
  for (const call of closeOpenCalls(session, reason)) announceClosedCall(core, session, call);
}

/** An answer that was cut short stays as it stands on the screen. */
export function keepStreamedText(core: SessionCore, session: ManagedSession): void {
  const { id: sessionId, workspace, streaming } = session;
  flushDelta(core, sessionId, workspace.id);
  if (streaming?.text.trim() && core.isLive(session)) {
    const { text, turnId } = streaming;
    const fields = { isIntermediate: true, turnId };
    const { id: messageId, timestamp } = appendAnswer(core, session, { role: 'assistant', content: text, ...fields });
    core.sendEvent({ type: 'text_complete', sessionId, text, ...fields, timestamp, messageId }, workspace.id);
  }
  session.streaming = undefined;
}

/** Gives calls without a result the outcome that windows show, and returns them. A result that comes later takes its place. */
export function closeOpenCalls(session: ManagedSession, reason: TurnEndReason): Message[] {
  const failure = FAILURES[reason];
  // A sub-agent in the background goes on with its own, and may wait for the user's answer to one.
  const tasks = [...session.backgroundTaskRegistry.values()].filter(({ status }) => status === 'running');
  const isInBackground = (id: string | undefined) =>
    id !== undefined && tasks.some(({ toolUseId }) => toolUseId === id);
  const open = session.messages.filter(
    ({ toolStatus, parentToolUseId }) => toolStatus === 'executing' && !isInBackground(parentToolUseId),
  );
  for (const message of open) {
    maskBrowserInput(message);
    message.toolStatus = failure ? 'error' : 'completed';
    message.toolResult ??= failure ?? '';
    if (failure) message.isError = true;
  }
  return open;
}

/** A call that got its outcome without a result of its own. */
export function announceClosedCall(core: SessionCore, session: ManagedSession, call: Message): void {
  const { toolUseId, toolName = 'unknown', toolResult: result = '', turnId, parentToolUseId, isError } = call;
  if (!toolUseId) return;
  const toolInput = isCanonicalBrowserToolName(toolName) ? call.toolInput : undefined;
  const fields = { toolUseId, toolName, result, turnId, parentToolUseId, isError, toolInput };
  core.sendEvent({ type: 'tool_result', sessionId: session.id, ...fields }, session.workspace.id);
}

/** No result told which field was one for passwords. */
function maskBrowserInput(message: Message): void {
  const { toolInput, toolName } = message;
  if (!toolInput || !isCanonicalBrowserToolName(toolName ?? '')) return;
  // Every word may be the reference of a field.
  const refs = String(toolInput.command).split(/[\s,;"']+/);
  message.toolInput = redactBrowserToolInput(toolInput, { refs, typedText: true });
}
