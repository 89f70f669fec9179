/*
 * Answers the hooks that the agent's process fires for tool calls, prompts and subagents. A tool
 * call is described together with the session's current state, run through the checks, and then
 * run, rewritten, refused or put to the user. A question to the user waits in `state.permissions`
 * until `respondToPermission` or an abort settles it. A prompt that is held back goes into
 * `state.unheard`, which a later prompt takes along as context. Large MCP output is replaced after
 * the call, and hooks from the automation system are added behind these.
 */
import { stat } from 'node:fs/promises';
import { extname } from 'node:path';
import {
  HOOK_EVENTS,
  type HookCallback,
  type HookInput,
  type Options,
  type PostToolUseHookInput,
  type PreToolUseHookInput,
  type SDKUserMessage,
  type SubagentStopHookInput,
  type SyncHookJSONOutput,
} from '@anthropic-ai/claude-agent-sdk';
import { getRtkEnabled, getRtkExcludeCommands } from '../../../config/settings.ts';
import { getSessionDataPath, getSessionPath, getSessionPlansPath } from '../../../sessions/paths.ts';
import { createLogger } from '../../../utils/debug.ts';
import { hasErrorCode, messageOf } from '../../../utils/errors.ts';
import { IMAGE_LIMITS } from '../../../utils/files.ts';
import { estimateTokensDensityAware, guardLargeResult, tokenLimitFor } from '../../../utils/large-response.ts';
import { isRecord } from '../../../utils/records.ts';
import { extractWorkspaceSlug } from '../../../utils/workspace.ts';
import { applyGuardedModeCheck } from '../../core/guarded-mode.ts';
import { runPreToolUseChecks } from '../../core/pre-tool-use.ts';
import type { PreToolUseCheckResult, PreToolUseInput, ToolInput } from '../../core/pre-tool-use-types.ts';
import { getRtkPath } from '../../core/rtk-detector.ts';
import { blockWithReason, getPermissionMode, getPermissionModeDiagnostics } from '../../mode-manager.ts';
import { parseWorkflowIdFromTranscriptPath } from '../../tool-matching.ts';
import type { ClaudeState } from './agent-state.ts';

type Hooks = NonNullable<Options['hooks']>;
/**
 * Picks one variant of the check's result by its `type`, so the function that handles it can use
 * that variant's fields without testing `type` again.
 */
type PromptResult = Extract<PreToolUseCheckResult, { type: 'prompt' }>;
type ActivationResult = Extract<PreToolUseCheckResult, { type: 'source_activation_needed' }>;

/** In seconds; by default the process gives up after ten minutes, and the user may be away for longer. */
const PERMISSION_TIMEOUT_S = 24 * 60 * 60;

/**
 * Lower case and with the dot, because the lookup compares against the lowered result of
 * `extname`: `Photo.PNG` is looked up as `.png`.
 */
const IMAGE_EXTENSIONS: ReadonlySet<string> = new Set(['.png', '.jpg', '.jpeg', '.gif', '.webp', '.bmp', '.tiff']);

/**
 * Lets things go on unchanged. One object is shared by all the hooks that return it, so it must
 * not be modified.
 */
const RUN: SyncHookJSONOutput = { continue: true };

const log = createLogger('claude-agent');

/**
 * The hooks of one process. It may serve many turns, so a hook looks at the agent as it is when it fires. The process
 * checks no permission itself: the first of these hooks is the only gate.
 */
