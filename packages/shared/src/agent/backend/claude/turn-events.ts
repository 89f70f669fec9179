import { getSessionPath } from '../../../sessions/paths.ts';
import { guardLargeResult } from '../../../utils/large-response.ts';
import { keepPasswordEntryLines } from '../../browser-password-redaction.ts';
import { isCanonicalBrowserToolName } from '../../browser-tool-names.ts';
import type { SourceActivationDrainController } from '../../core/source-activation-drain.ts';
import type { AgentEvent, ToolResultEvent } from '../events.ts';
import type { ClaudeState, RunningTurn } from './agent-state.ts';
import { absorbStartError, type RunProgress, type TurnRun } from './recovery.ts';
import { forceAbort, releaseToolHandoffOn } from './stop.ts';
import { withConversionTip } from './user-message.ts';

/** Passes one event on, changed where the turn has more to say about it. True when it has ended the turn. */
export async function* processEvent(
  state: ClaudeState,
  turn: RunningTurn,
  run: TurnRun,
  progress: RunProgress,
  drain: SourceActivationDrainController,
  event: AgentEvent,
): AsyncGenerator<AgentEvent, boolean> {
  const { host } = state;
  releaseToolHandoffOn(state, turn, event);
  if (event.type === 'tool_result') state.steers.confirm(event.toolUseId);
  if (drain.observe(event, () => host.consumePendingSourceActivationRestart())) {
    yield event;
    return false;
  }
  if (event.type === 'tool_result') {
    const sourceSlug = findInactiveSource(state, event);
    const outcome = sourceSlug ? await activate(state, sourceSlug) : undefined;
    if (sourceSlug && outcome === 'active') {
      const originalMessage = host.getCurrentTurnUserMessage() ?? run.text;
      yield { type: 'source_activated', sourceSlug, originalMessage };
      forceAbort(state, 'source_activated');
      return true;
    }
    if (outcome === 'refused') {
      const result = `Source "${sourceSlug}" could not be activated. It may require authentication. Please check the source status in the sources panel.`;
      yield { ...event, isError: true, result };
      return false;
    }
    yield withConversionTip(await shortenResult(state, event));
    return false;
  }
  if (event.type === 'info' && event.message === 'Compacted Conversation') host.resetPrerequisiteState();
  if (!absorbStartError(run, progress, event)) yield event;
  return false;
}

/** The slug of a known source that is not active, when the call failed because its tools are missing. */
function findInactiveSource({ host, adapter }: ClaudeState, event: ToolResultEvent): string | undefined {
  if (!event.isError) return undefined;
  const toolName = adapter.toolIndex.get(event.toolUseId)?.name ?? '';
  return host.sourceManager.detectInactiveSourceToolError(toolName, event.result)?.sourceSlug;
}

async function activate({ host }: ClaudeState, sourceSlug: string): Promise<'active' | 'refused' | undefined> {
  const { onSourceActivationRequest, onDebug } = host.callbacks;
  if (!onSourceActivationRequest) return undefined;
  onDebug?.(`Source "${sourceSlug}" is not active, activating it for a failed tool call...`);
  try {
    return (await onSourceActivationRequest(sourceSlug)) ? 'active' : 'refused';
  } catch (error) {
    onDebug?.(`Source "${sourceSlug}" activation failed: ${error}`);
    return undefined;
  }
}

async function shortenResult({ host }: ClaudeState, event: ToolResultEvent): Promise<ToolResultEvent> {
  if (event.isError || !event.result) return event;
  const { config, sessionId, usageTracker } = host;
  const toolName = event.toolName ?? 'unknown';
  const contextWindow = usageTracker.getContextWindow();
  const replacement = await guardLargeResult(event.result, {
    sessionPath: getSessionPath(config.workspace.rootPath, sessionId),
    toolName,
    ...(event.input && { input: event.input }),
    ...(contextWindow && { contextWindow }),
  });
  if (replacement === undefined) return event;
  const isBrowser = isCanonicalBrowserToolName(toolName);
  return { ...event, result: isBrowser ? keepPasswordEntryLines(event.result, replacement) : replacement };
}
