/*
 * Folds one server event into the window's copy of a session and names what else the window has to
 * do. The event type picks a handler, and types without a case go to applyMetadataEvent. Handlers
 * for text, tools and user messages look up the message that the event concerns, then change it or
 * add one. A completed, failed or interrupted turn runs through endTurn, each with its own way of
 * closing open calls. Handlers build new objects instead of writing to the old ones, so the store
 * can compare copies by identity.
 */
import {
  CALL_FAILED,
  CALL_INTERRUPTED,
  tellsOfBackgroundAgent,
  tellsOfFailure,
  toErrorMessage,
} from '@orvik/shared/protocol/outcomes';
import type { SessionEvent } from '@orvik/shared/protocol/session-events';
import { isParentTaskTool } from '@orvik/shared/utils/toolNames';
import { applyMetadataEvent } from './metadata-events.ts';
import { append, isTooLargeResult, type NewMessage, patch } from './transcript.ts';
import type { WindowMessage, WindowSession } from './types.ts';

export interface SessionEventResult {
  session: WindowSession;
  effects: SessionEffect[];
}

/** What an event asks of the window beyond its copy of the session. */
export interface SessionEffect {
  type: 'restore_input';
  /** Text of messages that a stop has taken back. */
  text: string;
}

type Event<Type extends SessionEvent['type']> = Extract<SessionEvent, { type: Type }>;

/**
 * The window's copy of a session after an event. Events must come in the order in which the server sent them, each with
 * the result of the one before; the copy itself comes back when nothing changed.
 */
export function processAgentEvent(event: SessionEvent, session: WindowSession): SessionEventResult {
  return { session: applyEvent(session, event), effects: listEffects(event) };
}

function listEffects(event: SessionEvent): SessionEffect[] {
  // Needs the same message that makes interruptTurn drop the queued bubbles, so their text returns
  // to the input only when they leave the transcript. Two queued texts come back as one, with a
  // blank line between them.
  if (event.type !== 'interrupted' || !event.message || !event.queuedMessages?.length) return [];
  return [{ type: 'restore_input', text: event.queuedMessages.join('\n\n') }];
}

function applyEvent(session: WindowSession, event: SessionEvent): WindowSession {
  switch (event.type) {
    case 'text_delta':
      return streamText(session, event);
    case 'text_discard':
      // Only text that is still streaming goes; a text of the same turn that was completed before
      // stays.
      return { ...session, messages: session.messages.filter((message) => !isStreamOf(message, event.turnId)) };
    case 'text_complete':
      return completeText(session, event);
    case 'tool_start':
      return startTool(session, event);
    case 'tool_result':
      return finishTool(session, event);
    case 'complete':
      return completeTurn(session, event);
    case 'error':
      return failTurn(session, { role: 'error', content: event.error, timestamp: event.timestamp });
    case 'typed_error':
      return failTurn(session, { ...toErrorMessage(event.error), timestamp: event.timestamp });
    case 'interrupted':
      return interruptTurn(session, event);
    case 'retry':
      return showRetry(session, event);
    case 'status':
      return showStatus(session, event);
    case 'info':
      return showInfo(session, event);
    case 'user_message':
      return acceptUserMessage(session, event);
    case 'usage_update':
      return updateUsage(session, event);
    default:
      return applyMetadataEvent(session, event);
  }
}

function isStreamOf(message: WindowMessage, turnId: string | undefined): boolean {
  // Two missing turn ids count as equal, so a delta without one continues the open text without
  // one.
  return message.role === 'assistant' && message.isStreaming === true && message.turnId === turnId;
}

function streamText(session: WindowSession, { delta, turnId }: Event<'text_delta'>): WindowSession {
  // Changes at most currentStatus, so a message found in session is also in busy.
  const busy = resumeWork(session);
  const streaming = session.messages.findLast((message) => isStreamOf(message, turnId));
  if (streaming) return patch(busy, streaming, { content: streaming.content + delta });
  return append(busy, { role: 'assistant', content: delta, isStreaming: true, isPending: true, turnId });
}