export function buildHooks(state: ClaudeState): Hooks {
  const hooks: Hooks = {
    PreToolUse: [
      {
        hooks: [state.steers.wrapHook((input, _id, { signal }) => guardToolCall(state, input, signal))],
        timeout: PERMISSION_TIMEOUT_S,
        onFailure: 'block',
      },
    ],
    // Without a matcher: a call that has such a hook is never moved to the background by a message of the user.
    PostToolUse: [{ hooks: [on('PostToolUse', (input) => guardLargeMcpToolOutput(state, input))] }],
    UserPromptSubmit: [{ hooks: [on('UserPromptSubmit', ({ prompt }) => holdOwnPrompt(state, prompt))] }],
    SubagentStart: [
      {
        hooks: [
          on('SubagentStart', ({ agent_id: id, agent_type: type }) => {
            log.debug(`[ClaudeAgent] SubagentStart: agent_id=${id}, type=${type}`);
            return RUN;
          }),
        ],
      },
    ],
    SubagentStop: [{ hooks: [on('SubagentStop', (input) => reportWorkflowAgent(state, input))] }],
  };

  // Without an automation system this is an empty object, and the loop below adds nothing.
  const userHooks = state.host.config.automationSystem?.buildSdkHooks() ?? {};
  for (const event of HOOK_EVENTS) {
    const matchers = userHooks[event];
    if (!matchers?.length) continue;
    log.debug(`User SDK hooks loaded: ${event}`);
    // Appends instead of assigning: a plain assignment would drop the hooks above, the permission
    // gate among them. An event without an entry of its own starts from an empty list.
    hooks[event] = [...(hooks[event] ?? []), ...matchers];
  }
  return hooks;
}

/**
 * Turns a handler for one event into a callback that accepts every event. The handler gets input
 * already narrowed to its event; input of another event is answered with `RUN`.
 */
function on<Name extends HookInput['hook_event_name']>(
  event: Name,
  answer: (input: Extract<HookInput, { hook_event_name: Name }>) => SyncHookJSONOutput | Promise<SyncHookJSONOutput>,
): HookCallback {
  // Written as a type predicate because the event name is generic, and a bare comparison would not
  // narrow the union for `answer`.
  const isOwn = (input: HookInput): input is Extract<HookInput, { hook_event_name: Name }> =>
    input.hook_event_name === event;
  return async (input) => (isOwn(input) ? answer(input) : RUN);
}

/** Never fails: the process lets a call run whose hook did not answer. */
async function guardToolCall(state: ClaudeState, input: HookInput, signal: AbortSignal): Promise<SyncHookJSONOutput> {
  if (input.hook_event_name !== 'PreToolUse' || !input.tool_name || !input.tool_use_id) return RUN;
  // Without a turn under way, `live.turn?.channel` below is `undefined`, not `null`, so the call
  // still goes on to the check. Only a turn whose channel is null leads to a refusal, and then
  // only for calls without an `agent_id`.
  const { live } = state;
  // The process may still be busy with a turn that the user has stopped. Its background agents go on.
  if (!live || (live.turn?.channel === null && !input.agent_id)) return refuse('The turn was stopped.');
  try {
    // The `await` keeps a rejection inside this `try`; a bare `return` would carry it past the
    // `catch`. The combined signal aborts with either the hook's own signal or the process's
    // controller, so ending the process also releases a question that is still open in `askUser`.
    return await judgeToolCall(state, input, AbortSignal.any([signal, live.controller.signal]));
  } catch (error) {
    log.error(`Permission check of ${input.tool_name} failed:`, error);
    return blockWithReason(`The permission check failed, so the call did not run: ${messageOf(error)}`);
  }
}

