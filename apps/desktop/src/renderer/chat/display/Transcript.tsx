/*
 * Draws the entries of a conversation, each by the component for its type and inside a boundary
 * that falls back to plain text. Only the latest entries are drawn at first; a marker above them
 * asks for more as it comes near the view, and a search match further up extends the range as
 * well. The frames register their elements by key, which the highlighting and the scrolling to the
 * current match rely on. A click on something that expands is caught early, so that it keeps its
 * place on the screen.
 */
import { RESPONSE_INTERRUPTED } from '@orvik/shared/protocol/outcomes';
import { CirclePause, Layers } from 'lucide-react';
import {
  type MouseEvent,
  memo,
  type ReactNode,
  type RefObject,
  startTransition,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { WindowMessage, WindowSession } from '../../app/session/types.ts';
import { BlockBoundary } from '../../markdown/blocks/BlockBoundary.tsx';
import { useT } from '../../ui/i18n.ts';
import { SignInNotice } from '../cards/SignInNotice.tsx';
import { TurnCard, type TurnHandlers } from '../turns/TurnCard.tsx';
import type { TranscriptEntry } from '../turns/types.ts';
import { ErrorNotice } from './ErrorNotice.tsx';
import { useExpandedTurns } from './expanded-turns.ts';
import { MessageBubble } from './MessageBubble.tsx';
import { NoticeBox } from './NoticeBox.tsx';
import { type PlanAcceptanceProps, PlanCard } from './PlanCard.tsx';
import { Elapsed, ProcessingIndicator } from './ProcessingIndicator.tsx';
import { findMatchingEntries, getText, useTranscriptSearchHighlight } from './transcript-search.ts';

/** Drawn at once; the next ones follow when there is time. */
const FIRST_ENTRIES = 8;
/**
 * How many older entries are added each time the marker above them is reached.
 */
const MORE_ENTRIES = 20;
/**
 * One shared set, so that closed turns get the same value on every render.
 */
const NO_GROUPS: ReadonlySet<string> = new Set();

export interface TranscriptProps {
  session: WindowSession;
  entries: readonly TranscriptEntry[];
  handlers: TurnHandlers;
  /** What the text is searched for; empty for no search. */
  query: string;
  /** The agent has asked something. */
  isWaitingForUser: boolean;
  acceptance: PlanAcceptanceProps;
  onRetry: () => void;
  onCompact: () => void;
  /** The element that scrolls; 0 is its end. */
  scroller: RefObject<HTMLDivElement | null>;
}

/** The conversation, from the oldest to the newest. Whoever reads the end stays there while it grows. */
export function Transcript(props: TranscriptProps) {
  const { session, entries, handlers, query, isWaitingForUser, acceptance, onRetry, onCompact, scroller } = props;
  const { isProcessing, currentStatus, sessionFolderPath } = session;
  const expanded = useExpandedTurns(session.id);
  const matches = useMemo(() => findMatchingEntries(entries, query), [entries, query]);
  // The match nearest the end is the current one. Without a match the key is undefined and the
  // index below is -1, which asks for nothing.
  const currentKey = entries.findLast(({ key }) => matches.has(key))?.key;
  const currentIndex = entries.findIndex(({ key }) => key === currentKey);
  const { start, showMore } = useFirstShown(entries.length, currentIndex);

  // Kept in a ref because registering an element must not cause another render.
  const elements = useRef(new Map<string, HTMLElement>());
  // Must keep its identity: with a new function React would detach and attach the ref of every
  // frame on each render.
  const registerRef = useCallback((key: string, element: HTMLElement | null) => {
    if (element) elements.current.set(key, element);
    else elements.current.delete(key);
  }, []);
  useTranscriptSearchHighlight({ query, isActive: query !== '', matches, currentKey, elements });
  // Runs after the commit. By then the range already reaches up to the current match, so its
  // element is registered even if it was not drawn before.
  useEffect(() => {
    if (currentKey) elements.current.get(currentKey)?.scrollIntoView({ block: 'nearest' });
  }, [currentKey]);

  /** What the user can still react to. */
  const open = isProcessing ? undefined : entries.at(-1);
  // The marker has the start as its key and is mounted anew after each batch. An observer reports
  // only changes, so one that stayed in reach would otherwise not ask again. Plans and errors get
  // their actions only as the last entry, and only while nothing is processing.
  return (
    <div ref={scroller} className="transcript" onClickCapture={holdClickedPlace}>
      <div className="turns">
        {start > 0 && <EarlierEntries key={start} count={start} onReach={showMore} />}
        {entries.slice(start).map((entry) => (
          <SearchMatchFrame
            key={`${entry.type}:${entry.key}`}
            turnKey={entry.key}
            registerRef={registerRef}
            isCurrentMatch={entry.key === currentKey}
            isAnyMatch={matches.has(entry.key)}
          >
            <BlockBoundary
              attempt={getText(entry)}
              message="[ChatDisplay] A message could not be drawn:"
              fallback={<p className="whitespace-pre-wrap">{getText(entry)}</p>}
            >
              {entry.type === 'assistant' ? (
                <TurnCard
                  turn={entry}
                  isExpanded={expanded.expandedTurns.has(entry.key)}
                  onToggle={expanded.toggleTurn}
                  // Closed ones need not follow.
                  expandedActivityGroups={
                    expanded.expandedTurns.has(entry.key) ? expanded.expandedActivityGroups : NO_GROUPS
                  }
                  onExpandedActivityGroupsChange={expanded.setExpandedActivityGroups}
                  sessionFolderPath={sessionFolderPath}
                  handlers={handlers}
                />
              ) : entry.type === 'plan' ? (
                <PlanCard
                  message={entry.message}
                  handlers={handlers}
                  acceptance={entry === open ? acceptance : undefined}
                />
              ) : entry.type === 'error' ? (
                <ErrorNotice
                  message={entry.message}
                  onRetry={entry === open ? onRetry : undefined}
                  onCompact={entry === open ? onCompact : undefined}
                  onUrlClick={handlers.onUrlClick}
                />
              ) : (
                <Message type={entry.type} message={entry.message} handlers={handlers} />
              )}
            </BlockBoundary>
          </SearchMatchFrame>
        ))}
        {isWaitingForUser ? (
          <WaitingIndicator />
        ) : (
          isProcessing && (
            <ProcessingIndicator startTime={findTurnStart(session)} statusMessage={currentStatus?.message} />
          )
        )}
      </div>
    </div>
  );
}

/** Longer than anything takes to open. */
const HOLD_MS = 400;

/** The transcript keeps its end in view: what opens or closes would move away under the pointer. */
function holdClickedPlace({ target, currentTarget: scroller }: MouseEvent<HTMLElement>): void {
  // Buttons that open a popup are left out, as they do not change the height of the content.
  const button = target instanceof Element && target.closest('[aria-expanded]:not([aria-haspopup])');
  const content = scroller.firstElementChild;
  if (!button || !content) return;
  // Measured in the capture phase, before the button's own handler changes anything.
  const { top } = button.getBoundingClientRect();
  // Scrolls by as much as the button has moved: if it was at 300 and is now at 260, the scroll
  // position changes by -40, which puts it back at 300.
  const observer = new ResizeObserver(() => {
    scroller.scrollTop += button.getBoundingClientRect().top - top;
  });
  observer.observe(content);
  setTimeout(() => observer.disconnect(), HOLD_MS);
}

/** The latest entries come first; the older ones when they are scrolled to or looked for. */
function useFirstShown(count: number, wanted: number): { start: number; showMore: () => void } {
  // The start is the index of the first entry drawn: 30 entries begin at 22. The count is the one
  // for which that start was worked out.
  const [shown, setShown] = useState({ count, start: Math.max(0, count - FIRST_ENTRIES) });
  // The range is adjusted while rendering. From 2 to 50 entries is a jump and starts afresh at 42;
  // from 30 to 31 leaves the start at 22. If the count falls from 30 to 5 the start becomes 4, so
  // the last entry is still drawn.
  let next = shown;
  // The transcript has come, after some events of the running turn.
  if (count > shown.count + FIRST_ENTRIES) next = { count, start: Math.max(0, count - FIRST_ENTRIES) };
  else if (count !== shown.count) next = { count, start: Math.min(shown.start, Math.max(0, count - 1)) };
  // Everything from the wanted entry on is drawn, without a gap before the latest ones.
  if (wanted !== -1 && wanted < next.start) next = { ...next, start: wanted };
  // Setting state during the render makes React repeat it at once. It ends there, as the stored
  // count and start then fit and the object stays the same.
  if (next !== shown) setShown(next);
  const showMore = useCallback(() => {
    // As a transition the older entries do not hold up typing or scrolling. From 22 the start goes
    // to 2 and then to 0.
    startTransition(() => setShown((known) => ({ ...known, start: Math.max(0, known.start - MORE_ENTRIES) })));
  }, []);
  return { start: next.start, showMore };
}

function EarlierEntries({ count, onReach }: { count: number; onReach: () => void }) {
  const t = useT();
  const element = useRef<HTMLParagraphElement>(null);
  useEffect(() => {
    if (!element.current) return;
    // The margin reports the marker while it is still 800 pixels away. An observer also reports
    // once when it starts, so batches follow each other until the marker is out of reach or
    // nothing is left.
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && onReach(), {
      root: element.current.closest('.transcript'),
      rootMargin: '800px',
    });
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [onReach]);
  return (
    <p ref={element} className="earlier">
      {t('chat.scrollUpForEarlier', { count })}
    </p>
  );
}

interface SearchMatchFrameProps {
  turnKey: string;
  registerRef: (key: string, element: HTMLElement | null) => void;
  isCurrentMatch: boolean;
  isAnyMatch: boolean;
  children: ReactNode;
}

function SearchMatchFrame({ turnKey, registerRef, isCurrentMatch, isAnyMatch, children }: SearchMatchFrameProps) {
  // React calls this with null when the frame goes, which takes the entry out of the map.
  const ref = useCallback((element: HTMLElement | null) => registerRef(turnKey, element), [turnKey, registerRef]);
  return (
    <div ref={ref} className="turn" data-match={isCurrentMatch ? 'current' : isAnyMatch ? 'other' : undefined}>
      {children}
    </div>
  );
}

interface MessageProps {
  type: 'user' | 'sign-in' | 'notice';
  message: WindowMessage;
  handlers: TurnHandlers;
}

/**
 * Draws the types that the transcript has no card for. The memo spares messages that have not
 * changed while an answer grows.
 */
const Message = memo(function Message({ type, message, handlers }: MessageProps) {
  const t = useT();
  if (type === 'user') return <MessageBubble message={message} handlers={handlers} />;
  if (type === 'sign-in') return <SignInNotice message={message} />;
  const { content, statusType, infoLevel = 'info' } = message;
  // Only a plain success becomes a divider; the same status with another level falls through to
  // the notice box and shows its text.
  if (statusType === 'compaction_complete' && infoLevel === 'info') {
    return (
      <p className="divider">
        <Layers className="icon-small" />
        {t('chat.conversationCompacted')}
      </p>
    );
  }
  // The stored content is a fixed marker here, which is translated only when it is drawn.
  const text = content === RESPONSE_INTERRUPTED ? t('chat.responseInterrupted') : content;
  return <NoticeBox type={infoLevel} text={text} onUrlClick={handlers.onUrlClick} />;
});

function WaitingIndicator() {
  const t = useT();
  return (
    <div className="progress tone-info" role="status" data-search-exclude="true">
      <CirclePause />
      {t('session.runState.needsYou')}
      <Elapsed since={undefined} />
    </div>
  );
}

/**
 * Queued messages do not count, as they have not started a turn: with one sent at 1000 and another
 * queued at 5000 the time runs from 1000. Undefined leaves the indicator to count from when it
 * first showed.
 */
function findTurnStart({ messages }: WindowSession): number | undefined {
  return messages.findLast(({ role, isQueued }) => role === 'user' && !isQueued)?.timestamp;
}
