/*
 * Shows a session's labels as chips, with a menu for those that find no room. Entries are parsed
 * and looked up in the workspace's tree, then split into visible and hidden ones. One index says
 * which label's editor is open, whether it was opened at its chip or from the menu. Changes leave
 * through a single callback that takes the whole new list of entries.
 */
import { findLabelById } from '@orvik/shared/labels/tree';
import type { LabelNode } from '@orvik/shared/labels/types';
import { extractLabelId, parseLabelEntry } from '@orvik/shared/labels/values';
import { useState } from 'react';
import { LabelColorDot } from '../../app/labels/LabelColorDot.tsx';
import { LabelValueChip } from '../../app/labels/LabelValueChip.tsx';
import { formatLabelValue } from '../../app/labels/label-value.ts';
import { LabelMenuItems } from '../../app/labels/MenuItems.tsx';
import { useT } from '../../ui/i18n.ts';
import { Menu, MenuItem, MenuSeparator } from '../../ui/kit/Menu.tsx';

/** More would leave the title no room. */
const MAX_VISIBLE = 2;

interface ShownLabel {
  label: LabelNode;
  rawValue: string | undefined;
  /**
   * Position in the session's own list, not among the shown labels: with entries a, b, c and b
   * missing from the tree, the shown ones have 0 and 2. It also tells two entries of the same
   * label apart.
   */
  entryIndex: number;
}

export interface SessionLabelsProps {
  /** Entries of the session. */
  sessionLabels: readonly string[];
  /** The workspace's tree. */
  labels: readonly LabelNode[];
  isCompact: boolean;
  onLabelsChange: (labels: string[]) => void;
}

/** A session's labels in its header. */
export function SessionLabels({ sessionLabels, labels, isCompact, onLabelsChange }: SessionLabelsProps) {
  const [openedIndex, setOpenedIndex] = useState<number | null>(null);
  // Entries whose label is not in the tree are not shown, but stay in the list that the editors
  // get.
  const shown = sessionLabels.flatMap((entry, entryIndex): ShownLabel[] => {
    const { id, rawValue } = parseLabelEntry(entry);
    const label = findLabelById(labels, id);
    return label ? [{ label, rawValue, entryIndex }] : [];
  });
  const visible = shown.slice(0, isCompact ? 1 : MAX_VISIBLE);
  // With three shown labels one is hidden, or two in compact mode, and the menu's button reads +1
  // or +2.
  const hidden = shown.slice(visible.length);
  // The editor of a hidden label stands at a chip that shows as long as it is open.
  const opened = hidden.find(({ entryIndex }) => entryIndex === openedIndex);
  return (
    <>
      {[...visible, ...(opened ? [opened] : [])].map(({ label, rawValue, entryIndex }) => (
        <LabelValueChip
          key={`${entryIndex}:${label.id}`}
          label={label}
          rawValue={rawValue}
          sessionLabels={sessionLabels}
          onLabelsChange={onLabelsChange}
          entryIndex={entryIndex}
          open={openedIndex === entryIndex}
          onOpenChange={(open) => setOpenedIndex(open ? entryIndex : null)}
        />
      ))}
      {hidden.length > 0 && (
        <LabelsOverflowMenu
          hidden={hidden}
          labels={labels}
          sessionLabels={sessionLabels}
          onLabelsChange={onLabelsChange}
          onOpen={({ entryIndex }) => setOpenedIndex(entryIndex)}
        />
      )}
    </>
  );
}

interface LabelsOverflowMenuProps extends Omit<SessionLabelsProps, 'isCompact'> {
  hidden: readonly ShownLabel[];
  /**
   * Called from a timeout, once the menu has dealt with the selection, so the editor does not open
   * in the middle of that.
   */
  onOpen: (label: ShownLabel) => void;
}

function LabelsOverflowMenu({ hidden, labels, sessionLabels, onLabelsChange, onOpen }: LabelsOverflowMenuProps) {
  const t = useT();
  const appliedIds = new Set(sessionLabels.map(extractLabelId));
  // Taking a label off removes each entry with its id, whatever the values; putting it on appends
  // the bare id without a value.
  const toggle = (labelId: string) => {
    const others = sessionLabels.filter((entry) => extractLabelId(entry) !== labelId);
    onLabelsChange(appliedIds.has(labelId) ? others : [...others, labelId]);
  };
  return (
    <Menu
      trigger={
        <button
          type="button"
          className="label-chip"
          aria-label={t('chat.moreLabels', { count: hidden.length })}
          title={hidden.map(describe).join(', ')}
        >
          +{hidden.length}
        </button>
      }
    >
      {hidden.map((item) => (
        <MenuItem
          key={`${item.entryIndex}:${item.label.id}`}
          icon={<LabelColorDot label={item.label} />}
          onSelect={() => setTimeout(() => onOpen(item))}
        >
          {describe(item)}
        </MenuItem>
      ))}
      <MenuSeparator />
      <LabelMenuItems labels={labels} appliedLabelIds={appliedIds} onToggle={toggle} />
    </Menu>
  );
}

/**
 * A label without a value, or with an empty one, is described by its name alone.
 */
function describe({ label, rawValue }: ShownLabel): string {
  return rawValue ? `${label.name} · ${formatLabelValue(rawValue, label.valueType)}` : label.name;
}
