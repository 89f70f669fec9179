/*
 * Builds the lists that a sheet shows in place of a menu: statuses, labels, sharing and messaging
 * platforms. The lists share one row component and keep no state: what is chosen comes in through
 * props, and a tap goes out through a callback with the id of the row where there is one. The
 * props of three lists are taken from the menu items, so a caller can feed the sheet and the menu
 * from the same data and handlers.
 */
import type { FlatLabel } from '@orvik/shared/labels/tree';
import type { SessionStatusDef } from '@orvik/shared/statuses/types';
import { cx } from 'class-variance-authority';
import { Check, ChevronRight, Copy, Globe, MessageCircle, RefreshCw, Unlink } from 'lucide-react';
import type { ReactNode } from 'react';
import { useT } from '../../ui/i18n.ts';
import { LabelColorDot } from './LabelColorDot.tsx';
import type { LabelMenuItemsProps, SessionShareMenuItemsProps, StatusMenuItemsProps } from './MenuItems.tsx';
import { StatusIcon } from './StatusIcon.tsx';
import { getStatusDisplayName } from './status-name.ts';

export interface DrawerMenuRowProps {
  icon: ReactNode;
  label: ReactNode;
  trailing?: ReactNode;
  /** It leads to another list. */
  chevron?: boolean | undefined;
  /**
   * Three states: true shows the check, false shows none but still marks the row as a toggle, and
   * undefined leaves aria-pressed off, as a plain action needs.
   */
  radioSelected?: boolean | undefined;
  destructive?: boolean | undefined;
  /** Without it there is no row. */
  onTap?: (() => void) | undefined;
}

/** A row of the sheet that stands in for a menu in a narrow window. */
export function DrawerMenuRow(props: DrawerMenuRowProps) {
  const { icon, label, trailing, chevron, radioSelected, destructive, onTap } = props;
  if (!onTap) return null;
  return (
    <button
      type="button"
      className={cx('menu-item', destructive && 'menu-item-danger')}
      aria-pressed={radioSelected}
      onClick={onTap}
    >
      <span className="inline-flex size-5 flex-none items-center justify-center">{icon}</span>
      <span className="menu-item-text">{label}</span>
      {trailing}
      {radioSelected && <Check className="tone-accent" />}
      {chevron && <ChevronRight className="icon-small tone-quiet" />}
    </button>
  );
}

export function DrawerSeparator() {
  return <hr className="menu-rule border-0" />;
}

export function StatusDrawerList({ sessionStatuses, activeStateId, onSelect }: StatusMenuItemsProps) {
  // The translator it returns is not used, as getStatusDisplayName finds the words from the status
  // alone.
  useT();
  return sessionStatuses.map((status: SessionStatusDef) => (
    <DrawerMenuRow
      key={status.id}
      icon={<StatusIcon status={status} />}
      label={getStatusDisplayName(status)}
      radioSelected={status.id === activeStateId}
      onTap={() => onSelect(status.id)}
    />
  ));
}

/**
 * The sheet has no submenus, so the tree of the menu gives way to a flat list here; the applied
 * ids and the toggle stay the same.
 */
export interface LabelDrawerListProps extends Omit<LabelMenuItemsProps, 'labels'> {
  items: readonly FlatLabel[];
}

/**
 * Several rows can be checked at once, since each looks up its own id in the set. The parent path
 * is put right before the name with nothing between them, so a separator has to be part of the
 * path.
 */
export function LabelDrawerList({ items, appliedLabelIds, onToggle }: LabelDrawerListProps) {
  return items.map(({ label, parentPath }) => (
    <DrawerMenuRow
      key={label.id}
      icon={<LabelColorDot label={label} size="lg" />}
      label={
        <>
          {parentPath && <span className="text-tertiary">{parentPath}</span>}
          {label.name}
        </>
      }
      radioSelected={appliedLabelIds.has(label.id)}
      onTap={() => onToggle(label.id)}
    />
  ));
}

export function ShareDrawerList(props: SessionShareMenuItemsProps) {
  const t = useT();
  return (
    <>
      <DrawerMenuRow icon={<Globe />} label={t('sessionMenu.openInBrowser')} onTap={props.onOpenInBrowser} />
      <DrawerMenuRow icon={<Copy />} label={t('sessionMenu.copyLink')} onTap={props.onCopyLink} />
      <DrawerMenuRow icon={<RefreshCw />} label={t('sessionMenu.updateShare')} onTap={props.onUpdateShare} />
      <DrawerSeparator />
      <DrawerMenuRow icon={<Unlink />} label={t('sessionMenu.stopSharing')} destructive onTap={props.onRevokeShare} />
    </>
  );
}

/**
 * The ids stay literal types through the const assertion, and MessagingPlatformId is derived from
 * them: a new entry here adds both a row and a member of that type.
 */
const MESSAGING_PLATFORMS = [
  { id: 'telegram', name: 'Telegram' },
  { id: 'whatsapp', name: 'WhatsApp' },
  { id: 'lark', name: 'Lark / Feishu' },
] as const;

export type MessagingPlatformId = (typeof MESSAGING_PLATFORMS)[number]['id'];

/** @contract */
export function MessagingDrawerList({ onConnect }: { onConnect: (platform: MessagingPlatformId) => void }) {
  return MESSAGING_PLATFORMS.map(({ id, name }) => (
    <DrawerMenuRow key={id} icon={<MessageCircle />} label={name} onTap={() => onConnect(id)} />
  ));
}
