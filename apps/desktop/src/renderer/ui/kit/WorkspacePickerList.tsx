/*
 * Shows workspaces as a column of toggle buttons and reports a click by workspace id. It keeps no
 * state: the caller holds the selection and passes it back as `selectedId`. Each row works out one
 * health value, which both decides whether the button can be pressed and goes to `PlaceMark` for
 * the sign at the right end.
 */
import type { Workspace } from '@orvik/shared/config/stored-config';
import { cx } from 'class-variance-authority';
import { Building2, Cloud, CloudOff, Monitor } from 'lucide-react';
import type { ReactNode } from 'react';

export interface WorkspacePickerListProps {
  workspaces: readonly Workspace[];
  selectedId: string | null;
  onSelect: (workspaceId: string) => void;
  disabled?: boolean | undefined;
  /** Of remote workspaces, by id. */
  remoteHealth?: ReadonlyMap<string, 'ok' | 'checking' | 'error'> | undefined;
  /** Addresses of images, by workspace id. */
  iconById?: ReadonlyMap<string, string> | undefined;
  emptyLabel: ReactNode;
}

/** Asks for one of the workspaces. One whose server can't be reached can't be chosen. */
export function WorkspacePickerList(props: WorkspacePickerListProps) {
  const { workspaces, selectedId, onSelect, disabled, remoteHealth, iconById, emptyLabel } = props;
  if (workspaces.length === 0) return <p className="py-6 text-center text-tertiary">{emptyLabel}</p>;
  return (
    <div className="max-h-64 overflow-y-auto">
      {workspaces.map((workspace) => {
        // Stays falsy for a workspace without `remoteServer`. A remote one with no entry in the
        // map counts as 'ok', so it can be chosen before any result is known; only 'error' blocks
        // it, while 'checking' doesn't.
        const health = workspace.remoteServer && (remoteHealth?.get(workspace.id) ?? 'ok');
        const icon = iconById?.get(workspace.id);
        return (
          <button
            type="button"
            key={workspace.id}
            className={cx('menu-item hover:bg-hover disabled:opacity-50', workspace.id === selectedId && 'bg-selected')}
            aria-pressed={workspace.id === selectedId}
            disabled={disabled || health === 'error'}
            onClick={() => onSelect(workspace.id)}
          >
            {icon ? <img className="size-4 rounded-full object-cover" src={icon} alt="" /> : <Building2 />}
            <span className="menu-item-text">{workspace.name}</span>
            <PlaceMark health={health} />
          </button>
        );
      })}
    </div>
  );
}

function PlaceMark({ health }: { health: 'ok' | 'checking' | 'error' | undefined }) {
  // No health means a local workspace. This must come first, or a local one would fall through to
  // the cloud at the end.
  if (!health) return <Monitor className="icon-small tone-quiet" />;
  if (health === 'error') return <CloudOff className="icon-small tone-destructive" />;
  return <Cloud className={cx('icon-small tone-quiet', health === 'checking' && 'animate-pulse')} />;
}