async function judgeToolCall(
  state: ClaudeState,
  hookInput: PreToolUseHookInput,
  signal: AbortSignal,
): Promise<SyncHookJSONOutput> {
  const { host } = state;
  const { tool_name: toolName } = hookInput;
  const input = toToolInput(hookInput.tool_input);
  if (toolName === 'Read') {
    host.prerequisiteManager.trackReadTool(input);
    const answer = await guardImageSize(state, input);
    if (answer) return answer;
  }

  // `currentDirectory` comes from this very call, while `workingDirectory` in the description
  // comes from the session's config. The two can differ, so both are passed.
  const call = { ...describeCall(state, toolName, input), currentDirectory: hookInput.cwd };
  // The guarded mode check receives the outcome of the ordinary checks, and what it returns is
  // what the switch below acts on.
  const result = await applyGuardedModeCheck(runPreToolUseChecks(call), call, host.callbacks.guardedModeCheck, {
    signal,
  });

  // There is no default case: under strict null checks, a new result type fails to compile here
  // until it is handled.
  switch (result.type) {
    case 'allow':
    case 'call_llm_intercept':
    case 'spawn_session_intercept':
      return RUN;
    case 'modify':
      return runWith(result.input);
    // The only outcome that `reportBlock` records. A denial by the user, a stopped turn or an
    // inactive source leaves no such record.
    case 'block':
      reportBlock(state, toolName, result.reason);
      return blockWithReason(result.reason);
    case 'source_activation_needed':
      // Refused even when the activation succeeds, since the tools are not there yet in this turn.
      // The returned text tells the model what to say.
      return refuse(await activateSource(state, result));
    case 'prompt':
      return askUser(state, hookInput, result, signal);
  }
}

/**
 * Collected anew for each call: the permission mode, the active sources and the settings may
 * change while the same process keeps running.
 */
function describeCall({ host }: ClaudeState, toolName: string, input: ToolInput): PreToolUseInput {
  const { config, sessionId, callbacks, sourceManager } = host;
  const { rootPath, id } = config.workspace;
  const permissionMode = getPermissionMode(sessionId);
  callbacks.onDebug?.(`PreToolUse hook: ${toolName} (sessionId=${sessionId}, permissionMode=${permissionMode})`);
  // `hasSourceActivation` says only that a handler exists, not that activating would succeed.
  // `rtkContext` is undefined while the setting is off.
  return {
    toolName,
    input,
    sessionId,
    permissionMode,
    workspaceRootPath: rootPath,
    workspaceId: extractWorkspaceSlug(rootPath, id),
    plansFolderPath: getSessionPlansPath(rootPath, sessionId),
    dataFolderPath: getSessionDataPath(rootPath, sessionId),
    workingDirectory: config.session?.workingDirectory,
    activeSourceSlugs: [...sourceManager.getActiveSlugs()],
    allSourceSlugs: sourceManager.getAllSources().map((source) => source.config.slug),
    hasSourceActivation: callbacks.onSourceActivationRequest !== undefined,
    permissionManager: host.permissionManager,
    prerequisiteManager: host.prerequisiteManager,
    keepSourceToolIntent: true,
    rtkContext: getRtkEnabled() ? { enabled: true, path: getRtkPath(), exclude: getRtkExcludeCommands() } : undefined,
    ports: config.ports,
    onDebug: callbacks.onDebug,
  };
}

/** An image above the provider's limit would make every later request of the conversation fail. */
async function guardImageSize(state: ClaudeState, input: ToolInput): Promise<SyncHookJSONOutput | undefined> {
  const path = input.file_path;
  // `undefined` means that this guard has no answer, and `judgeToolCall` goes on to the usual
  // checks.
  if (typeof path !== 'string' || !IMAGE_EXTENSIONS.has(extname(path).toLowerCase())) return undefined;
  const { config, callbacks } = state.host;
  try {
    const { size } = await stat(path);
    // The limit is inclusive: a file of exactly `MAX_RAW_SIZE` bytes is read as it is.
    if (size <= IMAGE_LIMITS.MAX_RAW_SIZE) return undefined;
    // Counts 1024 * 1024 bytes as a megabyte: 6,500,000 bytes are shown as 6.2.
    const megabytes = (size / 1024 / 1024).toFixed(1);
    callbacks.onDebug?.(`Image ${path} is ${megabytes}MB, attempting resize...`);
    const resized = await config.onImageResize?.(path, IMAGE_LIMITS.MAX_RAW_SIZE);
    // A missing resize handler and a resize without a result end alike: the read is blocked.
    if (!resized) {
      return blockWithReason(
        `Image too large (${megabytes}MB). The API limit is 5MB base64 (~3.5MB raw). Use a smaller or compressed version.`,
      );
    }
    callbacks.onDebug?.(`Image resized, redirecting Read to: ${resized}`);
    // Only the path changes; the other fields of the read are carried over.
    return runWith({ ...input, file_path: resized });
  } catch (error) {
    // A missing file is not worth a debug line. Other errors are noted, and in both cases the
    // guard gives no answer.
    if (!hasErrorCode(error, 'ENOENT')) callbacks.onDebug?.(`Image size check failed for ${path}: ${error}`);
    return undefined;
  }
}

