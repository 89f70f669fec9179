import type { CredentialInputResponse, PermissionRequest, SourceAuthRequest } from '@orvik/shared/protocol/messages';

/** What the agent asks; its card stands where the text field was. */
export type Interaction =
  | { type: 'permission'; data: PermissionRequest }
  | { type: 'admin_approval'; data: PermissionRequest }
  | { type: 'credential'; data: SourceAuthRequest };

export type InteractionResponse =
  | { type: 'permission'; allowed: boolean; alwaysAllow: boolean }
  | { type: 'admin_approval'; approved: boolean; rememberForMinutes?: number | undefined }
  | ({ type: 'credential' } & CredentialInputResponse);
