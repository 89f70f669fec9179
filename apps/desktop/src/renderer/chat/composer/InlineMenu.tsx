import { Check } from 'lucide-react';
import { useLayoutEffect, useRef } from 'react';
import { useT } from '../../ui/i18n.ts';
import { getEntryKey } from './menu-search.ts';
import type { InlineMenuState } from './use-inline-menu.ts';

export interface InlineMenuProps {
  menu: InlineMenuState;
  /** Where the word stands that opened it. */
  getPoint: () => { x: number; y: number };
}

const WIDTH = 440;
const GAP = 6;
const LINE_HEIGHT = 22;

/** Shown at the caret, which stays in the field: the keys reach the list from there. */
export function InlineMenu({ menu, getPoint }: InlineMenuProps) {
  const t = useT();
  const ref = useRef<HTMLDivElement>(null);
  const { id, isOpen, sections, activeKey, isSearching, trigger } = menu;

  const index = trigger?.index;
  // biome-ignore lint/correctness/useExhaustiveDependencies: it stays where it opened while the word grows
  useLayoutEffect(() => {
    const element = ref.current;
    if (!element) return;
    const { x, y } = getPoint();
    const isBelow = y < innerHeight / 2;
    element.style.left = `${Math.max(8, Math.min(x, innerWidth - WIDTH - 8))}px`;
    element.style.top = isBelow ? `${y + GAP}px` : 'auto';
    element.style.bottom = isBelow ? 'auto' : `${innerHeight - y + LINE_HEIGHT + GAP}px`;
    // Above everything, yet inside whatever holds the field: a click in it is no click outside.
    element.showPopover();
  }, [isOpen, index]);

  if (!isOpen) return null;
  return (
    <div
      ref={ref}
      popover="manual"
      id={id}
      role="listbox"
      aria-label={t(trigger?.kind === 'mention' ? 'chat.mentionFilesSkillsSources' : 'commands.searchCommands')}
      tabIndex={-1}
      className="menu menu-list inline-menu"
      style={{ width: WIDTH }}
      onMouseDown={(event) => event.preventDefault()}
    >
      {sections.map((section, position) => (
        // biome-ignore lint/a11y/useSemanticElements: a group of options is no fieldset
        <div key={section.id} role="group" aria-label={section.label}>
          {position > 0 && <div className="menu-rule" />}
          <div className="menu-heading">{section.label}</div>
          {section.items.map((item) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the keys come from the field
            <div
              key={getEntryKey(item)}
              id={`${id}-${getEntryKey(item)}`}
              role="option"
              tabIndex={-1}
              aria-selected={getEntryKey(item) === activeKey}
              data-selected={getEntryKey(item) === activeKey}
              data-tutorial={item.type === 'mode' ? `permission-mode-${item.id}` : undefined}
              className="menu-item"
              onClick={() => menu.select(item)}
              onMouseMove={() => menu.setActive(getEntryKey(item))}
            >
              {item.icon}
              <span className="menu-item-text flex min-w-0 gap-2">
                <span className="max-w-full flex-none truncate">{item.label}</span>
                {item.description && <span className="truncate text-tertiary">{item.description}</span>}
              </span>
              {item.isActive && <Check />}
            </div>
          ))}
        </div>
      ))}
      {(menu.isHint || (trigger?.kind === 'mention' && isSearching)) && (
        <div className="menu-empty">{t(isSearching ? 'commands.searchingFiles' : 'commands.typeToFindFiles')}</div>
      )}
    </div>
  );
}
