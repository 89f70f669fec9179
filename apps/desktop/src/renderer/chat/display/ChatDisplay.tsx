/*
 * Draws one session from loading to conversation and connects its parts. The loaded session
 * decides between a header with a loading, failed or gone panel and the full conversation; there,
 * messages become transcript entries, pending notes and at most one open question. Composer and
 * plan card send through the same wrapper, which also scrolls the transcript. Retrying and
 * compacting from an error notice go to the chat actions directly. Much of it is memoized because
 * `messages` changes while an answer streams in, and the composer should not follow each change.
 */
import { useAtomValue, useStore } from 'jotai';
import { type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { authRequestsAtomFamily, permissionRequestsAtomFamily } from '../../app/session/atoms.ts';
import { useAppShell } from '../../app/session/shell-context.ts';
import { endSessionSwitch } from '../../app/session/switch-timing.ts';
import type { WindowSession } from '../../app/session/types.ts';
import { useServerChannels } from '../../app/shell/channels.ts';
import { useFocusZone } from '../../ui/focus/FocusZoneProvider.tsx';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { EmptyPanel, Skeleton, useSkeleton } from '../../ui/kit/Surface.tsx';
import { toast } from '../../ui/toast/toast.ts';
import { describeRequest } from '../cards/describe-request.ts';
import type { Interaction, InteractionResponse } from '../cards/types.ts';
import { Composer } from '../composer/Composer.tsx';
import { addToDraft } from '../composer/drafts.ts';
import type { FollowUpItem } from '../composer/FollowUpChips.tsx';
import { focusComposer } from '../composer/focus-input.ts';
import { createTranscriptBuilder } from '../turns/transcript-entries.ts';
import { findPendingFollowUps, type PendingFollowUp } from './follow-ups.ts';
import { PanelHeader } from './PanelHeader.tsx';
import { SessionHeader } from './SessionHeader.tsx';
import { SourceSuggestionChips } from './SourceSuggestionChips.tsx';
import { getSuggestions, getSuggestionText } from './suggestions.ts';
import { Transcript } from './Transcript.tsx';
import { transcriptSearchAtom } from './transcript-search.ts';
import { useChatActions } from './use-chat-actions.ts';
import { useLoadedSession } from './use-loaded-session.ts';

export interface ChatDisplayProps {
  sessionId: string;
  /** The button of the session's menu, for the header. */
  menu?: ReactNode;
}

/** The conversation of one session: header, transcript and composer. Fills its panel. */
export function ChatDisplay({ sessionId, menu }: ChatDisplayProps) {
  const zone = useFocusZone<HTMLDivElement>('chat', () => focusComposer(sessionId));
  // The key gives each session a view of its own: the kept error, the transcript builder and the
  // scroll position of one session do not reach the next.
  return (
    <div ref={zone} className="chat" tabIndex={-1}>
      <SessionView key={sessionId} sessionId={sessionId} menu={menu} />
    </div>
  );
}

function SessionView({ sessionId, menu }: ChatDisplayProps) {
  const { session, state, isGone, retry } = useLoadedSession(sessionId);
  // The failure stays in view while its way out is tried.
  const [retriedError, setRetriedError] = useState<string | null>(null);
  // A fresh error wins. While a retry loads, `state.error` is null and the copy from the click
  // stands in; when loading ends without an error, the copy no longer counts and the conversation
  // appears.
  const error = state.error ?? (state.messagesLoading ? retriedError : null);
  // An error covers the conversation even when the session itself is known, as its messages may be
  // what failed to load. The header can then still show the session and its menu.
  if (!session || error !== null) {
    return (
      <>
        {session ? <SessionHeader session={session} menu={menu} /> : <PanelHeader />}
        {isGone ? (
          <Gone />
        ) : error === null ? (
          <LoadingTranscript isLoading />
        ) : (
          <LoadFailure
            error={error}
            isRetrying={state.error === null}
            onRetry={() => {
              // Copied before `retry`, since the view needs the old text once loading has taken
              // the place of the error.
              setRetriedError(state.error);
              retry();
            }}
          />
        )}
      </>
    );
  }
  return (
    <>
      <SessionHeader session={session} menu={menu} />
      <Conversation session={session} isLoading={state.messagesLoading} />
    </>
  );
}

function Conversation({ session, isLoading }: { session: WindowSession; isLoading: boolean }) {
  const { id, messages, isProcessing } = session;
  const actions = useChatActions(id);
  const interaction = useInteraction(session);
  const query = useAtomValue(transcriptSearchAtom);
  const scroller = useRef<HTMLDivElement>(null);
  // React calls the function once, on mount, and keeps the builder it returns, so one builder
  // serves this conversation through all its drawings. Calling it in the body would make a new one
  // each time and defeat the memo below.
  const [buildEntries] = useState(createTranscriptBuilder);
  const entries = useMemo(() => buildEntries({ messages, isProcessing }), [buildEntries, messages, isProcessing]);
  const followUps = useMemo(() => findPendingFollowUps(messages), [messages]);

  useEffect(() => {
    // The switch counts as ended in the first frame after loading, not when the data arrives.
    // Leaving the session or loading again before that frame cancels the call.
    if (isLoading) return;
    const frame = requestAnimationFrame(() => endSessionSwitch(id));
    return () => cancelAnimationFrame(frame);
  }, [id, isLoading]);

  // The same as long as they can be: the composer must not be drawn anew for every word of an answer.
  const notes = useMemo(() => (followUps.length > 0 ? followUps.map(toFollowUpItem) : undefined), [followUps]);
  // Does nothing while no question is open. It changes with the question, so an answer goes to the
  // one that was on display.
  const respond = useCallback(
    (response: InteractionResponse) => interaction && void actions.respond(interaction, response),
    [actions, interaction],
  );
  const { send } = actions;
  const sendAndFollow = useCallback<typeof send>(
    (...message) => {
      // The promise is handed back as it is, so that a failure reaches the sender: the composer
      // puts its draft back, the plan card shows a toast. Scrolling does not wait for it, and is
      // skipped where no transcript is mounted yet, as in a new chat.
      const sent = send(...message);
      // At once: what arrives while it glides there would keep it from the end.
      requestAnimationFrame(() => scroller.current?.scrollTo({ top: 0 }));
      return sent;
    },
    [send],
  );
  // A turn that runs shows the transcript even before it has entries; messages that yield no
  // entries are told apart from a chat that has none. The composer stands outside this choice and
  // stays mounted while the part above it changes.
  return (
    <>
      {isLoading ? (
        <LoadingTranscript isLoading />
      ) : entries.length > 0 || isProcessing ? (
        <Transcript
          session={session}
          entries={entries}
          handlers={actions.handlers}
          query={query}
          isWaitingForUser={interaction !== undefined}
          acceptance={{
            session,
            hasFollowUps: followUps.length > 0,
            // The options come last and win over the default: an accepted plan can ask for the
            // notes to go along, while its `/compact`, sent without options, leaves them pending.
            onSend: (text, options) => sendAndFollow(text, undefined, { withFollowUps: false, ...options }),
          }}
          // Both buttons go with the click, and would take the focus along.
          onRetry={() => {
            focusComposer(id);
            void actions.retry();
          }}
          onCompact={() => {
            focusComposer(id);
            // Nothing waits for this send, so its failure has to be shown here.
            void send('/compact', undefined, { withFollowUps: false }).catch(toast.failure);
          }}
          scroller={scroller}
        />
      ) : messages.length > 0 ? (
        <NothingToShow />
      ) : (
        <NewChat sessionId={id} />
      )}
      <Composer
        sessionId={id}
        structuredInput={interaction}
        onStructuredResponse={respond}
        onSubmit={sendAndFollow}
        followUps={notes}
      />
    </>
  );
}

function toFollowUpItem({ annotationId, quote, note }: PendingFollowUp): FollowUpItem {
  return { id: annotationId, selectedText: quote, noteLabel: note };
}

/** What the agent has asked first. */
function useInteraction({ id, messages }: WindowSession): Interaction | undefined {
  // The first of each queue, or undefined when it is empty; the others wait until it is gone.
  const [permission] = useAtomValue(permissionRequestsAtomFamily(id));
  const [signIn] = useAtomValue(authRequestsAtomFamily(id));
  // Worked out outside the memo, because `messages` changes with each streamed piece. As long as
  // the description compares equal, the memo below returns the same object and the composer is
  // left alone.
  const description = permission && describeRequest(permission, messages);
  return useMemo(() => {
    // Permissions go before sign-ins, so a sign-in waits while any permission is open. An admin
    // approval passes its request on unchanged; other permissions get the description added, or an
    // empty one.
    if (permission?.type === 'admin_approval') return { type: permission.type, data: permission };
    if (permission) return { type: 'permission', data: { ...permission, description: description ?? '' } };
    return signIn && { type: 'credential', data: signIn };
  }, [permission, description, signIn]);
}

function NewChat({ sessionId }: { sessionId: string }) {
  const t = useT();
  const store = useStore();
  const sources = useAppShell()?.sources ?? [];
  const hasSources = useServerChannels()('sources:get');
  return (
    <div className="welcome">
      <h2>{t('chat.newChatTitle')}</h2>
      <p>{t('chat.newChatSubtitle')}</p>
      <SourceSuggestionChips
        suggestions={getSuggestions(sources, { canConnect: hasSources })}
        onSelect={(suggestion) => {
          // The suggestion goes into the draft for the user to complete, and nothing is sent. The
          // focus moves without waiting for the draft.
          void addToDraft(store.get, store.set, sessionId, getSuggestionText(suggestion));
          focusComposer(sessionId);
        }}
      />
    </div>
  );
}

function LoadingTranscript({ isLoading }: { isLoading: boolean }) {
  const t = useT();
  // The hook decides when the bars appear; the status element around them is there from the start,
  // with its label for screen readers.
  const isShown = useSkeleton(isLoading);
  return (
    <div className="transcript-loading" role="status" aria-label={t('common.loading')}>
      {isShown &&
        [0, 1].map((index) => (
          <div key={index} className="contents">
            <Skeleton className="skeleton-bubble" width={index === 0 ? '45%' : '60%'} />
            <div className="grid gap-2">
              <Skeleton width="90%" />
              <Skeleton />
              <Skeleton width="70%" />
            </div>
          </div>
        ))}
    </div>
  );
}

interface LoadFailureProps {
  error: string;
  /**
   * Locks the button, so a second retry cannot start while one is running.
   */
  isRetrying: boolean;
  onRetry: () => void;
}

function LoadFailure({ error, isRetrying, onRetry }: LoadFailureProps) {
  const t = useT();
  return (
    <EmptyPanel
      title={t('chat.failedToLoadConversation')}
      description={error}
      action={
        <Button disabled={isRetrying} onClick={onRetry}>
          {t(isRetrying ? 'common.retrying' : 'common.retry')}
        </Button>
      }
    />
  );
}

function Gone() {
  const t = useT();
  return <EmptyPanel title={t('chat.sessionNoLongerExists')} />;
}

function NothingToShow() {
  const t = useT();
  return <EmptyPanel title={t('chat.noRenderableMessages')} description={t('chat.noRenderableMessagesHint')} />;
}
