import type { ReactNode } from 'react';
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
  const shell = useAppShell();
  const isCompact = shell?.isCompactMode ?? false;
  const { id, labels = [] } = session;
  return (
    <PanelHeader
      titleRow={
        <>
          <SessionStatusButton
            sessionId={id}
            statusId={getSessionStatus(session)}
            statuses={shell?.sessionStatuses ?? []}
            isCompact={isCompact}
            onSelect={(statusId) => shell?.onSessionStatusChange(id, statusId)}
          />
          <h1 className="truncate panel-title" title={getSessionTitle(session)}>
            {getSessionTitle(session)}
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
          <SessionInfoPopover session={session} />
        </>
      }
    />
  );
}
