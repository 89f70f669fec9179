/*
 * Shows a session's status as an icon button and opens a menu to change the status or move the
 * session into or out of the archive. The statuses and their change handler come from the app
 * shell, the archive handlers from the props.
 */
import { Archive, ArchiveRestore } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { Menu, MenuItem, MenuSeparator } from '../../ui/kit/Menu.tsx';
import { useAppShell } from '../session/shell-context.ts';
import type { SessionMeta } from '../session/types.ts';
import { StatusMenuItems } from './MenuItems.tsx';
import { StatusIcon } from './StatusIcon.tsx';
import { getSessionStatus } from './status-name.ts';

export interface StatusChangeButtonProps {
  item: Pick<SessionMeta, 'id' | 'sessionStatus' | 'isArchived'>;
  /** The menu offers what is given. */
  onArchive?: ((sessionId: string) => void) | undefined;
  onUnarchive?: ((sessionId: string) => void) | undefined;
  tabIndex?: number | undefined;
}

/** The round button in a session's row and header that shows its status and changes it. */
export function StatusChangeButton({ item, onArchive, onUnarchive, tabIndex }: StatusChangeButtonProps) {
  const t = useT();
  const shell = useAppShell();
  // Without a shell the button is still drawn, but its menu lists no statuses.
  const statuses = shell?.sessionStatuses ?? [];
  const statusId = getSessionStatus(item);
  // An id that the list does not hold still gets an icon, since StatusIcon can do with the id
  // alone.
  const status = statuses.find(({ id }) => id === statusId) ?? { id: statusId };
  // At most one direction is offered: an archived session without onUnarchive gets no item, even
  // if onArchive is given.
  const move = item.isArchived ? onUnarchive : onArchive;
  // Keeps a right click on the button from opening the browser's menu or reaching handlers of the
  // elements around it.
  const swallow = (event: React.SyntheticEvent) => {
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <Menu
      trigger={
        <button
          type="button"
          className="icon-button status-button"
          aria-label={t('status.change')}
          tabIndex={tabIndex}
          onContextMenu={swallow}
        >
          <StatusIcon status={status} />
        </button>
      }
    >
      <StatusMenuItems
        sessionStatuses={statuses}
        activeStateId={statusId}
        onSelect={(id) => shell?.onSessionStatusChange(item.id, id)}
      />
      {move && (
        <>
          <MenuSeparator />
          <MenuItem icon={item.isArchived ? <ArchiveRestore /> : <Archive />} onSelect={() => move(item.id)}>
            {t(item.isArchived ? 'sessionMenu.unarchive' : 'sessionMenu.archive')}
          </MenuItem>
        </>
      )}
    </Menu>
  );
}
