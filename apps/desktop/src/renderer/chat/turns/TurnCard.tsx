/*
 * Renders one turn of the agent as a work log of its steps with the answer below. While the answer
 * is not readable yet, a remark of the agent takes its place and is left out of the steps. Steps,
 * menu and answer buttons all set one shared state, which names what is open, and a single overlay
 * is drawn from it. Whether the log is expanded is up to the parent, which is told of each toggle.
 */
import { Ellipsis, FileDiff, FileText } from 'lucide-react';
import { memo, useMemo, useState } from 'react';
import { useCopy } from '../../markdown/overlays/use-copy.ts';
import { StreamingMarkdown } from '../../markdown/StreamingMarkdown.tsx';
import { DocumentOverlay } from '../../markdown/viewers/DocumentOverlay.tsx';
import { GenericPreviewOverlay } from '../../markdown/viewers/GenericPreviewOverlay.tsx';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { Menu, MenuItem } from '../../ui/kit/Menu.tsx';
import { AnswerActions } from './AnswerActions.tsx';
import { groupSubagentActivities } from './activities.ts';
import { findReadImage } from './activity-sections.ts';
import { FileChangesOverlay } from './FileChangesOverlay.tsx';
import { extractFileChanges } from './file-changes.ts';
import { useIsReadable } from './stream-buffer.ts';
import { ToolActivityView } from './ToolActivityView.tsx';
import { buildTurnDetailsMarkdown } from './turn-details.ts';
import type { AssistantTurn, TurnActivity } from './types.ts';
import { WorkLog } from './WorkLog.tsx';
import { computeWorkLogPreview } from './work-log-preview.ts';

/** For links, files and branches; the same functions for all turns. */
export interface TurnHandlers {
  onUrlClick: (url: string) => void;
  onFileClick: (path: string) => void;
  /** Starts another session that knows the conversation up to the message. */
  onBranch?: ((messageId: string, options: { newPanel: boolean }) => void) | undefined;
}

/**
 * The card is memoized, so these are compared by identity: a new handlers object or a new set of
 * ids on each render would make all cards render again.
 */
export interface TurnCardProps {
  turn: AssistantTurn;
  isExpanded: boolean;
  /**
   * Gets the state that is wanted next, not the present one, along with the key of the turn.
   */
  onToggle: (turnKey: string, isExpanded: boolean) => void;
  /** Ids of calls that launched a sub-agent. */
  expandedActivityGroups: ReadonlySet<string>;
  onExpandedActivityGroupsChange: (ids: ReadonlySet<string>) => void;
  sessionFolderPath?: string | undefined;
  handlers: TurnHandlers;
}

/** What the turn shows above the chat: a step by its id, or the turn as a whole. */
type Opened = { type: 'activity'; id: string } | { type: 'answer' | 'source' | 'changes' | 'details' };

/** One answer of the agent: what it did, and what it says. */
export const TurnCard = memo(function TurnCard(props: TurnCardProps) {
  const { turn, isExpanded, onToggle, sessionFolderPath, handlers } = props;
  const { activities, todos, response, isLive } = turn;
  // Its texts follow the language.
  const t = useT();
  // Holds the id of a step and not the step itself, so an open overlay shows the newest data while
  // a call is still running. With one value, opening something replaces what was open.
  const [opened, setOpened] = useState<Opened | null>(null);
  const isReadable = useIsReadable(response);
  // Until there is an answer, the last word of the agent stands in its place.
  const remark = isReadable ? undefined : activities.findLast(({ type, parentId }) => type !== 'tool' && !parentId);
  // Compared by identity, so just the one remark shown below is left out; without a remark all
  // activities stay. A turn whose only activity is the remark has no steps and hence no work log.
  const steps = useMemo(() => activities.filter((activity) => activity !== remark), [activities, remark]);
  const groupedSteps = useMemo(() => groupSubagentActivities(steps), [steps]);
  // The log's count prefers these: three calls and two remarks count as 3, while two remarks
  // without a call count as 2.
  const tools = useMemo(() => steps.filter(({ type }) => type === 'tool'), [steps]);
  // What the agent says below its steps need not head them too.
  const state = { isLive, hasResponseText: isReadable, isComplete: !isLive || remark !== undefined };
  // With neither a readable answer nor a remark this is undefined, and the answer block is left
  // out.
  const text = isReadable ? response?.text : remark?.content;
  return (
    <>
      {steps.length > 0 && (
        <WorkLog
          // Words alone are steps as well.
          activityCount={tools.length || steps.length}
          preview={computeWorkLogPreview(steps, state)}
          failedCount={tools.filter(({ status }) => status === 'error').length}
          isExpanded={isExpanded}
          onToggle={() => onToggle(turn.key, !isExpanded)}
          actionsMenu={<TurnMenu tools={tools} onOpen={setOpened} />}
          todos={todos}
          activities={steps}
          groupedActivities={groupedSteps}
          expandedActivityGroups={props.expandedActivityGroups}
          onExpandedActivityGroupsChange={props.onExpandedActivityGroupsChange}
          onOpenActivityDetails={(activity) => {
            // A step that read an image opens the image itself through the file handler, and no
            // overlay is set. Other steps open their details here.
            const image = findReadImage(activity);
            if (image && handlers.onFileClick) handlers.onFileClick(image);
            else setOpened({ type: 'activity', id: activity.id });
          }}
          sessionFolderPath={sessionFolderPath}
          thinkingLabel={response && !isReadable ? t('turnCard.preparingResponse') : undefined}
          animateInserts={isLive}
        />
      )}
      {text && (
        <div className="answer">
          <div data-search-root="response">
            <StreamingMarkdown
              content={text}
              isStreaming={isReadable && response?.isStreaming === true}
              mode="minimal"
              onUrlClick={handlers.onUrlClick}
              onFileClick={handlers.onFileClick}
            />
          </div>
          {response && isReadable && !response.isStreaming && (
            <ResponseActions text={text} messageId={response.messageId} onOpen={setOpened} handlers={handlers} />
          )}
        </div>
      )}
      {opened && <TurnOverlay turn={turn} opened={opened} onClose={() => setOpened(null)} handlers={handlers} />}
    </>
  );
});

