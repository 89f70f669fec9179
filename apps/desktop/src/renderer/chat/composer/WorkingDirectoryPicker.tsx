/*
 * Shows the working folder and offers recent folders, browsing and a reset in one list. Each row
 * carries an id, and one select function turns it into a call on the directory object, which also
 * supplies the names, the branch and a dialog. The parent holds the open state. The same list is
 * put into a popover with a chip, or into a sheet when compact.
 */
import { Check, Folder, FolderOpen, Undo2, X } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { Chip } from '../../ui/kit/Button.tsx';
import { type PickerGroup, PickerList } from '../../ui/kit/Picker.tsx';
import { Popover } from '../../ui/kit/Popover.tsx';
import { Sheet } from '../../ui/kit/Sheet.tsx';
import { Tooltip } from '../../ui/kit/Tooltip.tsx';
import { getPathName } from '../../ui/platform-path.ts';
import { returnToComposer } from './focus-input.ts';
import { shortenPath, type WorkingDirectory } from './use-working-directory.ts';

/** Recent folders from which on a search field helps. */
const MANY_FOLDERS = 6;
/**
 * These ids share the list with folder paths. An id that is neither of the two is taken as a path.
 */
const BROWSE = ':browse';
const RESET = ':reset';

export interface WorkingDirectoryPickerProps {
  directory: WorkingDirectory;
  workingDirectory: string | undefined;
  sessionId: string;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** No button of its own, and a sheet in place of the popover. */
  isCompact?: boolean | undefined;
}

/** Names the folder in which the agent works, and changes it. */
export function WorkingDirectoryPicker(props: WorkingDirectoryPickerProps) {
  const { directory, workingDirectory, sessionId, open, onOpenChange, isCompact } = props;
  const t = useT();
  const { name, shortPath, branch, recentFolders, homeDir } = directory;

  // Closes the list first, then acts. The directory's dialog is drawn beside the popover or sheet,
  // not inside it, so closing the list doesn't take the dialog away.
  const select = (id: string) => {
    onOpenChange(false);
    if (id === BROWSE) void directory.browse();
    else if (id === RESET) directory.reset();
    else directory.choose(id);
  };
  // The whole path is a keyword too, so a search can match a parent folder that the label leaves
  // out.
  const recent = {
    heading: recentFolders.length > 0 ? t('commands.foldersSection') : undefined,
    items: recentFolders.map((path) => ({
      id: path,
      label: getPathName(path),
      description: shortenPath(path, homeDir),
      keywords: [path],
      icon: path === workingDirectory ? <Check /> : <Folder />,
      trailing: (
        <button
          type="button"
          className="icon-button icon-button-small"
          aria-label={`${t('chat.removeFromRecent')}: ${getPathName(path)}`}
          title={t('chat.removeFromRecent')}
          onClick={(event) => {
            // The button lies inside the row, so a click that bubbled up would choose the very
            // folder that is being removed.
            event.stopPropagation();
            directory.forget(path);
          }}
          // Enter would choose the row.
          onKeyDown={(event) => event.stopPropagation()}
        >
          <X className="icon-small" />
        </button>
      ),
    })),
  };
  // The way back to the session's folder is there only while the directory says that it can be
  // reset.
  const actions: PickerGroup = {
    items: [
      { id: BROWSE, label: t('chat.chooseFolder'), icon: <FolderOpen /> },
      ...(directory.canReset ? [{ id: RESET, label: t('chat.useSessionFolder'), icon: <Undo2 /> }] : []),
    ],
  };
  // Without recent folders their group is left out. With five the search field is hidden, with six
  // it shows.
  const list = (
    <PickerList
      groups={recentFolders.length > 0 ? [recent, actions] : [actions]}
      onSelect={select}
      isSearchHidden={recentFolders.length < MANY_FOLDERS}
      searchPlaceholder={t('chat.filterFolders')}
      emptyText={t('chat.noFoldersFound')}
    />
  );

  // Shared by both forms, so they open and close alike and return the focus to the same session's
  // composer.
  const frame = { open, onOpenChange, onCloseAutoFocus: returnToComposer(sessionId) };
  // The sheet gets no trigger, so something outside has to set the open state.
  if (isCompact) {
    return (
      <>
        <Sheet {...frame} title={t('chat.workingDirectory')}>
          {list}
        </Sheet>
        {directory.dialog}
      </>
    );
  }
  return (
    <>
      <Popover
        {...frame}
        side="top"
        className="menu w-80"
        aria-label={t('chat.workingDirectory')}
        trigger={
          <Chip className="folder-chip">
            <Folder />
            <Tooltip
              side="top"
              content={
                name ? (
                  <span className="grid">
                    {t('chat.workingDirectory')}
                    <span className="text-tertiary wrap-anywhere">{shortPath}</span>
                    {branch && <span className="text-tertiary">{t('chat.onBranch', { branch })}</span>}
                  </span>
                ) : (
                  t('chat.chooseWorkingDirectory')
                )
              }
            >
              <span className="truncate">{name || t('chat.workInFolder')}</span>
            </Tooltip>
            {branch && <span className="tone-quiet truncate">{t('chat.onBranch', { branch })}</span>}
          </Chip>
        }
      >
        {list}
      </Popover>
      {directory.dialog}
    </>
  );
}
