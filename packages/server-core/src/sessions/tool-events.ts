/*
 * Carries tool calls from a backend's events into the session's transcript and on to the windows.
 * A start finds or adds the message with the call's toolUseId and fills what it lacks; the result
 * then completes the same message, or adds one if no start came. An event goes out only when there
 * is something new. When a parent task is over, its calls that are still open are closed with it.
 * The session's messages are the shared state: they are changed in place, and saved after each
 * result.
 */
import type { ToolResultEvent, ToolStartEvent } from '@orvik/shared/agent/backend/events';
import { redactBrowserPasswordFills } from '@orvik/shared/agent/browser-password-redaction';
import { MODEL_REGISTRY } from '@orvik/shared/config/models';
import type { ToolDisplayMeta } from '@orvik/shared/protocol/messages';
import { tellsOfBackgroundAgent, tellsOfFailure } from '@orvik/shared/protocol/outcomes';
import { formatPathsToRelative, formatToolInputPaths } from '@orvik/shared/utils/files';
import { cutText } from '@orvik/shared/utils/text';
import { isParentTaskTool } from '@orvik/shared/utils/toolNames';
import { shouldActivateBrowserOverlay } from '../domain/browser-overlay.ts';
import { appendMessage } from './append-message.ts';
import { getBrowserPaneManagerForSession } from './browser-control.ts';
import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';
import { announceClosedCall } from './open-work.ts';
import { resolveToolDisplayMeta } from './tool-display.ts';
import { noteSuggestionUse } from './turn-decisions.ts';

type ToolInput = Record<string, unknown>;

/** Characters of a tool result that a transcript keeps. */
const MAX_RESULT_CHARS = 200_000;

/**
 * A backend may announce a call several times, first without its input: all announcements become one message, and
 * windows hear only of those that bring the input.
 */
export async function processToolStart(
  core: SessionCore,
  session: ManagedSession,
  event: ToolStartEvent,
): Promise<void> {
  const { toolName, toolUseId, intent, displayName, turnId, parentToolUseId } = event;
  noteSuggestionUse(core, session, { toolName, input: event.input });
  core.ports.decisions.noteLargeResultFileUse(session.id, event.input);

  const toolInput = toDisplayInput(session, event);
  const hasInput = !isEmpty(toolInput);
  // Without its input a shell command would be named Terminal, and the ??= below would keep that
  // name when the command arrives.
  const toolDisplayMeta = hasInput ? await describeTool(core, session, toolName, toolInput) : undefined;

  // Sought only after the wait above, as another event may have added the message in the meantime.
  const known = session.messages.find((message) => message.toolUseId === toolUseId);
  // Must be worked out before the input is stored below. A first announcement with {} is news
  // because the call is unknown, a second with a command because it fills an empty input, and a
  // third is not.
  const isNews = !known || (hasInput && isEmpty(known.toolInput));
  const message =
    known ??
    appendMessage(core, session, {
      role: 'tool',
      content: `Running ${toolName}...`,
      toolName,
      toolUseId,
      toolInput,
      toolStatus: 'executing',
      turnId,
    });
  if (hasInput) message.toolInput = toolInput;
  // From here on the first value stays, and later announcements only fill gaps.
  message.parentToolUseId ??= parentToolUseId;
  message.toolDisplayMeta ??= toolDisplayMeta;
  message.toolIntent ??= intent;
  message.toolDisplayName ??= displayName;

  // Comes before the return for old news, so a repeated announcement can mark the browser again.
  if (shouldActivateBrowserOverlay(toolName, toolInput)) {
    const shownName = toolDisplayMeta?.displayName ?? displayName ?? toolName;
    void showAgentControl(core, session, { displayName: shownName, intent });
  }
  if (!isNews) return;
  core.sendEvent(
    {
      type: 'tool_start',
      sessionId: session.id,
      toolName,
      toolUseId,
      toolInput,
      toolIntent: intent,
      toolDisplayName: displayName,
      toolDisplayMeta,
      turnId,
      parentToolUseId,
      timestamp: message.timestamp,
    },
    session.workspace.id,
  );
}

