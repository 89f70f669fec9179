/*
 * Mounts the composer in the real window root with fixed sources and skills, so that it can be
 * used without the rest of the app. The root supplies the shell; the stage finds or creates a
 * session, overlays the fixed entities and supplies a navigation that points at that session. Only
 * then is the panel drawn, with an edit popover above the composer. Messages go out through the
 * shell.
 */
import type { LoadedSkill } from '@orvik/shared/ports/skills';
import type { LoadedSource } from '@orvik/shared/ports/sources';
import { useAtomValue } from 'jotai';
import { useEffect, useMemo, useState } from 'react';
import { type Navigation, NavigationContext } from '../../app/navigation/context.ts';
import { WindowRoot } from '../../app/root/WindowRoot.tsx';
import { permissionRequestsAtomFamily } from '../../app/session/atoms.ts';
import { AppShellContext, useAppShell } from '../../app/session/shell-context.ts';
import { useFocusZone } from '../../ui/focus/FocusZoneProvider.tsx';
import { Button } from '../../ui/kit/Button.tsx';
import { Composer } from './Composer.tsx';
import { EditPopover } from './EditPopover.tsx';
import { getEditConfig } from './edit-configs.ts';

/**
 * Slug, id and provider are all the same word, and the paths stay empty.
 */
const SOURCES: LoadedSource[] = [
  ['stock', 'Stock database'],
  ['linear', 'Linear'],
].map(([slug = '', name = '']) => ({
  config: { id: slug, name, slug, enabled: true, provider: slug, type: 'local' },
  guide: null,
  folderPath: '',
  workspaceRootPath: '',
  workspaceId: '',
}));

const SKILLS: LoadedSkill[] = [
  {
    slug: 'report',
    metadata: { name: 'Weekly report', description: 'Sums up what was sold' },
    content: '',
    path: '',
    source: 'workspace',
  },
];

/** A session's composer at the foot of an empty panel, over the window's real root. @contract */
export default function ComposerScene() {
  // The stage reads the shell from context, so it has to be a child of the root.
  return (
    <WindowRoot>
      <Stage />
    </WindowRoot>
  );
}

function Stage() {
  const shell = useAppShell();
  const [sessionId, setSessionId] = useState<string>();
  const workspaceId = shell?.activeWorkspaceId;
  const onCreateSession = shell?.onCreateSession;
  useEffect(() => {
    // A session named in the address wins, which lets a test open the one it has prepared.
    // Otherwise one is created as soon as the shell knows the active workspace; until then nothing
    // happens.
    const known = new URLSearchParams(location.search).get('session');
    if (known) setSessionId(known);
    else if (workspaceId) void onCreateSession?.(workspaceId).then(({ id }) => setSessionId(id));
  }, [workspaceId, onCreateSession]);
  // An absent shell is passed on as it is. Otherwise all its other members stay real, and only the
  // sources and skills are replaced.
  const withEntities = useMemo(() => shell && { ...shell, sources: SOURCES, skills: SKILLS }, [shell]);
  const navigation = useMemo<Navigation>(
    () => ({
      state: {
        navigator: 'sessions',
        filter: { kind: 'allSessions' },
        details: sessionId ? { type: 'session', sessionId } : null,
      },
      // Does nothing, so whatever asks to navigate leaves the panel on its session.
      navigate: () => {},
    }),
    [sessionId],
  );
  return (
    <AppShellContext value={withEntities}>
      <NavigationContext value={navigation}>{sessionId && <Panel sessionId={sessionId} />}</NavigationContext>
    </AppShellContext>
  );
}

function Panel({ sessionId }: { sessionId: string }) {
  const shell = useAppShell();
  const zone = useFocusZone<HTMLElement>('chat');
  // Only the first open request is shown; the next one takes its place when the first leaves the
  // list.
  const [request] = useAtomValue(permissionRequestsAtomFamily(sessionId));
  return (
    <main ref={zone} data-focus-zone="chat" className="flex h-full flex-col justify-end bg-paper">
      <div className="m-auto">
        <EditPopover inlineExecution trigger={<Button>Edit</Button>} {...getEditConfig('edit-labels', '/workspace')} />
      </div>
      <Composer
        sessionId={sessionId}
        structuredInput={request && { type: 'permission', data: request }}
        onSubmit={async (text, message) => await shell?.onSendMessage(sessionId, text, message)}
      />
    </main>
  );
}
