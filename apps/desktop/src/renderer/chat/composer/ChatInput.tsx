/*
 * Joins a rich text field, file attachments, an inline menu and the send or stop button into one
 * form. Text and attachments belong to the parent: a change goes out through the callbacks and
 * comes back as props, while the form itself keeps transient state such as the drop highlight. An
 * edit also updates the inline menu, whose choice is written back into the text through the
 * field's handle. The Enter key and the form's submit event meet in one send function, which
 * guards the parent's onSubmit.
 */
import { Paperclip } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useCallback, useEffect, useRef, useState } from 'react';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { useLayerStack } from '../../ui/layers/LayerStackProvider.tsx';
import { AttachmentStrip } from './AttachmentStrip.tsx';
import type { ComposerAttachment } from './attachments.ts';
import { type ConsoleSnippet, detectConsoleCommand } from './console-command.ts';
import { hasTouchInput, isPassedInList, useFocusRequests } from './focus-input.ts';
import { InlineMenu } from './InlineMenu.tsx';
import { type InlineTrigger, removeTrigger, replaceTrigger } from './inline-trigger.ts';
import type { Mentionables } from './mentions.ts';
import type { MenuEntry, MenuSection } from './menu-search.ts';
import { Placeholder } from './Placeholder.tsx';
import { RichTextInput, type RichTextInputHandle } from './RichTextInput.tsx';
import { SendStopButton } from './SendStopButton.tsx';
import type { TextStep } from './text-history.ts';
import { useAttachments } from './use-attachments.ts';
import { useHeightBudget } from './use-height-budget.ts';
import { useInlineMenu } from './use-inline-menu.ts';
import type { InputSettings } from './use-input-settings.ts';
import { useMentionSections } from './use-mention-sections.tsx';

export interface ChatInputProps {
  /** Absent where the first message creates the session. */
  sessionId?: string | undefined;
  /** Several take turns. */
  placeholder: string | readonly string[];
  settings: InputSettings;
  disabled?: boolean | undefined;
  isProcessing?: boolean | undefined;
  autoFocus?: boolean | undefined;

  inputValue: string;
  onInputChange: (text: string) => void;
  attachments?: readonly ComposerAttachment[] | undefined;
  /** Without it files can't be attached. */
  onAttachmentsChange?: ((attachments: readonly ComposerAttachment[]) => void) | undefined;
  /** Files of the last message that are still on their way. */
  storingCount?: number | undefined;
  /** There is something to send besides text and files. */
  hasMore?: boolean | undefined;

  mentionables: Mentionables;
  /** Where "@" looks for files. */
  folder?: string | undefined;
  /** What "/" and "#" offer for the letters after them. */
  getMenuSections?: ((kind: 'command' | 'label', filter: string) => readonly MenuSection[]) | undefined;
  /**
   * Gets the entries that carry no mention, after the trigger has been taken out of the text.
   */
  onMenuSelect?: ((entry: MenuEntry) => void) | undefined;

  /**
   * Carries no content: the parent sends the text and files that it holds.
   */
  onSubmit: () => void;
  onStop?: (() => void) | undefined;
  onCommandPaste?: ((snippet: ConsoleSnippet) => void) | undefined;
  /** Above the text. */
  header?: ReactNode;
  /** Below it, at the left and at the right. */
  tools?: ReactNode;
  submitTools?: ReactNode;
}

/**
 * One shared array, so the default is the same object in each render. A literal in its place would
 * look like a change to whatever compares it.
 */
const NO_ATTACHMENTS: readonly ComposerAttachment[] = [];

