/** A failure of a turn as the user sees it. */
export interface AgentError {
  code: ErrorCode;
  title: string;
  message: string;
  /** Extra diagnostic lines. */
  details?: string[] | undefined;
  /** In display order; may be empty. */
  actions: ErrorAction[];
  canRetry: boolean;
  /** Present only for errors that may be retried without the user. */
  retryDelayMs?: number | undefined;
  /** The raw message that was classified. */
  originalError?: string | undefined;
  providerInfo?: { name: string; statusPageUrl?: string | undefined; dashboardUrl?: string | undefined } | undefined;
}

export interface ErrorAction {
  /** One letter: the keyboard shortcut. */
  key: string;
  label: string;
  /** A slash command that the window runs. */
  command?: string | undefined;
  action?: 'settings' | 'reauth' | 'retry' | undefined;
}

export type ErrorCode =
  | 'invalid_api_key'
  | 'invalid_credentials'
  | 'response_too_large'
  | 'expired_oauth_token'
  | 'token_expired'
  | 'rate_limited'
  | 'service_error'
  | 'service_unavailable'
  | 'network_error'
  | 'proxy_error'
  | 'mcp_auth_required'
  | 'mcp_unreachable'
  | 'billing_error'
  | 'model_no_tool_support'
  | 'invalid_model'
  | 'data_policy_error'
  | 'invalid_request'
  | 'image_too_large'
  | 'provider_error'
  | 'queued_message_replay_failed'
  | 'sdk_binary_missing'
  | 'sdk_cwd_missing'
  | 'unknown_error';
