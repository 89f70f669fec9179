/*
 * Supplies the items for choosing a status, toggling labels and handling a shared session, to be
 * placed inside a menu that the caller provides. Check marks follow from props and choices leave
 * through callbacks, so no state is kept here. Labels form a tree: a label with others below it
 * becomes a submenu that renders its children the same way, down to the leaves, which are plain
 * check items. The props types also serve the drawer lists.
 */
import { getDescendantIds, sortLabelsForDisplay } from '@orvik/shared/labels/tree';
import type { LabelNode } from '@orvik/shared/labels/types';
import type { SessionStatusDef } from '@orvik/shared/statuses/types';
import { Copy, Globe, RefreshCw, Unlink } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { MenuCheckItem, MenuItem, MenuSeparator, SubMenu } from '../../ui/kit/Menu.tsx';
import { LabelColorDot } from './LabelColorDot.tsx';
import { StatusIcon } from './StatusIcon.tsx';
import { getStatusDisplayName } from './status-name.ts';

export interface StatusMenuItemsProps {
  sessionStatuses: readonly SessionStatusDef[];
  activeStateId?: string | undefined;
  onSelect: (statusId: string) => void;
}

/**
 * The new checked state is ignored and the id alone is passed on, as picking a status replaces the
 * former one. Without an active id no item is checked.
 */
export function StatusMenuItems({ sessionStatuses, activeStateId, onSelect }: StatusMenuItemsProps) {
  useT();
  return sessionStatuses.map((status) => (
    <MenuCheckItem
      key={status.id}
      icon={<StatusIcon status={status} />}
      checked={status.id === activeStateId}
      onCheckedChange={() => onSelect(status.id)}
    >
      {getStatusDisplayName(status)}
    </MenuCheckItem>
  ));
}

export interface LabelMenuItemsProps {
  labels: readonly LabelNode[];
  appliedLabelIds: ReadonlySet<string>;
  /** The menu stays open, for several labels. */
  onToggle: (labelId: string) => void;
}

/**
 * Sorting is applied here, at the top of the tree; the levels below are rendered in the order in
 * which each label holds its children.
 */
export function LabelMenuItems({ labels, ...choice }: LabelMenuItemsProps) {
  return sortLabelsForDisplay(labels).map((label) => <LabelMenuItem key={label.id} label={label} {...choice} />);
}

function LabelMenuItem({ label, ...choice }: Omit<LabelMenuItemsProps, 'labels'> & { label: LabelNode }) {
  const children = label.children ?? [];
  if (children.length === 0) return <LabelCheckItem label={label} {...choice} />;
  // Counts the label itself along with its descendants, so a choice deep in the tree can be
  // noticed without opening the submenu. A label applied together with two below it shows 3; at
  // zero the number is left out.
  const appliedCount = [label.id, ...getDescendantIds([label], label.id)].filter((id) =>
    choice.appliedLabelIds.has(id),
  ).length;
  // The row of a submenu opens it and cannot toggle, so the label comes again as the first item
  // inside, set apart from its children.
  return (
    <SubMenu
      icon={<LabelColorDot label={label} hasChildren />}
      label={
        <>
          {label.name}
          {appliedCount > 0 && <span className="ml-2 type-small text-tertiary tabular-nums">{appliedCount}</span>}
        </>
      }
    >
      <LabelCheckItem label={label} hasChildren {...choice} />
      <MenuSeparator />
      {children.map((child) => (
        <LabelMenuItem key={child.id} label={child} {...choice} />
      ))}
    </SubMenu>
  );
}

/**
 * Preventing the default of the select event keeps the menu open after a toggle; the status items
 * leave it alone.
 */
function LabelCheckItem(props: Omit<LabelMenuItemsProps, 'labels'> & { label: LabelNode; hasChildren?: boolean }) {
  const { label, hasChildren, appliedLabelIds, onToggle } = props;
  return (
    <MenuCheckItem
      icon={<LabelColorDot label={label} hasChildren={hasChildren} />}
      checked={appliedLabelIds.has(label.id)}
      onCheckedChange={() => onToggle(label.id)}
      onSelect={(event) => event.preventDefault()}
    >
      {label.name}
    </MenuCheckItem>
  );
}

export interface SessionShareMenuItemsProps {
  onOpenInBrowser: () => void;
  onCopyLink: () => void;
  onUpdateShare: () => void;
  onRevokeShare: () => void;
}

export function SessionShareMenuItems(props: SessionShareMenuItemsProps) {
  const t = useT();
  return (
    <>
      <MenuItem icon={<Globe />} onSelect={props.onOpenInBrowser}>
        {t('sessionMenu.openInBrowser')}
      </MenuItem>
      <MenuItem icon={<Copy />} onSelect={props.onCopyLink}>
        {t('sessionMenu.copyLink')}
      </MenuItem>
      <MenuItem icon={<RefreshCw />} onSelect={props.onUpdateShare}>
        {t('sessionMenu.updateShare')}
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={<Unlink />} isDanger onSelect={props.onRevokeShare}>
        {t('sessionMenu.stopSharing')}
      </MenuItem>
    </>
  );
}