/** The session manager keeps a record of what a mode refused. */
function reportBlock({ host }: ClaudeState, toolName: string, reason: string): void {
  const { permissionMode, modeVersion, lastChangedBy, lastChangedAt } = getPermissionModeDiagnostics(host.sessionId);
  const record = {
    sessionId: host.sessionId,
    toolName,
    effectiveMode: permissionMode,
    modeVersion,
    changedBy: lastChangedBy,
    changedAt: lastChangedAt,
    reason,
  };
  // The record travels through the debug callback as the marker directly followed by JSON, so the
  // marker and the keys form a format that a reader of these lines depends on. Without a debug
  // callback nothing is recorded.
  host.callbacks.onDebug?.(`__PERMISSION_BLOCK__${JSON.stringify(record)}`);
}

/** Gives what the model is told: the tools are there in the next turn at the earliest. */
async function activateSource({ host }: ClaudeState, { sourceSlug, sourceExists }: ActivationResult): Promise<string> {
  const source = `"${sourceSlug}"`;
  const { onSourceActivationRequest: activate, onDebug } = host.callbacks;
  if (!sourceExists) {
    return `Source ${source} could not be connected. It may need re-authentication, or the server may be unreachable. Check the source in the sidebar for details.`;
  }
  if (!activate) {
    return `Source ${source} is available but not enabled for this session. Please enable it in the sources panel.`;
  }
  onDebug?.(`Source ${source} not active, attempting auto-enable...`);
  // A throw is turned into text here, so the model learns which source failed instead of getting
  // the general message of `guardToolCall`.
  try {
    if (!(await activate(sourceSlug))) {
      return `Source ${source} could not be activated. It may require authentication. Please check the source status and authenticate if needed.`;
    }
  } catch (error) {
    return `Failed to activate source ${source}: ${error instanceof Error ? error.message : 'Unknown error'}`;
  }
  onDebug?.(`Source ${source} auto-enabled successfully, tools available next turn`);
  return `STOP. Source ${source} has been activated successfully. The tools will be available on the next turn. Do NOT try other tool names or approaches. Respond to the user now: tell them the source is now active and ask them to send their request again.`;
}

