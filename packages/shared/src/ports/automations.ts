import type { HookCallbackMatcher, HookEvent } from '@anthropic-ai/claude-agent-sdk';
import type { PermissionMode } from '../agent/mode-types.ts';
import type { ThinkingLevel } from '../config/thinking-levels.ts';
import type { ValidationResult } from '../config/validation-types.ts';

/** Relative to the workspace. */
export const AUTOMATIONS_CONFIG_FILE = 'automations.json';

export interface AutomationsPort {
  create(options: AutomationSystemOptions): AutomationSystem;
  appendAutomationHistoryEntry(workspaceRootPath: string, entry: AutomationHistoryEntry): Promise<void>;
  /** Reads and checks the workspace's automations file. */
  validateAutomations(workspaceRootPath: string): ValidationResult;
  /** Checks a text without reading the file. */
  validateAutomationsContent(content: string, displayFile?: string): ValidationResult;
}

export interface AutomationSystemOptions {
  workspaceId: string;
  workspaceRootPath: string;
  enableScheduler?: boolean | undefined;
  /** Prompts of matched automations; not awaited. */
  onPromptsReady?: ((prompts: PendingPrompt[]) => void) | undefined;
  onError?: ((event: string, error: Error) => void) | undefined;
}

/** The automations of one workspace. */
export interface AutomationSystem {
  /** Resolves to the number of automations that match; runs none of them. */
  executeAgentEvent(event: string, input: Record<string, unknown>, signal?: AbortSignal): Promise<number>;
  buildSdkHooks(): Partial<Record<HookEvent, HookCallbackMatcher[]>>;
  /** Remembers the state without raising events. */
  setInitialSessionMetadata(sessionId: string, metadata: SessionAutomationMetadata): void;
  /** Raises an event for every difference to the remembered state; resolves to the events' names. */
  updateSessionMetadata(sessionId: string, metadata: SessionAutomationMetadata): Promise<string[]>;
  removeSessionMetadata(sessionId: string): void;
  emitLabelConfigChange(): Promise<void>;
  /** An invalid file leaves the loaded automations as they are. */
  reloadConfig(): { success: boolean; automationCount: number; errors: string[] };
  reloadPageRefreshMatchers(): void;
  getConfig(): { automations: Record<string, AutomationMatcher[]> } | null;
  isDisposed(): boolean;
  dispose(): Promise<void>;
}

export interface AutomationMatcher {
  id?: string | undefined;
  name?: string | undefined;
  enabled?: boolean | undefined;
  [field: string]: unknown;
}

export interface SessionAutomationMetadata {
  permissionMode?: string | undefined;
  labels?: string[] | undefined;
  isFlagged?: boolean | undefined;
  sessionStatus?: string | undefined;
  sessionName?: string | undefined;
}

/** One prompt that an automation wants to have sent. */
export interface PendingPrompt {
  matcherId: string;
  automationName: string;
  prompt: string;
  /** Names after "@", in lower case. */
  mentions: string[];
  labels?: string[] | undefined;
  permissionMode?: PermissionMode | undefined;
  llmConnection?: string | undefined;
  model?: string | undefined;
  thinkingLevel?: ThinkingLevel | undefined;
  telegramTopic?: string | undefined;
  semanticCondition?: SemanticCondition | undefined;
  event: string;
  eventPayload: Record<string, unknown>;
}

/** A question to the decision model on which the automation depends. */
export interface SemanticCondition {
  question: string;
  threshold?: number | undefined;
}

/** One line of a workspace's automation history. */
export interface AutomationHistoryEntry {
  /** Id of the matcher. */
  id: string;
  ts: number;
  ok: boolean;
  sessionId?: string;
  prompt?: string;
  error?: string;
  skipped?: string;
}

export const noAutomations: AutomationsPort = {
  create: () => ({
    executeAgentEvent: async () => 0,
    buildSdkHooks: () => ({}),
    setInitialSessionMetadata: () => {},
    updateSessionMetadata: async () => [],
    removeSessionMetadata: () => {},
    emitLabelConfigChange: async () => {},
    reloadConfig: () => ({ success: true, automationCount: 0, errors: [] }),
    reloadPageRefreshMatchers: () => {},
    getConfig: () => null,
    // Nothing runs, and servers say so.
    isDisposed: () => true,
    dispose: async () => {},
  }),
  appendAutomationHistoryEntry: async () => {
    throw new Error('Automations are not available.');
  },
  validateAutomations: () => unchecked(AUTOMATIONS_CONFIG_FILE),
  validateAutomationsContent: (_content, displayFile = AUTOMATIONS_CONFIG_FILE) => unchecked(displayFile),
};

function unchecked(file: string): ValidationResult {
  const warning = {
    file,
    path: '',
    message: 'Automations are not available; the file was not checked.',
    severity: 'warning' as const,
  };
  return { valid: true, errors: [], warnings: [warning] };
}