interface ResponseActionsProps {
  text: string;
  messageId: string;
  onOpen: (opened: Opened) => void;
  handlers: TurnHandlers;
}

/**
 * Rendered only once the answer is readable and no longer streaming, so what gets copied is the
 * finished text. Without a branch handler none is passed on, which hides the branch menu.
 */
function ResponseActions({ text, messageId, onOpen, handlers: { onBranch } }: ResponseActionsProps) {
  const { isCopied, copy } = useCopy();
  return (
    <AnswerActions
      copied={isCopied}
      onCopy={() => copy(text)}
      onPopOut={() => onOpen({ type: 'source' })}
      onViewFullscreen={() => onOpen({ type: 'answer' })}
      onBranch={onBranch && ((options) => onBranch(messageId, options))}
    />
  );
}

function TurnMenu({ tools, onOpen }: { tools: readonly TurnActivity[]; onOpen: (opened: Opened) => void }) {
  const t = useT();
  // Goes by the exact tool names, so changes made by a tool of another name do not bring up this
  // item. The turn's details are offered in any case.
  const hasChanges = tools.some(({ toolName }) => toolName === 'Edit' || toolName === 'Write');
  return (
    <Menu
      align="end"
      trigger={
        <IconButton isSmall label={t('turnCard.moreActions')}>
          <Ellipsis />
        </IconButton>
      }
    >
      {hasChanges && (
        <MenuItem icon={<FileDiff />} onSelect={() => onOpen({ type: 'changes' })}>
          {t('chat.viewFileChanges')}
        </MenuItem>
      )}
      <MenuItem icon={<FileText />} onSelect={() => onOpen({ type: 'details' })}>
        {t('chat.viewTurnDetails')}
      </MenuItem>
    </Menu>
  );
}

interface TurnOverlayProps {
  turn: AssistantTurn;
  opened: Opened;
  onClose: () => void;
  handlers: TurnHandlers;
}

/**
 * Turns what was opened into its overlay. The content is derived from the current turn on each
 * render, so an overlay opened during a live turn keeps up with it.
 */
function TurnOverlay({ turn, opened, onClose, handlers }: TurnOverlayProps) {
  const t = useT();
  const { activities, response, isLive } = turn;
  const text = response?.text ?? '';
  const common = { isOpen: true, onClose };
  // Documents can contain links and file paths, so they get the turn's handlers under the names
  // the overlay expects.
  const document = { ...common, onOpenUrl: handlers.onUrlClick, onOpenFile: handlers.onFileClick };
  switch (opened.type) {
    case 'activity': {
      // If the turn no longer holds the step, nothing is rendered.
      const activity = activities.find(({ id }) => id === opened.id);
      return activity && <ToolActivityView activity={activity} onClose={onClose} />;
    }
    case 'answer':
      return <DocumentOverlay {...document} content={text} variant="response" />;
    case 'source':
      return (
        <GenericPreviewOverlay {...common} content={text} language="markdown" title={t('turnCard.viewAsMarkdown')} />
      );
    case 'changes':
      // Searches all activities of the turn, so edits from several calls end up in one overlay.
      return <FileChangesOverlay changes={extractFileChanges(activities)} onClose={onClose} />;
    case 'details': {
      // The first activity with an intent that is not empty speaks for the whole turn.
      const intent = activities.find((activity) => activity.intent)?.intent;
      // Completeness depends on the live flag alone here, unlike in the work log's preview, where
      // a remark below the steps counts as complete too.
      const content = buildTurnDetailsMarkdown({ intent, isComplete: !isLive, activities, response });
      return <DocumentOverlay {...document} content={content} />;
    }
  }
}
