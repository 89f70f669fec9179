import { setImmediate } from 'node:timers/promises';
import { writeSessionJsonl } from '@orvik/shared/sessions/jsonl';
import { getSessionFilePath } from '@orvik/shared/sessions/paths';
import { listSessions, loadSession } from '@orvik/shared/sessions/storage';

/**
 * For a folder that becomes a workspace, and may have come from anybody: a message that waits in one of its chats would
 * start an agent as soon as somebody looks at the chat. It stays there, as one that nobody has answered.
 */
export async function forgetWaitingMessages(rootPath: string): Promise<void> {
  for (const { id } of listSessions(rootPath)) {
    const session = loadSession(rootPath, id);
    if (session?.messages.some(({ isQueued }) => isQueued)) {
      const messages = session.messages.map(({ isQueued: _queued, ...message }) => message);
      writeSessionJsonl(getSessionFilePath(rootPath, id), { ...session, messages });
    }
    // A folder can hold thousands.
    await setImmediate();
  }
}
