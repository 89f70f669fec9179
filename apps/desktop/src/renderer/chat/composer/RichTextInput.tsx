import { findMentionTokens, type MentionToken } from '@orvik/shared/agent/mentions';
import { cx } from 'class-variance-authority';
import {
  type ClipboardEvent,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { isMac } from '../../ui/platform.ts';
import { MentionIcon } from './MentionIcon.tsx';
import { getMentionLabel, type Mentionables } from './mentions.ts';
import {
  getComposerPlainText,
  getRangeIn,
  getSelectionOffsets,
  getTextOffset,
  hasBadgesOf,
  type MentionBadge,
  renderComposerText,
  setCaretOffset,
} from './rich-text.ts';
import { TextHistory, type TextStep } from './text-history.ts';
import { replaceOnSpace } from './typography.ts';

export interface RichTextInputHandle {
  focus(): void;
  /** A change that the user can take back. */
  edit(step: TextStep): void;
  /** Where the caret is in the window. */
  getCaretPoint(): { x: number; y: number };
}

export interface RichTextInputProps {
  value: string;
  /** `isComposing`: the text holds letters that an input method has yet to settle. */
  onChange: (step: TextStep, isComposing: boolean) => void;
  mentionables: Mentionables;
  label: string;
  disabled?: boolean | undefined;
  spellCheck?: boolean | undefined;
  autoCapitalize?: boolean | undefined;
  /** Of the list that the arrow keys move in while the field has the focus. */
  menuId?: string | undefined;
  activeItemId?: string | undefined;
  onKeyDown?: ((event: KeyboardEvent<HTMLElement>) => void) | undefined;
  onPaste?: ((event: ClipboardEvent<HTMLElement>) => void) | undefined;
  onBlur?: (() => void) | undefined;
  className?: string | undefined;
  ref?: RefObject<RichTextInputHandle | null> | undefined;
}

const LINE_HEIGHT = 20;

/** A field for plain text in which mentions show as badges. */
export function RichTextInput(props: RichTextInputProps) {
  const { value, onChange, mentionables, disabled, menuId, activeItemId } = props;
  const { skills, sources } = mentionables;
  const root = useRef<HTMLDivElement>(null);
  const isComposing = useRef(false);
  /** What has joined the text at its ends while letters were composed: the field shows it once they are settled. */
  const joined = useRef({ before: '', after: '' });
  const [compositions, setCompositions] = useState(0);
  const [badges, setBadges] = useState<MentionBadge[]>([]);

  const tokens = useMemo(
    () =>
      findMentionTokens(
        value,
        skills.map(({ slug }) => slug),
        sources.map(({ config }) => config.slug),
      ),
    [value, skills, sources],
  );
  const history = useRef(new TextHistory({ text: value, caret: value.length }));
  /** Where the caret goes once the text of an edit is shown. */
  const nextCaret = useRef<number | undefined>(undefined);

  // biome-ignore lint/correctness/useExhaustiveDependencies: what came while letters were composed is made up for
  useLayoutEffect(() => {
    const element = root.current;
    if (!element) return;
    const shown = getComposerPlainText(element);
    if (isComposing.current) {
      // A new structure would end the composition, and the letters would be lost.
      const start = findPlace(shown, value);
      if (start !== undefined) {
        joined.current = { before: value.slice(0, start), after: value.slice(start + shown.length) };
      }
      return;
    }
    const isShown = shown === value;
    if (isShown && hasBadgesOf(element, tokens)) return;
    const caret = nextCaret.current ?? followText(getSelectionOffsets(element)?.end, shown, value);
    if (!isShown && nextCaret.current === undefined) {
      history.current = new TextHistory({ text: value, caret: value.length });
    }
    nextCaret.current = undefined;
    setBadges(renderComposerText(element, value, tokens));
    if (document.activeElement !== element) return;
    setCaretOffset(element, caret);
    revealCaret(element);
  }, [value, tokens, compositions]);

  /** Shows a step that does not come from the browser. */
  const show = (step: TextStep | undefined) => {
    if (!step) return;
    if (step.text === value && root.current) setCaretOffset(root.current, step.caret);
    else nextCaret.current = step.caret;
    onChange(step, false);
  };

  const edit = (step: TextStep) => {
    history.current.record(step, false);
    show(step);
  };

  const readInput = () => {
    const element = root.current;
    if (!element) return;
    const shown = getComposerPlainText(element);
    const { before, after } = joined.current;
    const text = before + shown + after;
    const step = { text, caret: before.length + (getSelectionOffsets(element)?.end ?? shown.length) };
    if (isComposing.current) {
      onChange(step, true);
      return;
    }
    joined.current = { before: '', after: '' };
    const isTyping = Math.abs(text.length - value.length) <= 1;
    history.current.record(step, isTyping);
    const replaced = isTyping && text.length > value.length ? replaceOnSpace(step) : undefined;
    // Undo gives back what was typed.
    if (replaced) edit(replaced);
    else onChange(step, false);
  };

  useImperativeHandle(props.ref, () => ({
    focus() {
      const element = root.current;
      if (!element || document.activeElement === element) return;
      element.focus();
      setCaretOffset(element, getComposerPlainText(element).length);
    },
    edit,
    getCaretPoint() {
      const element = root.current;
      const rect = element && getRangeIn(element)?.getBoundingClientRect();
      if (rect && rect.x > 0) return { x: rect.x, y: rect.bottom };
      const { left, top } = element?.getBoundingClientRect() ?? { left: 0, top: 0 };
      const before = value.slice(0, element ? getSelectionOffsets(element)?.end : undefined);
      return { x: left, y: top + before.split('\n').length * LINE_HEIGHT };
    },
  }));

  const latest = useRef({ value, tokens, edit, show, history });
  useLayoutEffect(() => {
    latest.current = { value, tokens, edit, show, history };
  });
  useEffect(() => {
    const element = root.current;
    if (!element) return;
    // React's own event of this name tells neither what is deleted nor of undo.
    const onBeforeInput = (event: InputEvent) => {
      const { value, tokens, edit, show, history } = latest.current;
      const { inputType } = event;
      if (inputType === 'historyUndo' || inputType === 'historyRedo') {
        event.preventDefault();
        show(inputType === 'historyUndo' ? history.current.undo() : history.current.redo());
        return;
      }
      if (event.isComposing || !/^deleteContent(?:Backward|Forward)$/.test(inputType)) return;
      const selection = getSelectionOffsets(element);
      if (!selection || selection.start !== selection.end) return;
      const isBackward = inputType === 'deleteContentBackward';
      const token = tokens.find((each) => (isBackward ? getEnd(each) : each.startIndex) === selection.start);
      if (!token) return;
      event.preventDefault();
      edit({ text: value.slice(0, token.startIndex) + value.slice(getEnd(token)), caret: token.startIndex });
    };
    // React sees no event of a badge here, for it is drawn from outside.
    const onDragStart = ({ dataTransfer }: DragEvent) => {
      const selection = getSelectionOffsets(element);
      if (!selection) return;
      dataTransfer?.clearData();
      dataTransfer?.setData('text/plain', latest.current.value.slice(selection.start, selection.end));
    };
    element.addEventListener('beforeinput', onBeforeInput);
    element.addEventListener('dragstart', onDragStart);
    return () => {
      element.removeEventListener('beforeinput', onBeforeInput);
      element.removeEventListener('dragstart', onDragStart);
    };
  }, []);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const element = root.current;
    props.onKeyDown?.(event);
    if (!element || event.defaultPrevented || event.nativeEvent.isComposing) return;
    const { key, shiftKey, altKey, metaKey, ctrlKey } = event;
    const hasModifier = isMac ? metaKey : ctrlKey;
    if (hasModifier && !altKey && /^[zy]$/i.test(key)) {
      event.preventDefault();
      show(shiftKey || key.toLowerCase() === 'y' ? history.current.redo() : history.current.undo());
    } else if (/^Arrow(?:Left|Right)$/.test(key) && tokens.length > 0 && !altKey && !metaKey && !ctrlKey) {
      event.preventDefault();
      moveCaret(element, key === 'ArrowLeft' ? 'left' : 'right', shiftKey);
    }
  };

  /** Others get the mentions in brackets, not the names in the badges; so does this field when they come back. */
  const copy = (event: ClipboardEvent<HTMLElement>) => {
    const element = root.current;
    const selection = element && getSelectionOffsets(element);
    if (!selection || selection.start === selection.end) return;
    event.preventDefault();
    event.clipboardData.setData('text/plain', value.slice(selection.start, selection.end));
    if (event.type !== 'cut') return;
    edit({ text: value.slice(0, selection.start) + value.slice(selection.end), caret: selection.start });
  };

  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: a text area can't show badges */}
      <div
        ref={root}
        role="textbox"
        aria-multiline="true"
        aria-label={props.label}
        aria-disabled={disabled || undefined}
        aria-controls={menuId}
        aria-haspopup="listbox"
        aria-activedescendant={activeItemId}
        tabIndex={disabled ? -1 : 0}
        contentEditable={disabled ? false : 'plaintext-only'}
        suppressContentEditableWarning
        className={cx('composer-text', props.className)}
        spellCheck={props.spellCheck ?? false}
        autoCapitalize={props.autoCapitalize ? 'sentences' : 'off'}
        onInput={readInput}
        onCompositionStart={() => {
          isComposing.current = true;
        }}
        onCompositionEnd={() => {
          isComposing.current = false;
          setCompositions((count) => count + 1);
          readInput();
        }}
        onKeyDown={onKeyDown}
        onPaste={props.onPaste}
        onCopy={copy}
        onCut={copy}
        onBlur={props.onBlur}
      />
      {badges.map(({ element, token }) =>
        createPortal(
          <>
            <MentionIcon mention={token} {...mentionables} size={12} />
            <span className="truncate">{getMentionLabel(token, mentionables)}</span>
          </>,
          element,
          `${token.startIndex}`,
        ),
      )}
    </>
  );
}

