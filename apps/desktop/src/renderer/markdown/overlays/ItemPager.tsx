/*
 * Renders previous and next buttons around a menu that lists the items by label or number. It
 * holds no selection of its own: the controls report a zero-based index through `onSelect`, and
 * nothing moves until the owner passes a new `activeIndex`. The buttons stop at the ends instead
 * of wrapping round.
 */
import { cx } from 'class-variance-authority';
import { Check, ChevronLeft, ChevronRight } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { Chip, IconButton } from '../../ui/kit/Button.tsx';
import { Menu, MenuItem } from '../../ui/kit/Menu.tsx';

export interface PagerItem {
  /**
   * An empty label counts as absent, and the item's place is shown instead.
   */
  label?: string | undefined;
}

export interface ItemPagerProps {
  items: readonly PagerItem[];
  /**
   * Zero-based, while the reader sees one more: index 1 of 5 items without labels puts "2 / 5" on
   * the chip.
   */
  activeIndex: number;
  onSelect: (index: number) => void;
  /** `md` has larger areas to hit. */
  size?: 'sm' | 'md' | undefined;
}

/** Steps through the items of a preview; not there for one alone. */
export function ItemPager({ items, activeIndex, onSelect, size = 'sm' }: ItemPagerProps) {
  const t = useT();
  // Stands after the hook, because React needs the same hooks on each render, even when the list
  // shrinks to one item or none.
  if (items.length <= 1) return null;
  const last = items.length - 1;
  const isSmall = size === 'sm';
  return (
    <div className="flex items-center">
      <IconButton
        label={t('overlay.previousItem')}
        isSmall={isSmall}
        disabled={activeIndex <= 0}
        onClick={() => onSelect(Math.max(0, activeIndex - 1))}
      >
        <ChevronLeft />
      </IconButton>
      <Menu
        align="center"
        className="max-h-64 overflow-auto"
        trigger={
          <Chip title={t('overlay.selectItem')} className={cx('tabular-nums', !isSmall && 'h-7')}>
            <span className="truncate max-w-60">
              {items[activeIndex]?.label || `${activeIndex + 1} / ${items.length}`}
            </span>
          </Chip>
        }
      >
        {items.map((item, index) => (
          <MenuItem
            // biome-ignore lint/suspicious/noArrayIndexKey: an item is its place
            key={index}
            icon={<Check className={index === activeIndex ? undefined : 'invisible'} />}
            onSelect={() => onSelect(index)}
          >
            {item.label || t('overlay.itemNumber', { number: index + 1 })}
          </MenuItem>
        ))}
      </Menu>
      <IconButton
        label={t('overlay.nextItem')}
        isSmall={isSmall}
        disabled={activeIndex >= last}
        onClick={() => onSelect(Math.min(last, activeIndex + 1))}
      >
        <ChevronRight />
      </IconButton>
    </div>
  );
}
