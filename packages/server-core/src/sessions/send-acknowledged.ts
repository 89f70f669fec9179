import type { SessionCore } from './core.ts';
import { sendMessage } from './send.ts';

/**
 * Sends a message and settles once it is on disk, for callers who would lose patience with the whole turn. What goes wrong
 * in the turn reaches the windows.
 */
export function sendAcknowledged(core: SessionCore, sessionId: string, message: string): Promise<void> {
  return new Promise((resolve, reject) => {
    sendMessage(core, sessionId, message, { onAck: () => resolve() }).then(resolve, reject);
  });
}