async function askUser(
  state: ClaudeState,
  { tool_name: toolName, tool_use_id: toolUseId, agent_id }: PreToolUseHookInput,
  result: PromptResult,
  signal: AbortSignal,
): Promise<SyncHookJSONOutput> {
  const { onPermissionRequest } = state.host.callbacks;
  if (!onPermissionRequest) return refuse('No permission handler available');

  // `type` is taken out because the request carries `promptType` under that name. `modifiedInput`
  // and `remember` stay on this side; the rest is passed on to whoever asks the user.
  const { type: _type, modifiedInput, promptType, remember, ...prompt } = result;
  const requestId = `perm-${toolUseId}`;
  log.debug(`[PreToolUse] Requesting permission for ${toolName}`);
  // Three outcomes: true for allowed, false for denied, undefined when the question was withdrawn.
  // A promise settles once, so an abort after an answer changes nothing.
  const { promise: decision, resolve: answer } = Promise.withResolvers<boolean | undefined>();
  const withdraw = () => answer(undefined);
  // Before the user is asked: an unattended session is denied within the call.
  const pending = { answer, remember, isSubagent: agent_id !== undefined };
  state.permissions.set(requestId, pending);
  signal.addEventListener('abort', withdraw);
  try {
    // A signal that has already aborted no longer fires its event, so the listener alone would
    // leave the call waiting. The user is not asked in that case.
    if (signal.aborted) withdraw();
    else {
      // The explicit fields follow the spread and therefore win over fields of the same name.
      // `canRemember` is left out for an admin approval; otherwise it tells whether there is
      // anything to remember.
      onPermissionRequest({
        ...prompt,
        requestId,
        toolName,
        type: promptType,
        ...(promptType !== 'admin_approval' && { canRemember: remember !== undefined }),
      });
    }
    const allowed = await decision;
    if (allowed === undefined) return refuse('The turn was stopped.');
    if (!allowed) return refuse('User denied permission');
    return modifiedInput ? runWith(modifiedInput) : RUN;
  } finally {
    // After a normal answer `respondToPermission` has already removed the entry. The comparison
    // with `pending` spares a newer question stored under the same id.
    signal.removeEventListener('abort', withdraw);
    // An answer that comes now must not be remembered for a call that is gone.
    if (state.permissions.get(requestId) === pending) state.permissions.delete(requestId);
  }
}

/** Takes the user's answer to a question of `askUser`. */
export function respondToPermission(state: ClaudeState, requestId: string, allowed: boolean, always: boolean): void {
  const { host, permissions } = state;
  const pending = permissions.get(requestId);
  host.debug(
    `respondToPermission: ${requestId}, allowed=${allowed}, alwaysAllow=${always}, pending=${pending !== undefined}`,
  );
  if (!pending) {
    host.debug(`No pending permission found for ${requestId}`);
    return;
  }
  // Removed before the answer is passed on, so a second answer to the same question finds nothing
  // and is ignored.
  permissions.delete(requestId);
  // Needs all three: a denial is never remembered, even with `always`, and some prompts offer
  // nothing to remember.
  if (allowed && always && pending.remember) {
    host.permissionManager.remember(pending.remember);
    host.debug(`Remembered ${JSON.stringify(pending.remember)} for this session`);
  }
  pending.answer(allowed);
}

/**
 * When background work ends, the process would start a turn of its own, unseen by the user. Whether the session goes on
 * is the session manager's decision; the notice waits for the next message. It joins one that is just behind it.
 */
function holdOwnPrompt({ live, unheard, adapter, backgroundSink }: ClaudeState, prompt: string): SyncHookJSONOutput {
  if (!live) return RUN;
  if (!live.turn || isNoticeBefore(live.turn.message, prompt)) {
    unheard.push({ type: 'text', text: prompt });
    // Asked only when no turn is under way. If the prompt matches a task that the adapter still
    // holds, its end is sent to the background sink without a turn id and marked as untold.
    const ended = live.turn ? undefined : adapter.tasks.takeEndedInTurn(prompt);
    if (ended) backgroundSink?.({ ...ended, turnId: undefined, isUntold: true });
    return { decision: 'block', reason: 'Held for the next turn.' };
  }
  // Emptying the list hands each held notice over once. `withUnheard` drains the same list when a
  // turn begins with a list of content blocks, so this picks up what was held after that.
  const additionalContext = textOf(unheard.splice(0));
  if (!additionalContext) return RUN;
  return { continue: true, hookSpecificOutput: { hookEventName: 'UserPromptSubmit', additionalContext } };
}

/** A message may itself begin with notices that it has taken along. */
function isNoticeBefore({ message: { content } }: SDKUserMessage, prompt: string): boolean {
  // With a list of blocks only the last one counts, since notices taken along are placed before
  // the message's own content.
  const text = textOf(typeof content === 'string' ? content : content.slice(-1)).trim();
  // With the message "go on", a notification that does not contain "go on" came ahead of it and is
  // held. One that ends in "go on" is the message itself with its notices, and it passes.
  return prompt.startsWith('<task-notification>') && !prompt.includes(text);
}

