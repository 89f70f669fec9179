/*
 * Turns prompts that an event has set off into sessions. `runReadyPrompts` takes them as a batch
 * and sends each through the loop guard, then its semantic condition, then
 * `executePromptAutomation`, and records the outcome in the history. Execution stores a trigger
 * with the chain's depth on the new session, and the guard reads it back when a later event is
 * about that session or one descended from it. `executePromptAutomation` can also be called on its
 * own, and then neither guard nor condition nor history takes part.
 */
import { resolveSessionConnection } from '@orvik/shared/agent/backend/factory';
import type { PermissionMode } from '@orvik/shared/agent/mode-types';
import { createPromptHistoryEntry } from '@orvik/shared/automations/history-entries';
import type { Workspace } from '@orvik/shared/config/stored-config';
import type { ThinkingLevel } from '@orvik/shared/config/thinking-levels';
import { ensureLabelsExist } from '@orvik/shared/labels/edit';
import type { AutomationHistoryEntry, PendingPrompt } from '@orvik/shared/ports/automations';
import type { SessionTrigger } from '@orvik/shared/sessions/types';
import { messageOf } from '@orvik/shared/utils/errors';
import { cutText } from '@orvik/shared/utils/text';
import { MAX_AUTOMATION_CHAIN_DEPTH } from './constants.ts';
import type { SessionCore } from './core.ts';
import { createSession } from './create.ts';
import { ensureMessagesLoaded } from './load.ts';
import type { ManagedSession } from './managed-session.ts';
import { findLastAnswer } from './managed-session.ts';
import { sendMessage } from './send.ts';

/**
 * A prompt of 50 characters becomes the name whole; one of 51 is cut, and the dots come on top.
 */
const NAME_LENGTH = 50;

/** A prompt that becomes the first message of a session of its own. */
export interface PromptAutomationInput {
  workspaceId: string;
  workspaceRootPath: string;
  prompt: string;
  labels?: string[] | undefined;
  /** Absent: "safe". */
  permissionMode?: PermissionMode | undefined;
  /** Slugs of sources and skills. */
  mentions?: string[] | undefined;
  llmConnection?: string | undefined;
  model?: string | undefined;
  thinkingLevel?: ThinkingLevel | undefined;
  automationName?: string | undefined;
  /** This and the next one are absent in a test run. */
  automationId?: string | undefined;
  triggerEvent?: string | undefined;
  /** How many automations in a row led here. */
  chainDepth?: number | undefined;
  telegramTopic?: string | undefined;
  /** False: settles once the session exists. */
  waitForCompletion?: boolean | undefined;
}

/**
 * The reason goes to the log and the history word for word.
 */
type Verdict = { run: true } | { run: false; reason: string };

/** Runs the prompts of automations that an event has set off. Never rejects; the history tells what became of each. */
export async function runReadyPrompts(
  core: SessionCore,
  workspaceId: string,
  workspaceRootPath: string,
  prompts: readonly PendingPrompt[],
): Promise<void> {
  // The prompts of one automation share its condition, which the model then judges once.
  const checks = new Map<string, Promise<Verdict>>();
  // Keeps the promise and not its answer: the prompts run side by side, so the second one arrives
  // while the first is still waiting for the model. The map lives for one batch, so the next event
  // is judged anew.
  const checkCondition = (prompt: PendingPrompt): Promise<Verdict> => {
    const check = checks.get(prompt.matcherId) ?? shouldRunPromptAutomation(core, prompt);
    // Prompts without an id can't be assigned to one automation, so they don't share an answer.
    // Without a condition there is nothing worth keeping.
    if (prompt.matcherId && prompt.semanticCondition) checks.set(prompt.matcherId, check);
    return check;
  };
  const run = async (prompt: PendingPrompt, index: number): Promise<void> => {
    const record = (outcome: HistoryOutcome) => recordOutcome(core, workspaceRootPath, prompt, outcome);
    const skip = (reason: string) => {
      core.log.info(`[Automations] ${prompt.automationName || 'Automation'} skipped: ${reason}`);
      record({ ok: true, skipped: reason });
    };
    // The guard comes first because it needs no model: an event that goes in circles costs no
    // question.
    const guard = automationLoopGuard(core, prompt);
    if (!guard.run) return skip(guard.reason);
    const condition = await checkCondition(prompt);
    if (!condition.run) return skip(condition.reason);
    try {
      // The spread hands over labels, model, mentions and the like; the fields after it win, and
      // `matcherId` and `event` go on under the names that the input uses. Unless told not to
      // wait, this settles after the first turn, so a rejected turn is recorded as a failure
      // although its session exists.
      const { sessionId } = await executePromptAutomation(core, {
        ...prompt,
        workspaceId,
        workspaceRootPath,
        automationId: prompt.matcherId,
        triggerEvent: prompt.event,
        chainDepth: guard.depth,
      });
      record({ ok: true, sessionId });
      core.log.info(`[Automations] Created session ${sessionId} from prompt action`);
    } catch (error) {
      // Caught for each prompt by itself, so `Promise.all` below sees no rejection from it and the
      // other prompts go on.
      record({ ok: false, error: messageOf(error) });
      core.log.error(`[Automations] Failed to execute prompt action ${index + 1}:`, error);
    }
  };
  await Promise.all(prompts.map(run));
}

