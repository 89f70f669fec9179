/*
 * Shows the current status as an icon button that opens the list of statuses, as a menu or, in
 * compact mode, as a sheet. Both share the open state, the trigger and the return of the focus to
 * the composer. The choice itself is handed to the caller.
 */
import type { SessionStatusDef } from '@orvik/shared/statuses/types';
import { useState } from 'react';
import { StatusDrawerList } from '../../app/labels/DrawerLists.tsx';
import { StatusMenuItems } from '../../app/labels/MenuItems.tsx';
import { StatusIcon } from '../../app/labels/StatusIcon.tsx';
import { getStatusDisplayName } from '../../app/labels/status-name.ts';
import { useT } from '../../ui/i18n.ts';
import { Menu } from '../../ui/kit/Menu.tsx';
import { Sheet } from '../../ui/kit/Sheet.tsx';
import { returnToComposer } from '../composer/focus-input.ts';

export interface SessionStatusButtonProps {
  sessionId: string;
  statusId: string;
  statuses: readonly SessionStatusDef[];
  isCompact: boolean;
  onSelect: (statusId: string) => void;
}

/** Shows a session's status in its header, and changes it. */
export function SessionStatusButton({ sessionId, statusId, statuses, isCompact, onSelect }: SessionStatusButtonProps) {
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  // A session may carry a status that the list does not have; the button then names the raw id and
  // gives the icon nothing but that id.
  const status = statuses.find(({ id }) => id === statusId);
  const label = t('chat.statusButton', { status: status ? getStatusDisplayName(status) : statusId });
  const state = { open: isOpen, onOpenChange: setOpen, onCloseAutoFocus: returnToComposer(sessionId) };
  const button = (
    <button type="button" className="icon-button status-button" aria-label={label} title={label}>
      <StatusIcon status={status ?? { id: statusId }} />
    </button>
  );
  const list = { sessionStatuses: statuses, activeStateId: statusId };
  if (!isCompact) {
    return (
      <Menu {...state} trigger={button}>
        <StatusMenuItems {...list} onSelect={onSelect} />
      </Menu>
    );
  }
  return (
    <Sheet {...state} trigger={button} title={t('sessionMenu.status')}>
      <StatusDrawerList
        {...list}
        onSelect={(id) => {
          // The drawer list sits in a sheet that is closed here by hand after the choice has been
          // passed on.
          onSelect(id);
          setOpen(false);
        }}
      />
    </Sheet>
  );
}
