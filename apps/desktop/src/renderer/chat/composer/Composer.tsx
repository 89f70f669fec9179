/*
 * Renders the foot of a session's chat, where the user either writes a message or answers a
 * question of the agent. The outer component waits for the app shell and the session's fields,
 * then mounts the inner one, which collects draft, options, model, folder and interrupt state from
 * hooks and hands it down as props. Menus, pickers and the text field therefore read the same
 * values, and edits travel back through those hooks, the shell or session commands. A written
 * message goes from the field through `useSend` to `onSubmit`; commands such as compaction go
 * straight to the shell instead.
 */
import { Folder, Square } from 'lucide-react';
import { memo, useContext, useEffect, useMemo, useRef, useState } from 'react';
import { getSessionStatus } from '../../app/labels/status-name.ts';
import { NavigationContext } from '../../app/navigation/context.ts';
import { getNextPermissionMode } from '../../app/session/permission-cycle.ts';
import { runSessionCommand } from '../../app/session/run-command.ts';
import { useSessionOptions } from '../../app/session/session-options.ts';
import { type AppShellState, type MessageExtras, useAppShell } from '../../app/session/shell-context.ts';
import { useStoredWorkspaceSettings } from '../../app/session/workspaces.ts';
import { useServerChannels } from '../../app/shell/channels.ts';
import { useActionHandler } from '../../ui/hotkeys/HotkeyProvider.tsx';
import { useT } from '../../ui/i18n.ts';
import { Button, IconButton } from '../../ui/kit/Button.tsx';
import { MenuItem, MenuSeparator } from '../../ui/kit/Menu.tsx';
import { isMac } from '../../ui/platform.ts';
import { toast } from '../../ui/toast/toast.ts';
import { InteractionCard } from '../cards/InteractionCard.tsx';
import type { Interaction, InteractionResponse } from '../cards/types.ts';
import { ChatInput } from './ChatInput.tsx';
import { ComposerOverlays } from './ComposerOverlays.tsx';
import { ContextUsageBadge } from './ContextUsageBadge.tsx';
import type { ConsoleSnippet } from './console-command.ts';
import { getContextUsage, getContextUsageLabels } from './context-usage.ts';
import { EMPTY_DRAFT, useDraft } from './drafts.ts';
import { FollowUpChips, type FollowUpItem } from './FollowUpChips.tsx';
import { focusComposer } from './focus-input.ts';
import { InputErrorBoundary } from './InputErrorBoundary.tsx';
import { KeyHints } from './KeyHints.tsx';
import { ModelPicker, saveImageSupport } from './ModelPicker.tsx';
import { MoreMenu } from './MoreMenu.tsx';
import { canToggleImages } from './model-choice.ts';
import { PermissionModePicker } from './PermissionModePicker.tsx';
import { RunCommandChip } from './RunCommandChip.tsx';
import { SourceSelector } from './SourceSelector.tsx';
import { useComposerMenu } from './use-composer-menu.tsx';
import { useInputSettings } from './use-input-settings.ts';
import { useInterrupt } from './use-interrupt.ts';
import { useSessionModel } from './use-model.ts';
import { usePendingPlan } from './use-pending-plan.ts';
import { useSend } from './use-send.ts';
import { type SessionFields, useSessionFields } from './use-session-fields.ts';
import { useWorkingDirectory } from './use-working-directory.ts';
import { WorkingDirectoryPicker } from './WorkingDirectoryPicker.tsx';

export interface ComposerProps {
  sessionId: string;
  /** No tray and no hints; follows the window when absent. */
  compactMode?: boolean | undefined;
  /** A question of the agent. Its card takes the place of the text field; the draft stays. */
  structuredInput?: Interaction | undefined;
  /**
   * Optional: without it the card still shows, but an answer given on it goes nowhere.
   */
  onStructuredResponse?: ((response: InteractionResponse) => void) | undefined;
  /**
   * Attachments come with their copies in the session's folder. Rejects when the server did not take the message: it
   * then returns to the field.
   */
  onSubmit: (text: string, message: MessageExtras) => Promise<void>;
  /** Notes on earlier answers that go with the next message. */
  followUps?: readonly FollowUpItem[] | undefined;
  onFollowUpClick?: ((item: FollowUpItem, anchor: { x: number; y: number }) => void) | undefined;
  onFollowUpIndexClick?: ((item: FollowUpItem) => void) | undefined;
  /** Offers to run a pasted command in the background. */
  onRunCommand?: ((command: string) => void) | undefined;
}