/** The card in which a message is written: text with mentions, files, and the tools below. */
export function ChatInput(props: ChatInputProps) {
  const { sessionId, placeholder, settings, isProcessing = false, inputValue, onInputChange } = props;
  const { attachments = NO_ATTACHMENTS, onAttachmentsChange, mentionables, folder } = props;
  const disabled = props.disabled ?? false;
  const t = useT();
  const field = useRef<RichTextInputHandle>(null);
  const scroller = useRef<HTMLDivElement>(null);
  const filePicker = useRef<HTMLInputElement>(null);
  const [isDropping, setDropping] = useState(false);
  const layers = useLayerStack();
  // Caps the text area together with half the window's height: a budget of 300 in a window 800
  // pixels high gives min(300, 400), so 300.
  const budget = useHeightBudget(scroller);
  // Without a change handler the hook is disabled, and the empty function merely fills the
  // required place.
  const files = useAttachments({
    attachments,
    onChange: onAttachmentsChange ?? (() => {}),
    disabled: disabled || !onAttachmentsChange,
  });

  const focus = useCallback(() => field.current?.focus(), []);
  useFocusRequests(sessionId, focus);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the field appears
  useEffect(() => {
    // On a touch device focus would usually bring up the on-screen keyboard.
    if (!props.autoFocus || hasTouchInput) return;
    // The focus zone around it appears in the same moment, and must see the focus come.
    const frame = requestAnimationFrame(() => isPassedInList(sessionId) || focus());
    // If the field goes before the frame comes, nothing is left to focus.
    return () => cancelAnimationFrame(frame);
  }, []);

  const mentions = useMentionSections(mentionables, folder);
  const menu = useInlineMenu({
    isSearching: mentions.isSearching,
    canSearch: folder !== undefined,
    // Mentions are looked up here, the other kinds by the parent; without its function their menu
    // has no entries.
    getSections: ({ kind, filter }) =>
      kind === 'mention' ? mentions.getSections(filter) : (props.getMenuSections?.(kind, filter) ?? []),
    onSelect: (entry: MenuEntry, trigger: InlineTrigger, step: TextStep) => {
      // A mention takes the place of the trigger in the text. Another entry is an action: the
      // trigger goes, and the parent is told what was chosen.
      if (entry.mention !== undefined) {
        field.current?.edit(replaceTrigger(step, trigger, entry.mention));
      } else {
        field.current?.edit(removeTrigger(step, trigger));
        props.onMenuSelect?.(entry);
      }
    },
  });
  const { search } = mentions;
  // Undefined when no mention is being typed, so the search also hears that its filter has ended,
  // for instance when the menu closes.
  const wanted = menu.trigger?.kind === 'mention' ? menu.trigger.filter : undefined;
  useEffect(() => search(wanted), [search, wanted]);

  // Blanks alone are no content, but a file without text is.
  const hasContent = inputValue.trim() !== '' || attachments.length > 0 || Boolean(props.hasMore);
  // Files still being read hold back the send, as they would be missing from the message. Those
  // counted by storingCount don't: they belong to the last message and are just shown in the
  // strip.
  const canSend = !disabled && hasContent && files.loadingCount === 0;
  const send = () => {
    // The menu closes even if there is nothing to send.
    menu.close();
    if (canSend) props.onSubmit();
  };

  const onKeyDown = (event: KeyboardEvent) => {
    // These keys are the input method's: Enter takes a word over, Escape drops it.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
    // Comes before the keys below: a key that the menu has handled, such as an Enter that picks an
    // entry, must not send the message as well.
    if (menu.handleKey(event)) return;
    const { key, shiftKey, metaKey, ctrlKey, altKey } = event;
    if (key === 'Enter') {
      // With Cmd or Ctrl, Enter sends under each setting. Alone it sends only if sendKey is enter;
      // Shift+Enter and Alt+Enter are left to the field.
      const isSend = metaKey || ctrlKey || (settings.sendKey === 'enter' && !shiftKey && !altKey);
      if (!isSend) return;
      event.preventDefault();
      send();
    } else if (key === 'Escape' && !event.defaultPrevented && !layers?.hasOpenLayers()) {
      // Escape leaves the field only if nobody else has use for the key: no handler has prevented
      // it and no layer is open that it might close.
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    }
  };

  return (
    <form
      className="composer-card"
      data-state={isDropping ? 'dropping' : undefined}
      onSubmit={(event) => {
        event.preventDefault();
        send();
      }}
      onDragOver={(event) => {
        // The browser allows a drop only where dragover is prevented. Dragged text has no Files
        // type and keeps its default behaviour.
        if (disabled || !onAttachmentsChange || !event.dataTransfer.types.includes('Files')) return;
        event.preventDefault();
        setDropping(true);
      }}
      onDragLeave={() => setDropping(false)}
      onDrop={(event) => {
        // Comes before the checks, so the highlight goes even if the drop isn't taken.
        setDropping(false);
        const dropped = [...event.dataTransfer.files];
        if (dropped.length === 0 || disabled || !onAttachmentsChange) return;
        // Keeps the browser from opening the dropped file in place of the page.
        event.preventDefault();
        void files.add(dropped);
        focus();
      }}
    >
      {props.header}
      <AttachmentStrip
        attachments={attachments}
        loadingCount={files.loadingCount + (props.storingCount ?? 0)}
        disabled={disabled}
        onRemove={files.remove}
      />
      <div ref={scroller} className="composer-input" style={{ maxHeight: `min(${budget}px, 50vh)` }}>
        {!inputValue && <Placeholder texts={typeof placeholder === 'string' ? [placeholder] : placeholder} />}
        <RichTextInput
          ref={field}
          value={inputValue}
          onChange={(step, isComposing) => {
            // The parent gets the plain text, while the menu needs the whole step and whether an
            // input method is still composing.
            onInputChange(step.text);
            menu.update(step, isComposing);
          }}
          mentionables={mentionables}
          label={typeof placeholder === 'string' ? placeholder : (placeholder[0] ?? '')}
          disabled={disabled}
          spellCheck={settings.spellCheck}
          autoCapitalize={settings.autoCapitalize}
          menuId={menu.isOpen ? menu.id : undefined}
          activeItemId={menu.activeKey && `${menu.id}-${menu.activeKey}`}
          onKeyDown={onKeyDown}
          onPaste={(event) => {
            files.paste(event);
            // Runs in addition to the handling of pasted files, and the detection is skipped where
            // the parent has no use for a command.
            const snippet = props.onCommandPaste && detectConsoleCommand(event.clipboardData.getData('text/plain'));
            if (snippet) props.onCommandPaste?.(snippet);
          }}
          onBlur={menu.close}
        />
      </div>
      <InlineMenu menu={menu} getPoint={() => field.current?.getCaretPoint() ?? { x: 0, y: 0 }} />
      <div className="composer-tools">
        {onAttachmentsChange && (
          <>
            <input
              ref={filePicker}
              type="file"
              multiple
              hidden
              onChange={({ currentTarget }) => {
                // Copied into an array first, because the reset below empties the input's
                // selection.
                void files.add([...(currentTarget.files ?? [])]);
                // The same file can be picked again.
                currentTarget.value = '';
              }}
            />
            <IconButton
              label={t('chat.attachFilesTooltip')}
              disabled={disabled}
              onClick={() => {
                // Also for when nothing is picked.
                focus();
                filePicker.current?.click();
              }}
            >
              <Paperclip />
            </IconButton>
          </>
        )}
        {props.tools}
        <span className="fill" />
        {props.submitTools}
        <SendStopButton
          isProcessing={isProcessing}
          disabled={!canSend}
          onStop={() => {
            props.onStop?.();
            // The button goes with the turn.
            focus();
          }}
        />
      </div>
    </form>
  );
}
