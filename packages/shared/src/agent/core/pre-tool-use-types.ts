import type { AutomationsPort } from '../../ports/automations.ts';
import type { SessionToolsPort } from '../../ports/session-tools.ts';
import type { SkillsPort } from '../../ports/skills.ts';
import type { SourcesPort } from '../../ports/sources.ts';
import type { PermissionMode } from '../mode-types.ts';

export type ToolInput = Record<string, unknown>;

export type PermissionPromptType = 'file_write' | 'bash' | 'mcp_mutation' | 'api_mutation' | 'admin_approval';

/** What an "always allow" answer remembers, for as long as the agent lives. */
export type RememberEntry = { kind: 'command'; key: string } | { kind: 'domains'; domains: string[] };

export interface PromptInfo {
  promptType: PermissionPromptType;
  /** The one line that the user reads. */
  description: string;
  /** What the user approves: a path, a command line, a tool name or an API call. */
  command: string;
  /** Absent where nothing can be remembered. */
  remember?: RememberEntry | undefined;

  // Only with `admin_approval`:
  appName?: string | undefined;
  /** Why administrator rights are needed. */
  reason?: string | undefined;
  /** What the command may change. */
  impact?: string | undefined;
  /** The system shows a password prompt of its own. */
  requiresSystemPrompt?: boolean | undefined;
  /** Suggested minutes for which this exact command stays approved. */
  rememberForMinutes?: number | undefined;
  /** SHA-256 of the command, hexadecimal. */
  commandHash?: string | undefined;
  /** How long the request can be answered. */
  approvalTtlSeconds?: number | undefined;
}

/** What a backend hands to the session manager to ask the user. */
export interface ToolPermissionRequest {
  requestId: string;
  toolName: string;
  command: string;
  description: string;
  type: PermissionPromptType;
  appName?: string | undefined;
  reason?: string | undefined;
  impact?: string | undefined;
  requiresSystemPrompt?: boolean | undefined;
  /** Whether "always allow" can be offered; absent with `admin_approval`. */
  canRemember?: boolean | undefined;
  rememberForMinutes?: number | undefined;
  commandHash?: string | undefined;
  approvalTtlSeconds?: number | undefined;
}

/** What the checks ask of the agent's permission manager. */
export interface RememberedApprovals {
  isCommandWhitelisted(key: string): boolean;
  isDomainWhitelisted(host: string): boolean;
  /** First word of a command, for log lines. */
  getBaseCommand(command: string): string;
}

export type PrerequisiteAnswer = { allowed: true } | { allowed: false; blockReason: string };

/** What the checks ask of the session's read-before-use tracker. */
export interface PrerequisiteChecks {
  checkPrerequisites(toolName: string): PrerequisiteAnswer;
  checkBashPrerequisites(command: string): PrerequisiteAnswer;
}

export interface RtkContext {
  enabled: boolean;
  /** The program; null when none is usable. */
  path: string | null;
  /** First words of commands that are never rewritten. */
  exclude: readonly string[];
}

/** What the checks ask of the subsystems behind ports. The application's `Ports` fit. */
export interface GatePorts {
  sessionTools: Pick<SessionToolsPort, 'getSessionSafeAllowedToolNames'>;
  sources: Pick<SourcesPort, 'loadSourceConfig'>;
  skills: Pick<SkillsPort, 'evaluatePluginComponentAccess' | 'isBundledBaselineComponent'>;
  automations: Pick<AutomationsPort, 'validateAutomationsContent'>;
}

/** One tool call as an agent wants to make it. */
export interface PreToolUseInput {
  toolName: string;
  input: ToolInput;
  sessionId: string;
  /** What the caller believes; the session's mode state decides. */
  permissionMode: PermissionMode;
  workspaceRootPath: string;
  /** The workspace's slug, which qualifies its skills. */
  workspaceId: string;
  plansFolderPath?: string | undefined;
  dataFolderPath?: string | undefined;
  /** The session's project folder. */
  workingDirectory?: string | undefined;
  /** Where relative paths of this call start, when the agent's shell has left the working directory. */
  currentDirectory?: string | undefined;
  activeSourceSlugs: readonly string[];
  allSourceSlugs: readonly string[];
  /** The caller can activate a source on demand; for a log line. */
  hasSourceActivation: boolean;
  permissionManager: RememberedApprovals;
  prerequisiteManager?: PrerequisiteChecks | undefined;
  /** Leaves `_intent` on tools of active sources, whose proxies read it. */
  keepSourceToolIntent?: boolean | undefined;
  rtkContext?: RtkContext | undefined;
  ports: GatePorts;
  onDebug?: ((message: string) => void) | undefined;
}

/** What the backend does with a tool call. */
export type PreToolUseCheckResult =
  | { type: 'allow' }
  | { type: 'modify'; input: ToolInput }
  /** `reason` is for the model. */
  | { type: 'block'; reason: string }
  /** An approval runs `modifiedInput`, or the model's own arguments without one. */
  | ({ type: 'prompt'; modifiedInput?: ToolInput | undefined } & PromptInfo)
  | { type: 'source_activation_needed'; sourceSlug: string; sourceExists: boolean }
  /** The session tool runs as asked. */
  | { type: 'call_llm_intercept'; input: ToolInput }
  | { type: 'spawn_session_intercept'; input: ToolInput };

/** Why a call in guarded mode is shown to the user. */
export type GuardedRisk = 'irreversible' | 'outside_workspace' | 'external' | 'permission_rules' | 'unchecked';

/** A call that the decision model judges in guarded mode. */
export interface GuardedModeCall {
  toolName: string;
  promptType: Exclude<PermissionPromptType, 'admin_approval'>;
  description: string;
  command: string;
  /** The tool input of MCP and API calls. */
  arguments?: ToolInput | undefined;
  workingDirectory: string;
  /** The user is asked for this reason, whatever the model would say. */
  alwaysAsk?: GuardedRisk | undefined;
}

/** The judge that the session manager installs on an agent. */
export interface GuardedModeCheck {
  /** Whether calls of the agent's session are judged at all. */
  isActive(): boolean;
  /** Undefined when the decision model is unavailable or gave no usable answer. */
  check(call: GuardedModeCall, signal?: AbortSignal): Promise<{ risks: string[] } | undefined>;
}
