import type { CredentialInputResponse, PermissionModeState } from '../messages.ts';
import type { SessionEvent } from '../session-events.ts';

export interface SessionRequests {
  'sessions:delete': (sessionId: string) => void;
  'sessions:cancel': (sessionId: string, silent?: boolean) => void;
  'sessions:respondToPermission': (
    sessionId: string,
    requestId: string,
    allowed: boolean,
    alwaysAllow: boolean,
  ) => boolean;
  'sessions:respondToCredential': (sessionId: string, requestId: string, response: CredentialInputResponse) => boolean;
  'sessions:getPermissionModeState': (sessionId: string) => PermissionModeState | null;
}

export interface SessionPushes {
  'session:event': [event: SessionEvent];
}