function getEnd({ startIndex, fullMatch }: MentionToken): number {
  return startIndex + fullMatch.length;
}

/** Where the caret belongs when the text has changed from outside: what joins it must not part what the user types. */
function followText(caret: number | undefined, before: string, after: string): number {
  const start = before === '' ? undefined : findPlace(before, after);
  return start === undefined || caret === undefined ? after.length : start + caret;
}

/** Where a text begins in the one that has come of it; undefined when more than its start or end was changed. */
function findPlace(text: string, changed: string): number | undefined {
  if (changed.endsWith(text)) return changed.length - text.length;
  return changed.startsWith(text) ? 0 : undefined;
}

/** One place on in the text; the browser would stop beside a badge for a character that nobody sees. */
function moveCaret(root: HTMLElement, direction: 'left' | 'right', isExtending: boolean): void {
  const selection = document.getSelection();
  const getFocus = () => (selection?.focusNode ? getTextOffset(root, selection.focusNode, selection.focusOffset) : 0);
  const before = getFocus();
  const isCollapsing = !isExtending && selection?.isCollapsed === false;
  for (let tries = 0; tries < 3; tries += 1) {
    selection?.modify(isExtending ? 'extend' : 'move', direction, 'character');
    if (isCollapsing || getFocus() !== before) return;
  }
}

/** Scrolls the field's container just so far that the line of the caret is in view. */
function revealCaret(root: HTMLElement): void {
  const container = root.parentElement;
  const caret = getRangeIn(root)?.getBoundingClientRect();
  if (!container || !caret?.height) return;
  const { top, bottom, height } = container.getBoundingClientRect();
  const margin = Math.min(4, height / 4);
  if (caret.bottom > bottom - margin) container.scrollTop += caret.bottom - bottom + margin;
  else if (caret.top < top + margin) container.scrollTop -= top + margin - caret.top;
}