async function guardLargeMcpToolOutput(
  { host }: ClaudeState,
  { tool_name: toolName, tool_input, tool_response: response }: PostToolUseHookInput,
): Promise<SyncHookJSONOutput> {
  const { config, sessionId, usageTracker } = host;
  const contextWindow = usageTracker.getContextWindow();
  const text = textOf(response);
  const isLarge = estimateTokensDensityAware(text) > tokenLimitFor(contextWindow);
  // Only MCP tools are handled, and only with a session id in the config, as the replacement is
  // made with the session's folder.
  if (!toolName.startsWith('mcp__') || !config.session?.id || !isLarge) return RUN;

  const input = toToolInput(tool_input);
  // `intent` is passed only if the model gave one as a string, and `contextWindow` only if it is
  // known and not zero.
  const replacement = await guardLargeResult(text, {
    sessionPath: getSessionPath(config.workspace.rootPath, sessionId),
    toolName,
    input,
    ...(typeof input._intent === 'string' && { intent: input._intent }),
    summarize: host.runMiniCompletion,
    ...(contextWindow && { contextWindow }),
  });
  if (replacement === undefined) return RUN;
  // The call fails when its output changes shape.
  const updatedToolOutput = Array.isArray(response)
    ? [{ type: 'text', text: replacement }, ...response.filter((block) => !isTextBlock(block))]
    : replacement;
  // A string is answered with a string, a list with a list. Two text blocks and an image become
  // one text block followed by that image.
  return { continue: true, hookSpecificOutput: { hookEventName: 'PostToolUse', updatedToolOutput } };
}

/**
 * Every subagent's end is logged, but an event goes out only when the transcript path yields a
 * workflow id.
 */
function reportWorkflowAgent(state: ClaudeState, input: SubagentStopHookInput): SyncHookJSONOutput {
  const { agent_id: agentId, agent_transcript_path: transcript } = input;
  log.debug(`[ClaudeAgent] SubagentStop: agent_id=${agentId}, transcript=${transcript ?? 'none'}`);
  const workflowId = parseWorkflowIdFromTranscriptPath(transcript);
  if (workflowId) state.backgroundSink?.({ type: 'workflow_agent_completed', workflowId, agentId: agentId ?? '' });
  return RUN;
}

/** The call does not run, and the agent stops. */
function refuse(reason: string): SyncHookJSONOutput {
  return { continue: false, decision: 'block', reason };
}

/**
 * The updated input takes the place of the whole input, so callers must pass all fields, not just
 * the changed ones.
 */
function runWith(updatedInput: ToolInput): SyncHookJSONOutput {
  return { continue: true, hookSpecificOutput: { hookEventName: 'PreToolUse', updatedInput } };
}

/**
 * Anything that is not a record becomes an empty input. The copy is shallow: top-level fields can
 * be set freely, but nested objects are still shared with the hook's input.
 */
function toToolInput(value: unknown): ToolInput {
  return isRecord(value) ? { ...value } : {};
}

/**
 * Joins the text blocks with line breaks and skips the others: text "a", an image and text "b"
 * give "a" and "b" on two lines.
 */
function textOf(response: unknown): string {
  if (typeof response === 'string') return response;
  if (!Array.isArray(response)) return '';
  return response.flatMap((block) => (isTextBlock(block) ? block.text : [])).join('\n');
}

/**
 * Tests every field it promises, because tool responses arrive as `unknown`; a block whose `text`
 * is not a string does not count.
 */
function isTextBlock(block: unknown): block is { type: 'text'; text: string } {
  return (
    typeof block === 'object' &&
    block !== null &&
    'type' in block &&
    block.type === 'text' &&
    'text' in block &&
    typeof block.text === 'string'
  );
}
