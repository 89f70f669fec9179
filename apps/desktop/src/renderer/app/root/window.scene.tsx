/*
 * Lists the window's sessions and shows the transcript of the chosen one, with a field to send it
 * a message. The chosen id is local state of `Sessions`, set by a click or by a newly created
 * session, while the list and the transcript come from shared state. Sending goes through the
 * shell without waiting for a result; the answer shows up through `useLoadedSession`.
 */
import { useAtomValue } from 'jotai';
import { useState } from 'react';
import { useLoadedSession } from '../../chat/display/use-loaded-session.ts';
import { sessionMetaMapAtom } from '../session/atoms.ts';
import { useAppShell } from '../session/shell-context.ts';
import { WindowRoot } from './WindowRoot.tsx';

/** The window's root around the plainest content: a list of sessions, and the transcript of one. @contract */
export default function PlainWindow() {
  return (
    <WindowRoot>
      <Sessions />
    </WindowRoot>
  );
}

function Sessions() {
  const shell = useAppShell();
  const metas = useAtomValue(sessionMetaMapAtom);
  const [sessionId, setSessionId] = useState<string | null>(null);
  const create = async () => {
    // Without a shell or an active workspace the click does nothing. The new id exists only after
    // the await, and setting it opens the transcript.
    if (shell?.activeWorkspaceId) setSessionId((await shell.onCreateSession(shell.activeWorkspaceId)).id);
  };
  // The key gives each session a fresh `Transcript`, so half-typed text doesn't move along to
  // another session.
  return (
    <>
      <button type="button" onClick={create}>
        New
      </button>
      <ul aria-label="Sessions">
        {[...metas.values()].map(({ id, name }) => (
          <li key={id}>
            <button type="button" onClick={() => setSessionId(id)}>
              {name ?? id}
            </button>
          </li>
        ))}
      </ul>
      {sessionId && <Transcript key={sessionId} sessionId={sessionId} />}
    </>
  );
}

function Transcript({ sessionId }: { sessionId: string }) {
  const { session, state } = useLoadedSession(sessionId);
  const shell = useAppShell();
  return (
    <>
      <form
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load the page anew.
          event.preventDefault();
          // The text has to be read before the reset, which empties the field.
          const text = String(new FormData(event.currentTarget).get('message'));
          event.currentTarget.reset();
          void shell?.onSendMessage(sessionId, text);
        }}
      >
        <input name="message" aria-label="Message" />
      </form>
      {state.error && <p role="alert">{state.error}</p>}
      <ol aria-label="Transcript" aria-busy={session?.isProcessing}>
        {session?.messages.map(({ id, role, content, isStreaming, toolResult }) => (
          <li key={id}>{`${role}: ${toolResult ?? content}${isStreaming ? '…' : ''}`}</li>
        ))}
      </ol>
    </>
  );
}