/** Creates the session and sends it the prompt; settles after its first turn. */
export async function executePromptAutomation(
  core: SessionCore,
  input: PromptAutomationInput,
): Promise<{ sessionId: string }> {
  const { workspaceId, workspaceRootPath, prompt, automationName, automationId, llmConnection, labels } = input;
  if (llmConnection && !resolveSessionConnection(llmConnection)) {
    core.log.warn(`[Automations] llmConnection "${llmConnection}" not found, using default`);
  }
  // With `['report']` as a known skill this gives an empty list of sources, so the session starts
  // with none. With no known mention it is undefined, which leaves the choice of sources to
  // `createSession`.
  const mentioned = input.mentions && resolveAutomationMentions(core, workspaceRootPath, input.mentions);
  const { id: sessionId } = await createSession(core, workspaceId, {
    name:
      automationName || `Automation: ${prompt.length > NAME_LENGTH ? `${cutText(prompt, NAME_LENGTH)}...` : prompt}`,
    labels: labels?.length ? ensureLabelsExist(workspaceRootPath, labels) : labels,
    permissionMode: input.permissionMode ?? 'safe',
    enabledSourceSlugs: mentioned?.sourceSlugs,
    llmConnection,
    model: input.model,
    thinkingLevel: input.thinkingLevel,
  });
  // The trigger must go on the live session that `core` holds, since the guard looks there.
  const session = core.sessions.get(sessionId);
  if (!session) throw new Error(`Session ${sessionId} not found`);
  // Set before the prompt is sent, so that events from the first turn already find the automation
  // behind them. A missing chain depth means that this is the first in its chain.
  session.triggeredBy = {
    automationName,
    automationId,
    event: input.triggerEvent,
    depth: input.chainDepth ?? 1,
    timestamp: Date.now(),
  };
  core.persistSession(session);
  // Bound before the prompt goes out, so the chat can follow the first turn. A topic of nothing
  // but spaces is trimmed to an empty one and counts as none.
  await bindToTopic(core, session, input.telegramTopic?.trim());

  const turn = sendMessage(core, sessionId, prompt, { options: { skillSlugs: mentioned?.skillSlugs } });
  // Only an explicit `false` skips the wait; an absent value waits.
  if (input.waitForCompletion !== false) {
    await turn;
  } else {
    // Nobody awaits this promise any more, so without a handler a failed turn would be an
    // unhandled rejection.
    turn.catch((error: unknown) => {
      core.log.error(`[Automations] background sendMessage failed for test run of session ${sessionId}:`, error);
    });
  }
  return { sessionId };
}

/**
 * Counts across the events: two automations under one and one under another make 3. A workspace
 * without an automation system gives 0 and a scheduler that isn't running.
 */
export function getWorkspaceAutomationSummary(
  core: SessionCore,
  workspace: Pick<Workspace, 'rootPath'>,
): { automationCount: number; schedulerRunning: boolean } {
  const system = core.automationSystems.get(workspace.rootPath);
  return {
    automationCount: Object.values(system?.getConfig()?.automations ?? {}).flat().length,
    schedulerRunning: system ? !system.isDisposed() : false,
  };
}

/** Keeps automations from feeding on their own sessions, and chains of them short. */
function automationLoopGuard(
  core: SessionCore,
  { matcherId, automationName, eventPayload }: PendingPrompt,
): { run: true; depth: number } | { run: false; reason: string } {
  const origin = findOrigin(core, eventPayload.sessionId);
  // No automation is behind the event, so the prompt starts a chain of its own.
  if (!origin) return { run: true, depth: 1 };
  // Ids decide whenever the origin has one, so two automations of the same name are told apart.
  // Names serve only for an origin without an id, and two absent names don't count as equal.
  const isOwn = origin.automationId
    ? origin.automationId === matcherId
    : Boolean(origin.automationName) && origin.automationName === automationName;
  if (isOwn) return { run: false, reason: 'the event is about a session this automation created (loop guard)' };
  // With a limit of 3, an origin at depth 2 gives 3 and the prompt runs; an origin at depth 3
  // gives 4 and it is skipped. An origin without a depth counts as the first.
  const depth = (origin.depth ?? 1) + 1;
  if (depth <= MAX_AUTOMATION_CHAIN_DEPTH) return { run: true, depth };
  return {
    run: false,
    reason: `automation chain deeper than ${MAX_AUTOMATION_CHAIN_DEPTH} sessions (loop guard)`,
  };
}