/** A finished text is only ever met again under its own id: one turn may bring several. */
function completeText(session: WindowSession, event: Event<'text_complete'>): WindowSession {
  const { text, messageId: id, timestamp, isIntermediate, turnId, parentToolUseId } = event;
  // The id comes first, so a text sent again updates its own message. Only a text not yet known by
  // id takes over the open stream of its turn.
  const known =
    session.messages.find((message) => message.id === id) ??
    session.messages.findLast((message) => isStreamOf(message, turnId));
  // An id or timestamp that the event lacks is left out, not set to undefined. An empty final text
  // keeps what was streamed: after the deltas "Hel" and "lo", an empty text still gives "Hello".
  const fields = {
    ...(id && { id }),
    ...(timestamp && { timestamp }),
    content: text || known?.content || '',
    isStreaming: false,
    isPending: false,
    isIntermediate,
    turnId,
    parentToolUseId,
  };
  const next = known ? patch(session, known, fields) : append(session, { role: 'assistant', ...fields });
  if (isIntermediate) return next;
  // The last fallback serves a text that was just appended without an id in the event: it is then
  // the last message.
  const lastFinalMessageId = id || known?.id || next.messages.at(-1)?.id;
  return { ...next, lastMessageRole: 'assistant', lastFinalMessageId };
}

function startTool(session: WindowSession, event: Event<'tool_start'>): WindowSession {
  const { toolUseId, toolName, toolInput, timestamp, turnId } = event;
  const busy = resumeWork(session);
  const known = findTool(session, toolUseId);
  // A call may be announced more than once. The newest input counts, while details that the later
  // event leaves out are kept from the earlier one.
  const fields = {
    toolInput,
    turnId: turnId ?? known?.turnId,
    parentToolUseId: event.parentToolUseId ?? known?.parentToolUseId,
    toolIntent: event.toolIntent ?? known?.toolIntent,
    toolDisplayName: event.toolDisplayName ?? known?.toolDisplayName,
    toolDisplayMeta: event.toolDisplayMeta ?? known?.toolDisplayMeta,
  };
  // The status is not among the fields, so a late second start does not set a completed or
  // backgrounded call back to executing.
  if (known) return patch(busy, known, fields);
  const start = { toolUseId, toolName, toolStatus: 'executing' as const, timestamp };
  return append(busy, { role: 'tool', content: '', ...start, ...fields });
}

function finishTool(session: WindowSession, event: Event<'tool_result'>): WindowSession {
  const { toolUseId, toolName, turnId, parentToolUseId, toolInput, timestamp } = event;
  // An empty string still marks the call as answered, because failOpenCall looks for undefined.
  const toolResult = event.result ?? '';
  const looksFailed = event.isError || tellsOfFailure(toolResult);
  // An oversized result may come flagged as an error, yet the call counts as completed: isError
  // becomes false and errorCode alone tells of the size.
  const isTooLarge = looksFailed && isTooLargeResult(toolResult);
  const isError = looksFailed && !isTooLarge;
  const outcome = {
    toolResult,
    toolStatus: isError ? ('error' as const) : ('completed' as const),
    isError,
    errorCode: isTooLarge ? 'response_too_large' : undefined,
    ...(toolInput && { toolInput }),
  };

  const known = findTool(session, toolUseId);
  // A result whose start the window does not have becomes a finished call of its own, so the
  // outcome is still shown.
  if (!known) {
    const call = { toolUseId, toolName, turnId, parentToolUseId, timestamp };
    return append(session, { role: 'tool', content: '', ...call, ...outcome });
  }
  // The result of a background call does not end it. The status is written after the outcome and
  // so stays backgrounded, which endTurn needs to find the calls beneath it.
  const isBackground = known.toolStatus === 'backgrounded' || known.isBackground;
  const next = patch(session, known, { ...outcome, ...(isBackground && { toolStatus: 'backgrounded' }) });
  const isAgent = isParentTaskTool(known.toolName ?? toolName);
  // Goes on to the child calls only for an agent whose result does not speak of background work,
  // or for TaskOutput. Results of other tools leave them alone.
  if (isAgent ? tellsOfBackgroundAgent(toolResult) : known.toolName !== 'TaskOutput') return next;
  // Reaches direct children only, and those with an outcome keep it.
  const closeChild = (message: WindowMessage) =>
    message.parentToolUseId === toolUseId && isUnfinished(message) ? closeCall(message) : message;
  return { ...next, messages: next.messages.map(closeChild) };
}

function findTool(session: WindowSession, toolUseId: string): WindowMessage | undefined {
  return session.messages.findLast((message) => message.role === 'tool' && message.toolUseId === toolUseId);
}

/**
 * Backgrounded and missing statuses count as unfinished too, not just executing.
 */
