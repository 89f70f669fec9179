/*
 * Draws one session as a list item: status button, title, time, menu and a second line. That line
 * shows the transcript snippet if there is one, otherwise the run state, otherwise the preview.
 * What navigation needs comes in through `rowProps`, while the run state and the actions come from
 * hooks. A comparison of its own keeps a long list from being drawn again when little has changed.
 */
import { Ellipsis, LoaderCircle } from 'lucide-react';
import { memo, useId } from 'react';
import { useT } from '../../ui/i18n.ts';
import { StatusChangeButton } from '../labels/StatusChangeButton.tsx';
import type { RowProps } from '../lists/use-list-navigation.ts';
import { getSessionPreview, getSessionTitle } from '../session/title.ts';
import type { SessionMeta } from '../session/types.ts';
import { formatCompactTime } from './compact-time.ts';
import { getSessionTime } from './grouping.ts';
import { highlightMatch } from './highlight.tsx';
import { type RunState, useRunState } from './run-state.ts';
import { SessionMenu } from './SessionMenu.tsx';
import { useSessionActions } from './session-actions.ts';

/**
 * Typed by `RunState`, so a new state does not compile until it has a tone here.
 */
const RUN_STATE_TONES: Readonly<Record<RunState, string>> = {
  needsYou: 'tone-info',
  planReady: 'tone-info',
  working: 'tone-accent',
  failed: 'tone-destructive',
};

export interface SessionRowProps {
  session: SessionMeta;
  rowProps: RowProps;
  /** The time to reckon from. */
  now: number;
  /** What is looked for: marked wherever it stands. */
  query?: string | undefined;
  /** Text of the transcript in which it was found. */
  snippet?: string | undefined;
}

/**
 * The comparison at the end looks at single fields of `rowProps`, so a new object with the same
 * values does not redraw the row. A further field that affects the drawing must be added there, or
 * the row goes stale. Handlers are not compared: the row may hold those of an earlier render, and
 * they must still work then. Sessions are compared by identity, so a changed one has to be a new
 * object.
 */
export const SessionRow = memo(
  function SessionRow({ session, rowProps, now, query = '', snippet }: SessionRowProps) {
    const t = useT();
    // State behind this hook can redraw the row by itself; the comparison only holds back renders
    // that come from the list.
    const runState = useRunState(session);
    const actions = useSessionActions();
    // Links the second line to the title button as its description, so a screen reader can read
    // the state or preview with the title.
    const lineId = useId();
    const title = getSessionTitle(session);
    // A snippet takes the place of the preview and, further down, of the run state as well,
    // because it shows why the row was found.
    const text = snippet ?? getSessionPreview(session);
    // The status and menu buttons take the tab index of the title, so the three enter and leave
    // the tab order together.
    const { tabIndex } = rowProps.button;
    // `undefined` leaves the attribute out, whereas false would be written as "false" and still
    // match a selector for its presence.
    return (
      <li className="session" {...rowProps.row} data-unread={session.hasUnread || undefined}>
        <StatusChangeButton
          item={session}
          tabIndex={tabIndex}
          onArchive={actions.handleArchiveWithToast}
          onUnarchive={actions.handleUnarchiveWithToast}
        />
        <button
          type="button"
          className="session-title"
          {...rowProps.button}
          aria-describedby={lineId}
          aria-busy={session.isAsyncOperationOngoing}
        >
          {highlightMatch(title, query)}
        </button>
        <span className="session-end">
          <time>{formatCompactTime(getSessionTime(session), now)}</time>
          <SessionMenu
            session={session}
            trigger={
              <button
                type="button"
                className="icon-button icon-button-small"
                aria-label={t('session.actionsFor', { title })}
                tabIndex={tabIndex}
              >
                <Ellipsis />
              </button>
            }
          />
        </span>
        <div id={lineId} className={`session-line ${runState && !snippet ? RUN_STATE_TONES[runState] : ''}`}>
          {runState === 'working' && !snippet && <LoaderCircle className="icon-tiny spin" />}
          <span className="truncate">
            {runState && !snippet ? t(`session.runState.${runState}`) : highlightMatch(text ?? '', query)}
          </span>
          {session.hasUnread && <span className="sr-only">{t('session.unreadIndicator')}</span>}
        </div>
      </li>
    );
  },
  (a, b) =>
    a.session === b.session &&
    a.now === b.now &&
    a.query === b.query &&
    a.snippet === b.snippet &&
    a.rowProps.row['data-selected'] === b.rowProps.row['data-selected'] &&
    a.rowProps.button.tabIndex === b.rowProps.button.tabIndex &&
    a.rowProps.button['aria-current'] === b.rowProps.button['aria-current'] &&
    a.rowProps.button['aria-pressed'] === b.rowProps.button['aria-pressed'],
);
