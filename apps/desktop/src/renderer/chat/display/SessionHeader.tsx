/*
 * Draws the head of a conversation: status, title and labels on one side, the menu and the info
 * button on the other. The outer component takes the whole session and reduces it to the few
 * values that the header shows. The inner one is memoised on these values and gets the statuses,
 * the labels and the change handlers from the app shell.
 */
import { memo, type ReactNode } from 'react';
import { getSessionStatus } from '../../app/labels/status-name.ts';
import { useAppShell } from '../../app/session/shell-context.ts';
import { getSessionTitle } from '../../app/session/title.ts';
import type { WindowSession } from '../../app/session/types.ts';
import { useT } from '../../ui/i18n.ts';
import { PanelHeader } from './PanelHeader.tsx';
import { SessionInfoPopover } from './SessionInfoPopover.tsx';
import { SessionLabels } from './SessionLabels.tsx';
import { SessionStatusButton } from './SessionStatusButton.tsx';

export interface SessionHeaderProps {
  session: WindowSession;
  /** The button of the session's menu. */
  menu?: ReactNode;
}

/** A session's name with its status, labels, files and menu. */
export function SessionHeader({ session, menu }: SessionHeaderProps) {
  // The title may be a text of the window's.
  useT();
  const { id, name, labels } = session;
  const title = getSessionTitle(session);
  // The status and the title are worked out here, outside the memo, so the header is drawn again
  // only when one of the results differs. The menu is compared by identity too: a new element on
  // every render would undo the saving.
  return <Header id={id} name={name} labels={labels} title={title} statusId={getSessionStatus(session)} menu={menu} />;
}

interface HeaderProps extends Pick<WindowSession, 'id' | 'name' | 'labels'> {
  title: string;
  statusId: string;
  menu: ReactNode;
}

/** Gets no transcript: every word of an answer would draw it anew. */
const Header = memo(function Header({ id, name, labels = [], title, statusId, menu }: HeaderProps) {
  // The shell may be absent; the header then shows empty lists, and a choice has no effect.
  const shell = useAppShell();
  const isCompact = shell?.isCompactMode ?? false;
  return (
    <PanelHeader
      titleRow={
        <>
          <SessionStatusButton
            sessionId={id}
            statusId={statusId}
            statuses={shell?.sessionStatuses ?? []}
            isCompact={isCompact}
            onSelect={(next) => shell?.onSessionStatusChange(id, next)}
          />
          <h1 className="truncate panel-title" title={title}>
            {title}
          </h1>
          <SessionLabels
            sessionLabels={labels}
            labels={shell?.labels ?? []}
            isCompact={isCompact}
            onLabelsChange={(next) => shell?.onSessionLabelsChange(id, next)}
          />
        </>
      }
      actions={
        <>
          {menu}
          <SessionInfoPopover id={id} name={name} />
        </>
      }
    />
  );
});