/** The foot of a session's chat: how the agent works, the message being written, and the keys that help with it. */
export const Composer = memo(function Composer(props: ComposerProps) {
  const shell = useAppShell();
  const session = useSessionFields(props.sessionId);
  // Both hooks above must run on every render, so the early return comes after them. Past this
  // point shell and session are known to exist, which lets the inner component call its many hooks
  // without conditions.
  if (!shell || !session) return null;
  // The key remounts the inner component when the session changes. Its local state, such as the
  // pasted snippet, the open folder picker and the last kind of input, then starts afresh instead
  // of leaking from one session into the next.
  return <SessionComposer key={props.sessionId} {...props} shell={shell} session={session} />;
});

function SessionComposer(props: ComposerProps & { shell: AppShellState; session: SessionFields }) {
  const { sessionId, shell, session, structuredInput, onSubmit, followUps = [] } = props;
  const { isNew, isProcessing, workingDirectory, sessionFolderPath, enabledSourceSlugs = [] } = session;
  const { skills, sources, llmConnections } = shell;
  // The shell's active workspace wins; the session's own is the fallback while none is active.
  // Stored defaults, mentions, the folder and the source selector all depend on this one id.
  const workspaceId = shell.activeWorkspaceId ?? session.workspaceId;
  // With `??`, an explicit `false` keeps the full layout even when the window is compact; only an
  // absent prop follows the shell.
  const isCompact = props.compactMode ?? shell.isCompactMode;
  const t = useT();
  // Can be empty, in which case the notice about a missing model appears without its button to the
  // settings.
  const navigation = useContext(NavigationContext);
  const root = useRef<HTMLDivElement>(null);
  const settings = useInputSettings();
  // The hook returns a lookup function, called here at once. The source selector is left out when
  // the server does not offer this channel.
  const hasSources = useServerChannels()('sources:get');
  const { options, setPermissionMode, setOption } = useSessionOptions(sessionId);
  const { permissionMode } = options;
  const [defaults] = useStoredWorkspaceSettings(workspaceId);
  const model = useSessionModel(session, llmConnections, defaults);
  // Held here and not in the text field, because the field is unmounted while a question card is
  // shown. Text and attachments are still there when it mounts again.
  const draft = useDraft(sessionId);
  const { text, attachments } = draft.draft;
  // Memoised because both `useSend` and the field receive it: a literal would be a new object on
  // every render and look like a change even when skills, sources and workspace are the same.
  const mentionables = useMemo(() => ({ skills, sources, workspaceId }), [skills, sources, workspaceId]);
  // The field's own submit callback passes no arguments, since `send` takes the text and
  // attachments from the draft given here. The same draft object must therefore serve both the
  // field and this hook.
  const { send, storingCount } = useSend({ sessionId, draft, mentionables, onSubmit });
  const interrupt = useInterrupt(sessionId, isProcessing);
  // Set when the field reports a pasted command, cleared on dismissal. Without `onRunCommand` the
  // field gets no paste handler, so this stays undefined and no chip appears.
  const [snippet, setSnippet] = useState<ConsoleSnippet>();
  // Lives up here because in the compact layout the picker is opened from an entry of the "more"
  // menu, which sits in another part of the tree.
  const [isFolderOpen, setFolderOpen] = useState(false);

  // One directory object serves the picker, the composer menu and the compact menu entry, so they
  // agree on the current folder. A change is sent as a session command and no local copy is set;
  // the new folder shows once it arrives in the session's fields.
  const directory = useWorkingDirectory({
    workingDirectory,
    onWorkingDirectoryChange: (dir) => runSessionCommand(sessionId, { type: 'updateWorkingDirectory', dir }),
    sessionFolderPath,
    workspaceId,
  });
  const isCompacting = session.currentStatus?.statusType === 'compacting';
  // Computed once for two readers: the badge, and the usage line in the model picker, which is
  // left out for a new session. The model id is undefined while no model is resolved.
  const usage = getContextUsage(session.tokenUsage, { model: model.current?.modelId, isCompacting });
  const usageLabels = getContextUsageLabels(usage);
  // Without the notes that go with a message.
  const sendCommand = (message: string) => shell.onSendMessage(sessionId, message);
  // Compaction is an ordinary message with a command as its text. A failed send ends in a toast
  // here, because the callers expect no promise and could not handle a rejection.
  const compact = () => void sendCommand('/compact').catch(toast.failure);
  // A new or busy session gets no `onCompact`, so the menu has nothing to call. The usage badge is
  // given `compact` in every case and checks `isProcessing` itself; keep both guards when changing
  // either one.
  const menu = useComposerMenu({
    permissionMode,
    onPermissionModeChange: setPermissionMode,
    onCompact: isNew || isProcessing ? undefined : compact,
    directory,
    labels: shell.labels,
    sessionLabels: session.labels ?? [],
    onLabelsChange: (labels) => shell.onSessionLabelsChange(sessionId, labels),
    statuses: shell.sessionStatuses,
    currentStatus: getSessionStatus(session),
    onStatusChange: (status) => shell.onSessionStatusChange(sessionId, status),
  });

  // Gets `sendCommand` and not `send`, so what it sends bypasses `onSubmit` and the handling of a
  // written message.
  usePendingPlan({
    sessionId,
    isProcessing,
    permissionMode,
    previousPermissionMode: session.previousPermissionMode,
    onPermissionModeChange: setPermissionMode,
    draft,
    send: sendCommand,
  });
  // `enabled` is a function because moving the focus does not re-render this component; a value
  // computed during render would go stale. It limits the shortcut to the composer that contains
  // the focused element, and yields false while the root is not mounted.
  useActionHandler(
    'chat.cyclePermissionMode',
    () => setPermissionMode(getNextPermissionMode(permissionMode, defaults?.cyclablePermissionModes, false)),
    { enabled: () => root.current?.contains(document.activeElement) ?? false },
  );

  const kind = structuredInput?.type ?? 'freeform';
  // Remembers the kind of the previous commit. It starts equal to `kind`, so the first run of the
  // effect below sees no change and moves no focus.
  const lastKind = useRef(kind);
  // Browsers fall back to the body when the focused element is removed, so a body focus right
  // after the card has left means that nobody else took it. If the user has moved on to another
  // control, the focus stays there. An effect runs after the commit, when the text field has
  // already replaced the card.
  useEffect(() => {
    // The card had the focus, and is gone.
    if (lastKind.current !== kind && kind === 'freeform' && document.activeElement === document.body) {
      focusComposer(sessionId);
    }
    // Must come after the comparison; set earlier, it would make the two kinds equal and the focus
    // would never return.
    lastKind.current = kind;
  }, [kind, sessionId]);

  // Built once and placed by layout: in the bar above the input normally, or among the submit
  // tools when compact. In the compact layout it therefore disappears together with the text field
  // while a card is shown.
  const modePicker = (
    <PermissionModePicker
      permissionMode={permissionMode}
      onPermissionModeChange={setPermissionMode}
      sessionId={sessionId}
      isCompact={isCompact}
    />
  );
  // Also placed by layout, but when compact it sits outside the text field's branch. `open` is
  // controlled, so the menu entry and the picker itself share `isFolderOpen`.
  const folderPicker = (
    <WorkingDirectoryPicker
      directory={directory}
      workingDirectory={workingDirectory}
      sessionId={sessionId}
      open={isFolderOpen}
      onOpenChange={setFolderOpen}
      isCompact={isCompact}
    />
  );
  const hasImages = attachments.some(({ type }) => type === 'image');
  const { current } = model;
  // The conditions are independent, so several notices can stack. The one about images needs a
  // resolved model that lacks image support and at least one attached image; its button appears
  // only where the connection lets that setting be changed.
  const header = (
    <>
      {model.isUnavailable && (
        <Notice title={t('chat.connectionUnavailable')}>{t('chat.connectionUnavailableDescription')}</Notice>
      )}
      {shell.isWithoutModel && (
        <Notice
          title={t('chat.noModel')}
          action={
            navigation && (
              <Button onClick={() => navigation.navigate('settings/ai')}>{t('onboarding.apiSetup.title')}</Button>
            )
          }
        >
          {t('chat.noModelDescription')}
        </Notice>
      )}
      {hasImages && current && !current.supportsImages && (
        <Notice
          action={
            canToggleImages(current.connection) && (
              <Button onClick={() => void saveImageSupport(current.connection, current.modelId, true)}>
                {t('chat.imageWarning.action')}
              </Button>
            )
          }
        >
          {t('chat.imageWarning.title', { modelName: current.name })}
        </Notice>
      )}
      <FollowUpChips
        items={followUps}
        animateLayout
        onItemClick={props.onFollowUpClick}
        onIndexClick={props.onFollowUpIndexClick}
      />
    </>
  );

  // `isCompact || undefined` removes the attribute in the full layout, where React would otherwise
  // write "false" and a bare attribute selector would still match. The bar offers its own stop
  // button only while a card is shown during processing, since the card replaces the field that
  // normally carries it. The boundary's reset key joins session and kind, as in `s1::freeform`, so
  // it changes whenever card and field swap.
  return (
    <div ref={root} className="composer-area" data-composer data-compact={isCompact || undefined}>
      {snippet && props.onRunCommand && (
        <RunCommandChip
          snippet={snippet}
          inputValue={text}
          onRun={props.onRunCommand}
          onInputChange={(next) => draft.change({ text: next })}
          onDismiss={() => setSnippet(undefined)}
        />
      )}
      <div className="composer">
        {!isCompact && (
          <div className="composer-bar">
            {folderPicker}
            <span className="fill" />
            {modePicker}
            {structuredInput && isProcessing && (
              <IconButton isSmall label={t('chat.stopResponse')} onClick={interrupt.stop}>
                <Square className="icon-tiny" fill="currentColor" />
              </IconButton>
            )}
          </div>
        )}
        <InputErrorBoundary
          sessionId={sessionId}
          resetKey={`${sessionId}::${kind}`}
          onClearDraft={() => draft.change(EMPTY_DRAFT)}
        >
          {structuredInput ? (
            <div className="composer-card">
              <InteractionCard
                interaction={structuredInput}
                onRespond={(response) => props.onStructuredResponse?.(response)}
              />
            </div>
          ) : (
            <ChatInput
              sessionId={sessionId}
              placeholder={isNew ? listNewChatHints(t) : t('chatInput.placeholder.typeMessage')}
              settings={settings}
              disabled={model.isUnavailable}
              isProcessing={isProcessing}
              autoFocus={isNew}
              inputValue={text}
              onInputChange={(next) => draft.change({ text: next })}
              attachments={attachments}
              onAttachmentsChange={(next) => draft.change({ attachments: next })}
              storingCount={storingCount}
              hasMore={followUps.length > 0}
              mentionables={mentionables}
              folder={workingDirectory || sessionFolderPath}
              getMenuSections={menu.getSections}
              onMenuSelect={menu.select}
              onSubmit={() => void send()}
              onStop={interrupt.stop}
              onCommandPaste={props.onRunCommand && setSnippet}
              header={header}
              tools={
                <>
                  {hasSources && (
                    <SourceSelector
                      sources={sources}
                      enabledSourceSlugs={enabledSourceSlugs}
                      onSourcesChange={(sourceSlugs) =>
                        runSessionCommand(sessionId, { type: 'setSources', sourceSlugs })
                      }
                      workspaceId={workspaceId}
                      sessionId={sessionId}
                      isCompact={isCompact}
                    />
                  )}
                  <MoreMenu>
                    {isCompact && (
                      <>
                        <MenuItem icon={<Folder />} onSelect={() => setFolderOpen(true)}>
                          {directory.name || t('chat.workInFolder')}
                        </MenuItem>
                        <MenuSeparator />
                      </>
                    )}
                  </MoreMenu>
                </>
              }
              submitTools={
                <>
                  <ContextUsageBadge
                    display={usage}
                    labels={usageLabels}
                    isProcessing={isProcessing}
                    onCompact={compact}
                  />
                  {isCompact && modePicker}
                  <ModelPicker
                    current={current}
                    connections={model.connections}
                    onModelChange={model.change}
                    thinkingLevel={options.thinkingLevel ?? model.defaultThinkingLevel}
                    onThinkingLevelChange={(level) => setOption('thinkingLevel', level)}
                    contextUsage={
                      usage.visible && !isNew && [usageLabels.usage, usageLabels.percent].filter(Boolean).join(' · ')
                    }
                    sessionId={sessionId}
                  />
                </>
              }
            />
          )}
        </InputErrorBoundary>
        {isCompact && folderPicker}
        <ComposerOverlays showEscapeOverlay={interrupt.isPending} sessionId={sessionId} />
      </div>
      {!isCompact && <KeyHints sendKey={settings.sendKey} isEmpty={structuredInput !== undefined} />}
    </div>
  );
}

/**
 * `action` may be null or false, as the `&&` expressions of the callers produce; React renders
 * nothing for those.
 */
function Notice({ title, action, children }: { title?: string; action?: React.ReactNode; children: React.ReactNode }) {
  return (
    <div className="composer-notice" role="status">
      <span className="fill">
        {title && <b className="block">{title}</b>}
        {children}
      </span>
      {action}
    </div>
  );
}

/** What an empty chat teaches while it waits. */
function listNewChatHints(t: ReturnType<typeof useT>): string[] {
  // Goes into the last two hints only, as the modifier of their shortcuts. The list is used for a
  // new session; later the field gets a single string.
  const key = isMac ? '⌘' : 'Ctrl';
  return [
    t('chatInput.placeholder.workOn'),
    t('chatInput.placeholder.mention'),
    t('chatInput.placeholder.labels'),
    t('chatInput.placeholder.newLine'),
    t('chatInput.placeholder.shiftTab'),
    t('chatInput.placeholder.sidebar', { key }),
    t('chatInput.placeholder.focusMode', { key }),
  ];
}
