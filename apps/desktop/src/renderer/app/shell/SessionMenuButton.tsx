import { useAtomValue } from 'jotai';
import { Ellipsis } from 'lucide-react';
import { useState } from 'react';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { Menu } from '../../ui/kit/Menu.tsx';
import { sessionMetaMapAtom } from '../session/atoms.ts';
import { useAppShell } from '../session/shell-context.ts';
import { SESSION_MENU_CLASS, SessionMenuItems, SessionMenuSheet } from '../sessions/SessionMenu.tsx';

/** In the header of a session's panel. */
export function SessionMenuButton({ sessionId }: { sessionId: string }) {
  const t = useT();
  const isCompact = useAppShell()?.isCompactMode ?? false;
  const session = useAtomValue(sessionMetaMapAtom).get(sessionId);
  const [isOpen, setOpen] = useState(false);
  if (!session) return null;
  if (isCompact) {
    return (
      <>
        <IconButton label={t('common.more')} aria-haspopup="dialog" onClick={() => setOpen(true)}>
          <Ellipsis />
        </IconButton>
        <SessionMenuSheet sessions={[session]} open={isOpen} onOpenChange={setOpen} />
      </>
    );
  }
  return (
    <Menu
      align="end"
      className={SESSION_MENU_CLASS}
      trigger={
        <IconButton label={t('common.more')}>
          <Ellipsis />
        </IconButton>
      }
    >
      <SessionMenuItems sessions={[session]} />
    </Menu>
  );
}