export async function processToolResult(
  core: SessionCore,
  session: ManagedSession,
  event: ToolResultEvent,
): Promise<void> {
  const { toolUseId, toolName = 'unknown' } = event;
  const toolResult = toStoredResult(event.result, session.workingDirectory);
  // The event's own flag or the text of the result is enough by itself to make the call an error.
  const isError = event.isError || tellsOfFailure(toolResult);
  const outcome = { toolResult, toolStatus: isError ? 'error' : 'completed', isError } as const;

  let message = session.messages.find((candidate) => candidate.toolUseId === toolUseId);
  core.log.info(
    `Tool result ${toolUseId}: ${message ? `of ${message.toolName}, was ${message.toolStatus}` : 'without a start'}`,
  );
  // Takes the result as the backend gave it, before its paths are shortened and its text is cut.
  const redactedInput =
    message && redactBrowserPasswordFills(message.toolName ?? toolName, message.toolInput, event.result);
  // A repeat without news must not wipe out the result that is there.
  const isRepeat =
    message?.toolStatus === 'completed' && !redactedInput && (!toolResult || toolResult === message.toolResult);

  if (!message) {
    // No input is known here, so a skill or a shell program cannot be recognised; Bash is shown as
    // Terminal.
    const toolDisplayMeta = await describeTool(core, session, toolName, undefined);
    const { parentToolUseId } = event;
    const fields = { toolName, toolUseId, toolDisplayMeta, parentToolUseId, ...outcome };
    message = appendMessage(core, session, { role: 'tool', content: '', ...fields });
  } else if (!isRepeat) {
    // A call that was closed with its parent is completed and may have an empty result. A real
    // result that comes later differs from that, so it is no repeat and is stored here.
    Object.assign(message, outcome);
    if (redactedInput) message.toolInput = redactedInput;
    message.parentToolUseId ??= event.parentToolUseId;
  }

  if (!isRepeat) {
    core.sendEvent(
      {
        type: 'tool_result',
        sessionId: session.id,
        toolUseId,
        toolName,
        result: toolResult,
        turnId: event.turnId,
        parentToolUseId: message.parentToolUseId,
        isError,
        timestamp: message.timestamp,
        toolInput: redactedInput,
      },
      session.workspace.id,
    );
  }
  // A result that tells of a background agent means that the agent's calls may still get results,
  // so they stay open.
  const isOver = isParentTaskTool(toolName) ? !tellsOfBackgroundAgent(toolResult) : toolName === 'TaskOutput';
  if (isOver) closeChildren(core, session, toolUseId);
  core.persistSession(session);
}

function toDisplayInput(session: ManagedSession, { toolName, input }: ToolStartEvent): ToolInput {
  const shown = formatToolInputPaths(input, session.workingDirectory) ?? {};
  if (toolName !== 'mcp__session__call_llm' || !shown.model) return shown;
  const name = String(shown.model);
  const isSame = (other: string) => other.toLowerCase() === name.toLowerCase();
  // An exact id wins over a short name, and that over a full name, the last two in any letter
  // case. A model that matches none is shown as it was given.
  const model =
    MODEL_REGISTRY.find(({ id }) => id === name) ??
    MODEL_REGISTRY.find(({ shortName }) => isSame(shortName)) ??
    MODEL_REGISTRY.find((candidate) => isSame(candidate.name));
  return model ? { ...shown, model: model.id } : shown;
}

function toStoredResult(result: string, workingDirectory: string | undefined): string {
  const text = formatPathsToRelative(result, workingDirectory);
  if (text.length <= MAX_RESULT_CHARS) return text;
  // Counts the text after its paths were shortened. A text of 250,000 characters is cut at the
  // limit of 200,000, and the note, which names the 250,000, comes on top of the limit.
  const length = new Intl.NumberFormat().format(text.length);
  return `${cutText(text, MAX_RESULT_CHARS)}\n\n[Truncated for storage: ${length} chars total]`;
}

function describeTool(
  core: SessionCore,
  session: ManagedSession,
  toolName: string,
  toolInput: ToolInput | undefined,
): Promise<ToolDisplayMeta | undefined> {
  const { rootPath } = session.workspace;
  // Most calls are of no source's tools, and all sources are read from their files.
  const sources = toolName.startsWith('mcp__') ? core.ports.sources.loadAllSources(rootPath) : [];
  return resolveToolDisplayMeta(core, toolName, toolInput, rootPath, sources);
}

/** Tool calls of a sub-agent that has ended can get no result any more. */
function closeChildren(core: SessionCore, session: ManagedSession, parentToolUseId: string): void {
  for (const child of session.messages) {
    // Looks at direct children only: calls below a nested task carry that task's id and are left
    // alone.
    if (child.role !== 'tool' || child.parentToolUseId !== parentToolUseId || !child.toolUseId) continue;
    if (child.toolStatus === 'completed' || child.toolStatus === 'error') continue;
    child.toolStatus = 'completed';
    child.toolResult ??= '';
    core.log.info(`Tool call ${child.toolUseId} closed with its parent ${parentToolUseId}`);
    announceClosedCall(core, session, child);
  }
}

/** Not waited for: the answer goes on while a window opens, perhaps on another machine. */
async function showAgentControl(
  core: SessionCore,
  session: ManagedSession,
  control: { displayName: string; intent: string | undefined },
): Promise<void> {
  const panes = getBrowserPaneManagerForSession(core, session.id);
  const options = { workspaceId: session.workspace.id };
  // Read before the wait, to tell afterwards whether the turn that asked for the mark is still the
  // one at work.
  const generation = session.processingGeneration;
  try {
    await panes?.getOrCreateForSession(session.id, options);
    // The turn's end takes the mark away; one that is set later would stay.
    if (session.isProcessing && core.isCurrent(session, generation)) {
      panes?.setAgentControl(session.id, control, options);
    }
  } catch (error) {
    core.log.warn(`Could not show the agent's control of the browser in ${session.id}:`, error);
  }
}

function isEmpty(input: ToolInput | undefined): boolean {
  return !input || Object.keys(input).length === 0;
}
