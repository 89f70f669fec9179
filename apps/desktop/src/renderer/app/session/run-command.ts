import type { SessionCommand } from '@orvik/shared/protocol/session-records';
import { bridge } from '../../ui/bridge.ts';
import { toast } from '../../ui/toast/toast.ts';

/** The window's copy of the session changes with the event that follows. */
export async function runSessionCommand(sessionId: string, command: SessionCommand): Promise<void> {
  try {
    await bridge().sessionCommand(sessionId, command);
  } catch (error) {
    toast.failure(error);
  }
}
