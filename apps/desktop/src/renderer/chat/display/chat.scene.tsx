/*
 * Mounts a conversation under the real window root, without the rest of the app around it. A small
 * stage holds the id of the open session: with one it shows the chat, without one a list of
 * sessions and a button for a new one. It also provides a navigation context, so that links to
 * sessions work inside the chat.
 */
import { useAtomValue } from 'jotai';
import { useMemo, useState } from 'react';
import { type Navigation, NavigationContext } from '../../app/navigation/context.ts';
import { parseRoute } from '../../app/navigation/routes.ts';
import { WindowRoot } from '../../app/root/WindowRoot.tsx';
import { sessionMetaMapAtom } from '../../app/session/atoms.ts';
import { useAppShell } from '../../app/session/shell-context.ts';
import { ChatDisplay } from './ChatDisplay.tsx';
import { useSearchInTranscripts } from './transcript-search.ts';

/** The conversation of one session in a panel of its own, over the window's real root. @contract */
export default function ChatScene() {
  return (
    <WindowRoot>
      <Stage />
    </WindowRoot>
  );
}

function Stage() {
  const shell = useAppShell();
  const metas = useAtomValue(sessionMetaMapAtom);
  // The address can name the session to begin with; later choices are not written back to it.
  const [sessionId, setSessionId] = useState(() => new URLSearchParams(location.search).get('session'));
  // Made once, which the state setter allows as its identity is stable. The state given out stays
  // the same whatever is open.
  const navigation = useMemo<Navigation>(
    () => ({
      state: { navigator: 'sessions', filter: { kind: 'allSessions' }, details: null },
      // Only routes that lead to a particular session have an effect; others are ignored.
      navigate: (route) => {
        const state = parseRoute(route);
        if (state?.navigator === 'sessions' && state.details) setSessionId(state.details.sessionId);
      },
    }),
    [],
  );
  const create = async () => {
    // Does nothing as long as no workspace is active.
    if (shell?.activeWorkspaceId) setSessionId((await shell.onCreateSession(shell.activeWorkspaceId)).id);
  };
  return (
    <NavigationContext value={navigation}>
      <main className="panels h-full" data-detail>
        <section className="panel detail">
          {sessionId ? (
            <ChatDisplay sessionId={sessionId} menu={<SearchField />} />
          ) : (
            <nav aria-label="Sessions">
              <button type="button" onClick={create}>
                New
              </button>
              {[...metas.values()].map(({ id, name }) => (
                <button key={id} type="button" onClick={() => setSessionId(id)}>
                  {name ?? id}
                </button>
              ))}
            </nav>
          )}
        </section>
      </main>
    </NavigationContext>
  );
}

/** Stands in for the search of the session list. */
function SearchField() {
  const [text, setText] = useState('');
  // Hands the text to the transcript search; the field itself sits in the chat's header, passed in
  // as its menu.
  useSearchInTranscripts(text);
  return <input type="search" aria-label="Search" value={text} onChange={({ target }) => setText(target.value)} />;
}
