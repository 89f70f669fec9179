/*
 * Looks up a session's metadata by id and hangs the session menu on a button, redrawing when the
 * shared map changes.
 */
import { useAtomValue } from 'jotai';
import { Ellipsis } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { sessionMetaMapAtom } from '../session/atoms.ts';
import { SessionMenu } from '../sessions/SessionMenu.tsx';

/** In the header of a session's panel. */
export function SessionMenuButton({ sessionId }: { sessionId: string }) {
  const t = useT();
  const session = useAtomValue(sessionMetaMapAtom).get(sessionId);
  // The map may lack the id, and the menu needs a session, so no button is drawn.
  if (!session) return null;
  return (
    <SessionMenu
      session={session}
      trigger={
        <IconButton label={t('common.more')}>
          <Ellipsis />
        </IconButton>
      }
    />
  );
}
