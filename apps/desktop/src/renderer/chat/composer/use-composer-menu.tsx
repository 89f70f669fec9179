/*
 * Builds the entries of two menus and carries out the one that is chosen. The kind decides which
 * sections are made: modes, commands and recent folders for 'command', labels and statuses
 * otherwise. A chosen entry comes back to `select`, which goes by its type and calls the matching
 * callback from the options. No state is kept here, so a choice shows up as active only once the
 * caller passes in the changed options.
 */
import { availablePermissionModes, type PermissionMode } from '@orvik/shared/agent/mode-types';
import { sortLabelsForDisplay } from '@orvik/shared/labels/tree';
import type { LabelNode } from '@orvik/shared/labels/types';
import { extractLabelId } from '@orvik/shared/labels/values';
import type { SessionStatusDef } from '@orvik/shared/statuses/types';
import { Folder, FoldVertical } from 'lucide-react';
import { LabelColorDot } from '../../app/labels/LabelColorDot.tsx';
import { StatusIcon } from '../../app/labels/StatusIcon.tsx';
import { getStatusDisplayName } from '../../app/labels/status-name.ts';
import { useT } from '../../ui/i18n.ts';
import { getPathName } from '../../ui/platform-path.ts';
import { filterSections, filterStatesByQuery, type MenuEntry, type MenuSection } from './menu-search.ts';
import { MODE_ICONS } from './PermissionModePicker.tsx';
import { shortenPath, type WorkingDirectory } from './use-working-directory.ts';

export interface ComposerMenuOptions {
  permissionMode: PermissionMode;
  onPermissionModeChange: (mode: PermissionMode) => void;
  /** Absent while there is nothing to compact. */
  onCompact: (() => void) | undefined;
  directory: WorkingDirectory;
  labels: readonly LabelNode[];
  sessionLabels: readonly string[];
  onLabelsChange: (labels: string[]) => void;
  statuses: readonly SessionStatusDef[];
  currentStatus: string;
  onStatusChange: (statusId: string) => void;
}

export interface ComposerMenu {
  getSections: (kind: 'command' | 'label', filter: string) => readonly MenuSection[];
  select: (entry: MenuEntry) => void;
}

/** What "/" and "#" offer in a session's composer. */
export function useComposerMenu(options: ComposerMenuOptions): ComposerMenu {
  const t = useT();
  const { permissionMode, directory, labels, sessionLabels, statuses, currentStatus } = options;

  // Built anew on each call, so the active mode, the recent folders and the presence of the
  // compact command are those of the current render.
  const getCommandSections = (): MenuSection[] => [
    {
      id: 'modes',
      label: t('commands.modesSection'),
      items: availablePermissionModes(false, permissionMode).map((mode) => ({
        id: mode,
        type: 'mode',
        label: t(`mode.${mode}`),
        description: t(`mode.description.${mode}`),
        icon: MODE_ICONS[mode],
        isActive: mode === permissionMode,
      })),
    },
    {
      id: 'commands',
      label: t('commands.commandsSection'),
      items: options.onCompact
        ? [{ id: 'compact', type: 'command', label: t('chat.contextUsage.compact'), icon: <FoldVertical /> }]
        : [],
    },
    {
      id: 'folders',
      label: t('commands.foldersSection'),
      items: directory.recentFolders.map((path) => ({
        id: path,
        type: 'folder',
        label: getPathName(path),
        description: shortenPath(path, directory.homeDir),
        icon: <Folder />,
        path,
      })),
    },
  ];

  // The two sections are filtered in different ways, and the statuses are already filtered when
  // they are joined with the labels.
  const getLabelSections = (filter: string): MenuSection[] => {
    // A session's entry can hold more than the id, so the id is taken out before it is compared
    // with those of the tree.
    const chosen = sessionLabels.map(extractLabelId);
    const labelSection: MenuSection = {
      id: 'labels',
      label: t('sidebar.labels'),
      items: flattenLabels(sortLabelsForDisplay(labels)).map(({ label, name }) => ({
        id: label.id,
        type: 'label',
        label: name,
        icon: <LabelColorDot label={label} />,
        isActive: chosen.includes(label.id),
      })),
    };
    // Each status is spread with its display name as the label, so that the filter works on the
    // name that the user sees. The untouched definition travels along as `status`, since the icon
    // needs it.
    const statusSection: MenuSection = {
      id: 'statuses',
      label: t('commands.statusesSection'),
      items: filterStatesByQuery(
        statuses.map((status) => ({ ...status, label: getStatusDisplayName(status), status })),
        filter,
      ).map(({ id, label, status }) => ({
        id,
        type: 'status',
        label,
        icon: <StatusIcon status={status} />,
        isActive: id === currentStatus,
      })),
    };
    // Only the labels still need the filter. Sections left without entries are dropped, so that no
    // heading stands alone.
    return [...filterSections([labelSection], filter), statusSection].filter(({ items }) => items.length > 0);
  };

  return {
    getSections: (kind, filter) =>
      kind === 'command' ? filterSections(getCommandSections(), filter) : getLabelSections(filter),
    // An entry has one type, so at most one of these branches acts; a type that none of them names
    // does nothing.
    select({ id, type, path }) {
      if (type === 'command') options.onCompact?.();
      if (type === 'folder' && path) directory.choose(path);
      if (type === 'status') options.onStatusChange(id);
      // A label that the session already has is left as it is: choosing it again neither doubles
      // nor removes it. The existing entries are passed on whole, not cut down to their ids.
      if (type === 'label' && !sessionLabels.some((entry) => extractLabelId(entry) === id)) {
        options.onLabelsChange([...sessionLabels, id]);
      }
      // The entry's id is looked up among the modes on offer now, which also gives it the proper
      // type. One that is no longer on offer is ignored.
      const mode = type === 'mode' && availablePermissionModes(false, permissionMode).find((each) => each === id);
      if (mode) options.onPermissionModeChange(mode);
    },
  };
}

/** Labels that need no value, each with the names of those above it. */
function flattenLabels(nodes: readonly LabelNode[], parent = ''): { label: LabelNode; name: string }[] {
  // A label "Work" with a child "Bug" gives "Work" and "Work/Bug", the parent first. If "Work"
  // needs a value, it is left out itself, but the child is still offered as "Work/Bug".
  return nodes.flatMap((label) => {
    const name = parent ? `${parent}/${label.name}` : label.name;
    const children = flattenLabels(label.children ?? [], name);
    return label.valueType ? children : [{ label, name }, ...children];
  });
}