/** The automation behind a session: its own, or that of the session that started it. */
function findOrigin(core: SessionCore, sessionId: unknown): SessionTrigger | undefined {
  const visited = new Set<ManagedSession>();
  let session = typeof sessionId === 'string' ? core.sessions.get(sessionId) : undefined;
  // Climbs until a session has a trigger. `visited` ends the climb if parents form a circle, which
  // would otherwise go on forever; the result is then undefined.
  while (session && !session.triggeredBy && !visited.has(session)) {
    visited.add(session);
    // A session without a parent, or whose parent is no longer held in `core`, ends the climb
    // without an origin.
    session = core.sessions.get(session.parentSessionId ?? '');
  }
  return session?.triggeredBy;
}

/** Asks the decision model; without an answer the automation runs. */
async function shouldRunPromptAutomation(core: SessionCore, prompt: PendingPrompt): Promise<Verdict> {
  const { semanticCondition, event, automationName, eventPayload: payload, matcherId } = prompt;
  if (!semanticCondition) return { run: true };
  try {
    const session = core.sessions.get(String(payload.sessionId));
    // The transcript may not be in memory yet, and the two last messages below are read from it.
    if (session) ensureMessagesLoaded(core, session);
    const verdict = await core.ports.decisions.checkAutomationCondition(
      semanticCondition,
      {
        event: event || 'unknown',
        automationName,
        payload,
        session: session && {
          name: session.name,
          labels: session.labels,
          status: session.sessionStatus,
          lastUserMessage: session.messages.findLast(({ role }) => role === 'user')?.content,
          lastAssistantMessage: findLastAnswer(session.messages)?.content,
        },
      },
      { sessionId: session?.id, matcherId, log: (line) => core.log.info(line) },
    );
    // Only a clear "no" holds the automation back; an absent verdict lets it run, as a failed
    // check does below.
    if (!verdict || verdict.run) return { run: true };
    return { run: false, reason: `condition not met ("yes" probability ${verdict.probability.toFixed(2)})` };
  } catch (error) {
    core.log.warn('[Automations] Semantic condition check failed, running the automation:', error);
    return { run: true };
  }
}

/** Undefined when none of them is known. */
function resolveAutomationMentions(
  core: SessionCore,
  workspaceRootPath: string,
  mentions: readonly string[],
): { sourceSlugs: string[]; skillSlugs: string[] } | undefined {
  // Saves loading sources and skills when there is nothing to look up.
  if (mentions.length === 0) return undefined;
  const sources = new Set(core.ports.sources.loadWorkspaceSources(workspaceRootPath).map(({ config }) => config.slug));
  const skills = new Set(core.ports.skills.loadAllSkills(workspaceRootPath).map(({ slug }) => slug));
  const sourceSlugs = mentions.filter((slug) => sources.has(slug));
  // A slug that names both a source and a skill counts as a source only.
  const skillSlugs = mentions.filter((slug) => !sources.has(slug) && skills.has(slug));
  for (const slug of mentions) {
    if (!sources.has(slug) && !skills.has(slug)) core.log.warn(`[Automations] Unknown mention: @${slug}`);
  }
  // `['report', 'nobody']` with a skill `report` gives no sources and one skill; `['nobody']`
  // alone gives undefined and a warning.
  return sourceSlugs.length + skillSlugs.length > 0 ? { sourceSlugs, skillSlugs } : undefined;
}

/** Lets the session be followed in a chat. */
async function bindToTopic(core: SessionCore, session: ManagedSession, topicName: string | undefined): Promise<void> {
  if (!topicName || !core.automationBinder) return;
  const { id: sessionId, workspace } = session;
  try {
    await core.automationBinder({ workspaceId: workspace.id, sessionId, topicName });
  } catch (error) {
    core.log.warn(`[Automations] automation binder threw for session ${sessionId}, topic "${topicName}":`, error);
  }
}

type HistoryOutcome = Pick<AutomationHistoryEntry, 'ok' | 'sessionId' | 'error' | 'skipped'>;

/**
 * Not awaited: a slow or failing write neither delays the prompt nor turns its success into a
 * failure, and only the entry is lost.
 */
function recordOutcome(
  core: SessionCore,
  workspaceRootPath: string,
  { matcherId, prompt }: PendingPrompt,
  outcome: HistoryOutcome,
): void {
  // Without an id the entry could not be assigned to an automation.
  if (!matcherId) return;
  const entry = createPromptHistoryEntry({ matcherId, prompt, ...outcome });
  core.ports.automations.appendAutomationHistoryEntry(workspaceRootPath, entry).catch((reason: unknown) => {
    core.log.error('[Automations] Failed to write history:', reason);
  });
}
