import type { ToolPermissionRequest } from '../agent/core/pre-tool-use-types.ts';
import type { ErrorAction } from '../agent/errors.ts';
import type { PermissionMode } from '../agent/mode-types.ts';
import type { ContextUsageSnapshot } from '../agent/usage.ts';

export type MessageRole = 'user' | 'assistant' | 'tool' | 'plan' | 'auth-request' | 'info' | 'error' | 'status';

/** How windows show a tool call. */
export interface ToolDisplayMeta {
  displayName: string;
  /** A data URL, or an emoji. */
  iconDataUrl?: string | undefined;
  description?: string | undefined;
  category: 'native' | 'source' | 'skill';
}

/** An attachment as kept with the session. */
export interface StoredAttachment {
  id: string;
  type: 'image' | 'text' | 'pdf' | 'office' | 'audio' | 'unknown';
  name: string;
  mimeType: string;
  /** Bytes of the stored file. */
  size: number;
  originalSize?: number | undefined;
  storedPath: string;
  thumbnailPath?: string | undefined;
  /** PNG in base64. */
  thumbnailBase64?: string | undefined;
  markdownPath?: string | undefined;
  wasResized?: boolean | undefined;
  /** The stored image in base64 when it was shrunk. */
  resizedBase64?: string | undefined;
}

/** A mention inside a user's text. */
export interface ContentBadge {
  /** The mention as typed. */
  rawText: string;
  label: string;
  [field: string]: unknown;
}

/** A highlight or comment on a message; fields not named here pass through. */
export interface Annotation {
  id: string;
  schemaVersion?: number | undefined;
  target: {
    source: { sessionId: string; messageId: string; [field: string]: unknown };
    /** Where in the text it sits; never empty. */
    selectors: unknown[];
    [field: string]: unknown;
  };
  createdAt?: number | undefined;
  updatedAt?: number | undefined;
  [field: string]: unknown;
}

export type CredentialInputMode = 'bearer' | 'basic' | 'header' | 'query' | 'multi-header';

/** What an agent asks for before it can use a source. */
export interface SourceAuthRequest {
  type: 'credential' | 'oauth' | 'oauth-google' | 'oauth-slack' | 'oauth-microsoft';
  requestId: string;
  sessionId: string;
  sourceSlug: string;
  sourceName: string;
  /** Service of the provider, for Google, Slack and Microsoft. */
  service?: string | undefined;
  mode?: CredentialInputMode | undefined;
  labels?: Record<string, string> | undefined;
  description?: string | undefined;
  hint?: string | undefined;
  headerName?: string | undefined;
  headerNames?: string[] | undefined;
  /** Address of the source, by which password managers match it. */
  sourceUrl?: string | undefined;
  passwordRequired?: boolean | undefined;
}

/** The user's answer to a credential card. */
export interface CredentialInputResponse {
  cancelled?: boolean | undefined;
  value?: string | undefined;
  username?: string | undefined;
  password?: string | undefined;
  headers?: Record<string, string> | undefined;
}

/** One entry of a transcript in memory and on the wire; files keep `role` under the name `type`. */
export interface Message {
  id: string;
  role: MessageRole;
  content: string;
  /** Milliseconds since the epoch. */
  timestamp: number;
  isStreaming?: boolean | undefined;
  isPending?: boolean | undefined;
  /** Commentary between tool calls, not an answer. */
  isIntermediate?: boolean | undefined;
  isQueued?: boolean | undefined;
  hidden?: boolean | undefined;
  turnId?: string | undefined;
  parentToolUseId?: string | undefined;
  attachments?: StoredAttachment[] | undefined;
  badges?: ContentBadge[] | undefined;
  annotations?: Annotation[] | undefined;

  toolName?: string | undefined;
  toolUseId?: string | undefined;
  toolInput?: Record<string, unknown> | undefined;
  toolResult?: string | undefined;
  toolStatus?: 'pending' | 'executing' | 'completed' | 'error' | 'backgrounded' | undefined;
  toolIntent?: string | undefined;
  toolDisplayName?: string | undefined;
  toolDisplayMeta?: ToolDisplayMeta | undefined;
  isError?: boolean | undefined;
  /** The call goes on after its turn; `taskId` names it. In no file. */
  isBackground?: boolean | undefined;
  taskId?: string | undefined;

  statusType?: string | undefined;
  infoLevel?: 'info' | 'warning' | 'error' | 'success' | undefined;
  planPath?: string | undefined;

  errorCode?: string | undefined;
  errorTitle?: string | undefined;
  errorDetails?: string[] | undefined;
  errorOriginal?: string | undefined;
  errorCanRetry?: boolean | undefined;
  errorActions?: ErrorAction[] | undefined;

  authRequestId?: string | undefined;
  authRequestType?: SourceAuthRequest['type'] | undefined;
  authSourceSlug?: string | undefined;
  authSourceName?: string | undefined;
  authStatus?: 'pending' | 'completed' | 'cancelled' | 'failed' | undefined;
  authCredentialMode?: CredentialInputMode | undefined;
  authLabels?: Record<string, string> | undefined;
  authDescription?: string | undefined;
  authHint?: string | undefined;
  authHeaderName?: string | undefined;
  authHeaderNames?: string[] | undefined;
  authSourceUrl?: string | undefined;
  authPasswordRequired?: boolean | undefined;
  authError?: string | undefined;
  authEmail?: string | undefined;
  authWorkspace?: string | undefined;
}

export interface TokenUsage {
  cumulativeInputTokens?: number | undefined;
  inputTokens: number;
  outputTokens: number;
  totalTokens: number;
  contextTokens: number;
  costUsd: number;
  cumulativeCacheReadTokens?: number | undefined;
  cumulativeCacheCreationTokens?: number | undefined;
  cacheReadTokens?: number | undefined;
  cacheCreationTokens?: number | undefined;
  contextWindow?: number | undefined;
  contextUsage?: ContextUsageSnapshot | undefined;
}

/** A tool call that waits for the user's word. */
export interface PermissionRequest extends ToolPermissionRequest {
  sessionId: string;
  /** Why the call looks risky; never empty. */
  risks?: string[] | undefined | undefined;
}

export interface PermissionModeState {
  permissionMode: PermissionMode;
  previousPermissionMode?: PermissionMode | undefined;
  /** "Previous name -> current name". */
  transitionDisplay?: string | undefined;
  /** One more with each change. */
  modeVersion: number;
  changedBy: 'user' | 'restore' | 'system' | 'unknown';
  /** ISO 8601. */
  changedAt: string;
}