function isUnfinished({ role, toolStatus }: WindowMessage): boolean {
  return role === 'tool' && toolStatus !== 'completed' && toolStatus !== 'error';
}

function closeCall(message: WindowMessage): WindowMessage {
  return { ...message, toolStatus: 'completed', toolResult: message.toolResult ?? '' };
}

function completeTurn(session: WindowSession, event: Event<'complete'>): WindowSession {
  const { tokenUsage, hasUnread, backgroundTasksAlive } = event;
  // Only an explicit false says that background tasks are gone; undefined counts as alive, like
  // the default in endTurn. A background call without a task id is closed either way.
  const goesOn = ({ isBackground, taskId }: WindowMessage) => isBackground && taskId && backgroundTasksAlive !== false;
  const close = (message: WindowMessage) => {
    if (isUnfinished(message) && !goesOn(message)) return closeCall(message);
    return message.isQueued ? { ...message, isQueued: false } : message;
  };
  const ended = endTurn(session, close, backgroundTasksAlive);
  // New usage replaces the old as a whole, except that contextUsage survives when the event has
  // none. An unread flag of false is still written, since only undefined means that nothing was
  // said.
  return {
    ...ended,
    ...(tokenUsage && {
      tokenUsage: { ...tokenUsage, contextUsage: tokenUsage.contextUsage ?? session.tokenUsage?.contextUsage },
    }),
    ...(hasUnread !== undefined && { hasUnread }),
  };
}

function failTurn(session: WindowSession, error: NewMessage): WindowSession {
  // The turn is closed before the error is added, so the error stands last in the transcript.
  const ended = endTurn(session, (message) => failOpenCall(message, CALL_FAILED));
  return { ...append(ended, error), lastMessageRole: 'error' };
}

function interruptTurn(session: WindowSession, { message }: Event<'interrupted'>): WindowSession {
  const ended = endTurn(session, (each) => failOpenCall(each, CALL_INTERRUPTED));
  if (!message) return ended;
  // The server has withdrawn what waited, and says so only together with a message.
  return { ...ended, messages: [...ended.messages.filter(({ isQueued }) => !isQueued), message] };
}

function failOpenCall(message: WindowMessage, toolResult: string): WindowMessage {
  // A backgrounded call usually has a result from its launch, and the check for one keeps it from
  // being marked as failed here.
  if (!isUnfinished(message) || message.toolResult !== undefined) return message;
  return { ...message, toolStatus: 'error', toolResult, isError: true };
}

/** What every end of a turn has in common. Status lines are of the moment, the server keeps none. */
function endTurn(
  session: WindowSession,
  close: (message: WindowMessage) => WindowMessage,
  backgroundTasksAlive = true,
): WindowSession {
  // With call A in the background, a call whose parent is A skips the close function. If the tasks
  // are no longer alive the list is empty, and that call is closed like the others.
  const tasks = backgroundTasksAlive ? session.messages.filter(({ toolStatus }) => toolStatus === 'backgrounded') : [];
  // A sub-agent in the background goes on with its calls.
  const goesOn = ({ parentToolUseId: id }: WindowMessage) => !!id && tasks.some(({ toolUseId }) => toolUseId === id);
  const messages = session.messages
    .filter(({ role }) => role !== 'status')
    .map((message) => {
      // Open text is settled before the look at background parents, so even a sub-agent's text
      // stops streaming here. What has arrived so far stays.
      const isOpenText = message.role === 'assistant' && (message.isStreaming || message.isPending);
      if (isOpenText) return { ...message, isStreaming: false, isPending: false };
      return goesOn(message) ? message : close(message);
    });
  return { ...session, messages, isProcessing: false, currentStatus: undefined };
}

/** Every phase ends the wait of the one before. */
function showRetry(session: WindowSession, { phase, message = '' }: Event<'retry'>): WindowSession {
  const { currentStatus } = session;
  // Clears only what belongs to a retry; a current status of another type survives.
  const rest = {
    ...session,
    messages: session.messages.filter(({ statusType }) => statusType !== 'retrying'),
    currentStatus: currentStatus?.statusType === 'retrying' ? undefined : currentStatus,
  };
  // Other phases just clear. A second backoff in a row leaves one line, with the newer message, at
  // the end.
  if (phase !== 'backoff') return rest;
  const statusType = 'retrying';
  return { ...append(rest, { role: 'status', content: message, statusType }), currentStatus: { message, statusType } };
}

