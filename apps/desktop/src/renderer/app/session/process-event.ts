import type { SessionEvent } from '@orvik/shared/protocol/session-events';
import type { WindowSession } from './types.ts';

export interface SessionEventResult {
  session: WindowSession;
  effects: SessionEffect[];
}

/** What an event asks of the window beyond its copy of the session. */
export interface SessionEffect {
  type: 'restore_input';
  /** Text of messages that a stop has taken back. */
  text: string;
}

/** The window's copy of a session after an event. @contract */
export function processAgentEvent(_event: SessionEvent, session: WindowSession): SessionEventResult {
  return { session, effects: [] };
}
