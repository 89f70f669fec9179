import { AnimatePresence, motion } from 'motion/react';
import { useT } from '../../ui/i18n.ts';
import { Tooltip } from '../../ui/kit/Tooltip.tsx';
import { SPRING_PRESETS } from '../../ui/motion/presets.ts';

const MAX_CHARS = 50;

/** A note on part of an earlier answer. */
export interface FollowUpItem {
  id: string;
  /** The number shown on it; its place in the list when absent. */
  index?: number | undefined;
  selectedText: string;
  noteLabel: string;
}

export interface FollowUpChipsProps {
  items: readonly FollowUpItem[];
  /** Moves the others when one goes. */
  animateLayout?: boolean | undefined;
  /** `anchor` is where a popover about the note belongs. */
  onItemClick?: ((item: FollowUpItem, anchor: { x: number; y: number }) => void) | undefined;
  onIndexClick?: ((item: FollowUpItem) => void) | undefined;
}

/** The notes that go with the next message. */
export function FollowUpChips({ items, animateLayout, onItemClick, onIndexClick }: FollowUpChipsProps) {
  const t = useT();
  if (items.length === 0) return null;
  return (
    <ul className="follow-ups" aria-label={t('chat.followUp')}>
      <AnimatePresence initial={false}>
        {items.map((item, position) => (
          <motion.li
            key={item.id}
            className="follow-up"
            layout={animateLayout ?? false}
            transition={SPRING_PRESETS.snap}
            exit={{ opacity: 0 }}
          >
            <Tooltip side="top" content={item.selectedText.trim() || t('chat.selectedText')}>
              <button type="button" onClick={() => onIndexClick?.(item)}>
                <kbd>{item.index ?? position + 1}</kbd>
              </button>
            </Tooltip>
            <button
              type="button"
              className="follow-up-text"
              onClick={({ currentTarget }) => onItemClick?.(item, getAnchor(currentTarget))}
            >
              <i>{cut(item.selectedText) || t('chat.selectedText')}</i>
              <span aria-hidden="true">·</span>
              <span className="text-primary">{cut(item.noteLabel) || t('chat.followUp')}</span>
            </button>
          </motion.li>
        ))}
      </AnimatePresence>
    </ul>
  );
}

/** Above the middle of the chip. */
function getAnchor(button: HTMLElement): { x: number; y: number } {
  const { left, top, width } = (button.closest('li') ?? button).getBoundingClientRect();
  return { x: left + width / 2, y: top - 8 };
}

function cut(text: string): string {
  const trimmed = text.trim();
  return trimmed.length > MAX_CHARS ? `${trimmed.slice(0, MAX_CHARS)}…` : trimmed;
}