function showStatus(session: WindowSession, { message, statusType }: Event<'status'>): WindowSession {
  const next = { ...session, currentStatus: { message, statusType } };
  // The transcript gets one line for each type, and a repeat changes only currentStatus. A status
  // without a type gets no line at all.
  if (!statusType || session.messages.some((line) => isStatusLine(line, statusType))) return next;
  return append(next, { role: 'status', content: message, statusType });
}

function showInfo(session: WindowSession, event: Event<'info'>): WindowSession {
  const { message: content, statusType, level: infoLevel, timestamp } = event;
  const notice = { role: 'info' as const, content, statusType, infoLevel, timestamp };
  if (statusType !== 'compaction_complete') return append(session, notice);
  // The check includes the role, so notices of role info stay even if they carry the same type.
  const messages = session.messages.filter((line) => !isStatusLine(line, 'compacting'));
  const rest = { ...session, messages, currentStatus: undefined };
  // A window that has come meanwhile found the notice in the transcript.
  const isKnown = messages.some((line) => line.statusType === statusType && line.timestamp === timestamp);
  return isKnown ? rest : append(rest, notice);
}

function isStatusLine({ role, statusType }: WindowMessage, type: string): boolean {
  return role === 'status' && statusType === type;
}

/** A status without a type says what the agent waits for: its next sign of work ends it. */
function resumeWork(session: WindowSession): WindowSession {
  const { currentStatus } = session;
  // A typed status stays until its own handler or the end of the turn clears it.
  return currentStatus && !currentStatus.statusType ? { ...session, currentStatus: undefined } : session;
}

/**
 * Also comes again for a message that was accepted before: when a turn ended without taking it, and when its own turn
 * begins. The last word counts.
 */
function acceptUserMessage(session: WindowSession, event: Event<'user_message'>): WindowSession {
  const { message, status, optimisticMessageId } = event;
  const known = findUserMessage(session, message, optimisticMessageId);
  const fresh = { ...message, isPending: false, isQueued: status === 'queued' };
  const shown = known
    ? {
        ...known,
        ...fresh,
        // The bubble stays the same one.
        id: known.id,
        serverId: message.id,
        timestamp: status === 'processing' ? message.timestamp : known.timestamp,
      }
    : fresh;
  // Also drops a second copy under the server's id. If bubble tmp and message m1 are both there,
  // one remains: id tmp, serverId m1.
  const isOther = (each: WindowMessage) => each !== known && each.id !== message.id;
  // A queued message follows the turn that it waited for.
  const messages =
    known && status !== 'processing'
      ? session.messages
          .filter((each) => each === known || isOther(each))
          .map((each) => (each === known ? shown : each))
      : [...session.messages.filter(isOther), shown];
  // A queued message leaves isProcessing as it was, because the running turn decides that.
  return {
    ...session,
    messages,
    lastMessageAt: Date.now(),
    ...(!message.hidden && { lastMessageRole: 'user' }),
    ...(status !== 'queued' && { isProcessing: true }),
  };
}

function findUserMessage(
  { messages }: WindowSession,
  { id, content }: WindowMessage,
  optimisticMessageId: string | undefined,
): WindowMessage | undefined {
  const own = optimisticMessageId && messages.find((message) => message.id === optimisticMessageId);
  if (own) return own;
  // An accepted bubble keeps the window's id, so a later event finds it through serverId.
  const known = messages.find((message) => message.id === id || message.serverId === id);
  // The sender's own id tells for sure whose bubble it is.
  if (known || optimisticMessageId) return known;
  // Without a sender's id the text has to do. Of two pending messages "ok" the first is taken; it
  // is then no longer pending, so the next event takes the second.
  return messages.find((message) => message.role === 'user' && message.isPending && message.content === content);
}

function updateUsage(session: WindowSession, { tokenUsage }: Event<'usage_update'>): WindowSession {
  const { tokenUsage: known } = session;
  const { inputTokens, contextWindow, contextUsage } = tokenUsage;
  // The zeros fill in only when no usage is known yet. Known output of 50 tokens stays 50, while
  // inputTokens is replaced each time.
  return {
    ...session,
    tokenUsage: {
      outputTokens: 0,
      totalTokens: 0,
      contextTokens: 0,
      costUsd: 0,
      ...known,
      inputTokens,
      contextWindow: contextWindow ?? known?.contextWindow,
      contextUsage: contextUsage ?? known?.contextUsage,
    },
  };
}
