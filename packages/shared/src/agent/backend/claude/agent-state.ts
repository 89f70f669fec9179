import type { Query, SDKMessage, SDKUserMessage } from '@anthropic-ai/claude-agent-sdk';
import type { ProjectPromptContext } from '../../../prompts/project-context.ts';
import type { SummarizeCallback } from '../../../utils/large-response-types.ts';
import type { PermissionManager } from '../../core/permission-manager.ts';
import type { RememberEntry } from '../../core/pre-tool-use-types.ts';
import type { PrerequisiteManager } from '../../core/prerequisite-manager.ts';
import type { PromptBuilder } from '../../core/prompt-builder.ts';
import type { SourceManager } from '../../core/source-manager.ts';
import type { UsageTracker } from '../../usage.ts';
import type { AgentEvent } from '../events.ts';
import type { AbortReason, AgentCallbacks, BackendConfig, PendingSourceActivationRestart } from '../types.ts';
import type { ClaudeEventAdapter } from './event-adapter.ts';
import type { PushableStream } from './pushable-stream.ts';
import type { PendingSteers } from './steering.ts';
import type { ContentBlock } from './user-message.ts';

/** What the modules of this folder use of the agent whose state they keep. */
export interface ClaudeHost {
  readonly config: BackendConfig;
  /** Of the session; the agent's own conversation has an id of its own. */
  readonly sessionId: string;
  /** Set by the session manager at any time, so each is looked up when it is called. */
  readonly callbacks: AgentCallbacks;
  readonly permissionManager: PermissionManager;
  readonly prerequisiteManager: PrerequisiteManager;
  readonly sourceManager: SourceManager;
  readonly promptBuilder: PromptBuilder;
  readonly usageTracker: UsageTracker;
  getModel(): string;
  debug(line: string): void;
  /** The user's own text of the running turn. */
  getCurrentTurnUserMessage(): string | undefined;
  consumePendingSourceActivationRestart(): PendingSourceActivationRestart | undefined;
  /** The model has forgotten which guides it read and which sources it met. */
  resetPrerequisiteState(): void;
  /** The same for a conversation that starts again, which the session must forget too. */
  clearSessionForRecovery(): void;
  buildRecoveryContext(): string | undefined;
  runMiniCompletion: SummarizeCallback;
}

/** Everything that a Claude agent remembers between the calls of its methods. */
export interface ClaudeState {
  readonly host: ClaudeHost;
  readonly adapter: ClaudeEventAdapter;
  readonly steers: PendingSteers;
  /** One process serves all turns, so that background work outlives the turn that started it. Else it ends with its turn. */
  readonly keepsProcess: boolean;
  readonly permissions: Map<string, PendingPermission>;
  /** Last lines that the agent's process wrote to its standard error. */
  readonly stderr: string[];

  /** The agent's conversation on disk, to be resumed; null before there is one. */
  conversationId: string | null;
  /** Where a branched session splits off, until its own conversation exists. */
  fork: ConversationFork | null;
  /** What the system prompt is made of, as it was when the conversation began. */
  pinned: PinnedPromptInputs | null;
  /** The user was told that changed preferences wait for a new session. */
  toldPreferencesChanged: boolean;

  turn: RunningTurn | null;
  live: LiveQuery | null;
  /** Settles when the latest process has ended: until then it may write to the conversation. */
  processEnded: Promise<void>;
  /**
   * What the next message takes along: prompts that the process gave itself between turns, and messages whose turn was
   * stopped before the process had them.
   */
  unheard: ContentBlock[];
  /** Takes what happens between turns. */
  backgroundSink: ((event: AgentEvent) => void) | undefined;
}

export interface ConversationFork {
  conversationId: string;
  /** The folder under which the parent's conversation is kept. */
  cwd: string | undefined;
  /** The last message that the branch shares with its parent. */
  turnId: string | undefined;
}

export interface PinnedPromptInputs {
  preferences: string;
  includeCoAuthor: boolean;
  project: ProjectPromptContext | undefined;
}

export interface RunningTurn {
  /** Why it was ended from outside, if it was: what the agent's process still says is not the turn's then. */
  abortReason: AbortReason | null;
  readonly whenAborted: PromiseWithResolvers<void>;
  /** A tool hands control to the user and has not returned yet. */
  handoff: ToolHandoff | null;
  /** The user's message came with a picture or a PDF. */
  hadMedia: boolean;
  /** What the process said of the request that has just failed. */
  requestError: string | undefined;
  /** The provider refused the credentials; the process would repeat the request for minutes. */
  credentialsRefused: boolean;
}

export interface ToolHandoff {
  /** The turn has to be interrupted once the tool's result is in the conversation. */
  interrupt: boolean;
  timer: NodeJS.Timeout | undefined;
}

/** One running process of the agent. */
export interface LiveQuery {
  readonly query: Query;
  readonly input: PushableStream<SDKUserMessage>;
  readonly controller: AbortController;
  /** What the process was last told; null when it is not known to have taken it. */
  thinkingKey: string | null;
  model: string;
  sourceTools: string;
  /** What the process works on. Stopped or not, it ends before the next message is handed over. */
  turn: LiveTurn | null;
}

export interface LiveTurn {
  readonly message: SDKUserMessage;
  /** Null once the turn was stopped: what still comes belongs to no turn. */
  channel: PushableStream<SDKMessage> | null;
  /** Settles when the message is in the process's conversation; one that is interrupted before is lost. */
  readonly taken: PromiseWithResolvers<void>;
  readonly ended: PromiseWithResolvers<void>;
  /** Ends the process if the stopped turn doesn't end. */
  fallback: NodeJS.Timeout | undefined;
}

/** A question that waits for the user. */
export interface PendingPermission {
  /** Undefined: nobody waits for the call any more. */
  answer: (allowed: boolean | undefined) => void;
  remember: RememberEntry | undefined;
  /** A sub-agent asks, which may go on when the turn is stopped. */
  isSubagent: boolean;
}
