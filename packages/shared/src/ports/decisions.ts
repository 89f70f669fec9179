import type { GuardedModeCheck } from '../agent/core/pre-tool-use-types.ts';
import type { ThinkingLevel } from '../config/thinking-levels.ts';
import type { DecisionLayerFeature } from '../decisions/settings.ts';
import type { LargeResultFilter } from '../utils/large-response-types.ts';
import type { SemanticCondition } from './automations.ts';
import type { LoadedSkill } from './skills.ts';
import type { LoadedSource } from './sources.ts';

/**
 * Small questions to a fast model around a session's work. Nothing here rejects; undefined means that there is no
 * answer, and the caller then does what it does without a decision model.
 */
export interface DecisionsPort {
  isDecisionFeatureActive(feature: DecisionLayerFeature): boolean;

  buildGuardedModeCheck(options: DecisionOptions & { isInteractive: () => boolean }): GuardedModeCheck;
  /** Tags of what the call may do: "deletes", "sends", "publishes", "credentials", "system", "spends". */
  assessPermissionRisks(
    request: { toolName: string; description?: string | undefined; command?: string | undefined },
    options: DecisionOptions,
  ): Promise<string[] | undefined>;

  buildLargeResultFilter(options: { log?: (line: string) => void }): LargeResultFilter;
  /** The agent may be reading the saved file of a filtered result. */
  noteLargeResultFileUse(sessionId: string, toolInput: Record<string, unknown> | undefined): void;
  finishLargeResultExcerpts(sessionId: string): void;

  decideMidTurnDelivery(
    input: {
      runningRequest?: string | undefined;
      newMessage: string;
      configured?: 'steer' | 'queue' | undefined;
    },
    options: DecisionOptions,
  ): Promise<'steer' | 'queue' | undefined>;
  isContinuation(first: string, second: string, options: DecisionOptions): Promise<boolean | undefined>;
  /** A level is always lower than the session's. */
  pickTurnThinkingLevel(
    turn: { message: string; previousReply?: string | undefined; attachments?: string[] | undefined },
    sessionLevel: ThinkingLevel,
    options: DecisionOptions,
  ): Promise<{ level?: ThinkingLevel | undefined; result?: DecisionResponse | undefined }>;
  recordThinkingFollowUp(previous: DecisionResponse, current: DecisionResponse): void;

  collectSuggestionCandidates(input: {
    skills: readonly LoadedSkill[];
    sources: readonly LoadedSource[];
    activeSourceSlugs: readonly string[];
  }): SuggestionCandidate[];
  pickSuggestion(
    message: string,
    candidates: readonly SuggestionCandidate[],
    options: DecisionOptions,
  ): Promise<{ hint?: SuggestionCandidate | undefined; trace?: SuggestionTrace | undefined }>;
  /** Keys of the candidates that a tool call or a source activation used. */
  candidatesUsedBy(
    candidates: readonly SuggestionCandidate[],
    call: {
      toolName?: string | undefined;
      input?: Record<string, unknown> | undefined;
      activatedSource?: string | undefined;
    },
  ): string[];
  suggestionFollowUp(trace: SuggestionTrace, usedKeys: ReadonlySet<string>): void;

  /** `labels` is the workspace's label tree. */
  evaluateSemanticLabelsForMessage(
    message: string,
    labels: readonly object[],
    options: DecisionOptions & { existingEntries: readonly string[] },
  ): Promise<SemanticLabelMatch[]>;
  classifyTurnOutcome(
    turn: { request?: string | undefined; reply: string },
    options: DecisionOptions,
  ): Promise<{ outcome: 'finished' | 'needs_input' | 'blocked'; confidence: number } | undefined>;
  isSmallTalk(message: string, options: DecisionOptions): Promise<boolean | undefined>;
  titleNoLongerFits(
    title: string,
    userMessages: readonly string[],
    options: DecisionOptions,
  ): Promise<boolean | undefined>;
  checkAutomationCondition(
    condition: SemanticCondition,
    context: {
      event: string;
      automationName: string;
      payload: Record<string, unknown>;
      session?:
        | {
            name?: string | undefined;
            labels?: string[] | undefined;
            status?: string | undefined;
            lastUserMessage?: string | undefined;
            lastAssistantMessage?: string | undefined;
          }
        | undefined;
    },
    options: Omit<DecisionOptions, 'sessionId'> & { sessionId?: string | undefined; matcherId: string },
  ): Promise<{ run: boolean; probability: number } | undefined>;
  /** Undefined when agents have no such tool. */
  buildDecisionToolCallbacks(options: DecisionOptions): DecideCallbacks | undefined;
}

export interface DecisionOptions {
  sessionId: string;
  log?: ((line: string) => void) | undefined;
}

/** An answer of the decision model; callers only hand it back. */
export type DecisionResponse = Readonly<Record<string, unknown>>;

/** A skill or an inactive source that a request may need. */
export interface SuggestionCandidate {
  kind: 'source' | 'skill';
  slug: string;
  name: string;
  description: string;
  /** A source's folder; a skill's `SKILL.md`. */
  path: string;
}

export interface SuggestionTrace {
  result: DecisionResponse;
  choice?: SuggestionCandidate | undefined;
  hinted: boolean;
  candidates: readonly SuggestionCandidate[];
}

export interface SemanticLabelMatch {
  labelId: string;
  value?: string | undefined;
  /** The rule's question. */
  matchedText: string;
  via: 'semantic';
  probability: number;
}

export interface DecideCallbacks {
  decide(request: Record<string, unknown>): Promise<unknown>;
}

/** The decision model is switched off. */
export const noDecisions: DecisionsPort = {
  isDecisionFeatureActive: () => false,
  buildGuardedModeCheck: () => ({ isActive: () => false, check: async () => undefined }),
  assessPermissionRisks: async () => undefined,
  buildLargeResultFilter: () => async () => undefined,
  noteLargeResultFileUse: () => {},
  finishLargeResultExcerpts: () => {},
  decideMidTurnDelivery: async () => undefined,
  isContinuation: async () => undefined,
  pickTurnThinkingLevel: async () => ({}),
  recordThinkingFollowUp: () => {},
  collectSuggestionCandidates: () => [],
  pickSuggestion: async () => ({}),
  candidatesUsedBy: () => [],
  suggestionFollowUp: () => {},
  evaluateSemanticLabelsForMessage: async () => [],
  classifyTurnOutcome: async () => undefined,
  isSmallTalk: async () => undefined,
  titleNoLongerFits: async () => undefined,
  checkAutomationCondition: async () => undefined,
  buildDecisionToolCallbacks: () => undefined,
};
