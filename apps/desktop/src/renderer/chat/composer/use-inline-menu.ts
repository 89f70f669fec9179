import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react';
import { useLayer } from '../../ui/layers/use-layer.ts';
import { findInlineTrigger, type InlineTrigger } from './inline-trigger.ts';
import { getEntryKey, type MenuEntry, type MenuSection } from './menu-search.ts';
import type { TextStep } from './text-history.ts';

/** Above what a popover that holds the field has, so that Escape closes the menu first. */
const LAYER_PRIORITY = 101;

export interface InlineMenuOptions {
  getSections: (trigger: InlineTrigger) => readonly MenuSection[];
  /** More can be found by typing, and that is worth saying. */
  canSearch: boolean;
  isSearching: boolean;
  onSelect: (entry: MenuEntry, trigger: InlineTrigger, step: TextStep) => void;
}

export interface InlineMenuState {
  id: string;
  isOpen: boolean;
  trigger: InlineTrigger | undefined;
  sections: readonly MenuSection[];
  /** Of the entry that Enter takes. */
  activeKey: string | undefined;
  /** The user has yet to say what to look for. */
  isHint: boolean;
  isSearching: boolean;
  /** Tell it of every change that the user makes; what an input method has yet to settle opens nothing. */
  update(step: TextStep, isComposing: boolean): void;
  close(): void;
  select(entry: MenuEntry): void;
  setActive(key: string): void;
  /** Whether the key was for the menu. */
  handleKey(event: KeyboardEvent): boolean;
}

/** The menu that opens at the caret for "/", "#" and "@". */
export function useInlineMenu({ getSections, canSearch, isSearching, onSelect }: InlineMenuOptions): InlineMenuState {
  const id = useId();
  const [asked, setAsked] = useState<{ trigger: InlineTrigger; step: TextStep }>();
  const [chosenKey, setActive] = useState<string>();
  /** The trigger whose menu the user has closed. */
  const dismissed = useRef<InlineTrigger | undefined>(undefined);

  const trigger = asked?.trigger;
  const sections = trigger ? getSections(trigger) : [];
  const entries = sections.flatMap(({ items }) => items);
  const hasChoice = entries.length > 0 || (trigger?.kind === 'mention' && isSearching);
  const isHint = trigger?.kind === 'mention' && canSearch && !trigger.filter;
  const isOpen = trigger !== undefined && (hasChoice || isHint);
  const active =
    entries.find((entry) => getEntryKey(entry) === chosenKey) ?? entries.find(({ isActive }) => isActive) ?? entries[0];

  const close = () => {
    dismissed.current = trigger;
    setAsked(undefined);
  };
  useLayer(isOpen ? { id, type: 'menu', priority: LAYER_PRIORITY, close } : null);

  const activeKey = isOpen && active ? getEntryKey(active) : undefined;
  useEffect(() => {
    if (activeKey) document.getElementById(`${id}-${activeKey}`)?.scrollIntoView({ block: 'nearest' });
  }, [id, activeKey]);

  const select = (entry: MenuEntry) => {
    if (!asked) return;
    setAsked(undefined);
    onSelect(entry, asked.trigger, asked.step);
  };

  return {
    id,
    isOpen,
    trigger,
    sections,
    activeKey,
    isHint,
    isSearching,
    update(step, isComposing) {
      if (isComposing) return;
      const found = findInlineTrigger(step);
      const { kind, index } = dismissed.current ?? {};
      if (found?.kind !== kind || found?.index !== index) dismissed.current = undefined;
      if (found?.filter !== trigger?.filter) setActive(undefined);
      setAsked(found && dismissed.current === undefined ? { trigger: found, step } : undefined);
    },
    close,
    select,
    setActive,
    handleKey(event) {
      if (!isOpen) return false;
      if (event.key === 'Escape') {
        event.preventDefault();
        close();
        return true;
      }
      if (!/^(?:Enter|Tab|Arrow(?:Up|Down))$/.test(event.key)) {
        // The caret leaves the word, and the menu would act on another place.
        if (/^(?:Arrow|Home|End|Page)/.test(event.key)) close();
        return false;
      }
      if (!hasChoice) return false;
      event.preventDefault();
      if (event.key === 'Enter' || event.key === 'Tab') {
        if (active) select(active);
      } else if (active) {
        const by = event.key === 'ArrowUp' ? -1 : 1;
        const next = entries.at((entries.indexOf(active) + by) % entries.length);
        setActive(next && getEntryKey(next));
      }
      return true;
    },
  };
}
