/*
 * Lets the user walk through folders by path. The path state drives everything: typing, the parent
 * row and the folder rows all set it, each change asks the bridge for a listing, and the answer
 * fills the rows. The choice hands back the listing's own current path, not the typed text.
 */
import type { DirectoryListing } from '@orvik/shared/protocol/areas/files';
import { messageOf } from '@orvik/shared/utils/errors';
import { CornerLeftUp, Folder } from 'lucide-react';
import { useEffect, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { Dialog } from '../../ui/kit/Dialog.tsx';
import { TextField } from '../../ui/kit/Field.tsx';

export interface ServerFolderDialogProps {
  open: boolean;
  initialPath: string;
  onCancel: () => void;
  onChoose: (path: string) => void;
}

/** Chooses a folder on the machine of a workspace that lies elsewhere, where no system dialog reaches. */
export function ServerFolderDialog({ open, initialPath, onCancel, onChoose }: ServerFolderDialogProps) {
  const t = useT();
  const [path, setPath] = useState(initialPath);
  const [listing, setListing] = useState<DirectoryListing>();
  /** Which path the listing answers. */
  const [listedPath, setListedPath] = useState<string>();
  const [error, setError] = useState('');

  useEffect(() => {
    // The state outlives closing while the component stays mounted, so each opening starts again
    // at the initial path.
    if (open) setPath(initialPath);
  }, [open, initialPath]);
  useEffect(() => {
    if (!open) return;
    // Belongs to this run of the effect alone. The cleanup clears it when the path changes or the
    // dialog closes, so a slow answer for "/a" can't replace the listing of "/a/b".
    let isCurrent = true;
    bridge()
      .listServerDirectory(path || '~')
      .then(
        (found) => {
          if (!isCurrent) return;
          setListing(found);
          // Keeps the path as it stands in the field, even when it is empty and "~" was asked for.
          // The choose button compares the two, and stays disabled until they agree.
          setListedPath(path);
          setError('');
        },
        (reason: unknown) => isCurrent && setError(messageOf(reason)),
      );
    return () => {
      isCurrent = false;
    };
  }, [open, path]);

  // After a failed request the last good listing stays, so its rows still lead out of a wrong
  // path.
  const parent = listing?.parentPath;
  return (
    <Dialog
      open={open}
      onOpenChange={(isOpen) => !isOpen && onCancel()}
      title={t('fileDialog.selectWorkingDirectory')}
      isWide
      footer={
        <>
          <Button onClick={onCancel}>{t('common.cancel')}</Button>
          <Button
            variant="primary"
            disabled={listedPath !== path || error !== ''}
            onClick={() => listing && onChoose(listing.currentPath)}
          >
            {t('fileDialog.choose')}
          </Button>
        </>
      }
    >
      <TextField label={t('fileDialog.path')} value={path} onValueChange={setPath} error={error || undefined} />
      <div className="menu-list mt-2 h-72">
        {parent && (
          <button type="button" className="menu-item hover:bg-hover" onClick={() => setPath(parent)}>
            <CornerLeftUp />
            ..
          </button>
        )}
        {listing?.entries.map((entry) => (
          <button
            key={entry.path}
            type="button"
            className="menu-item hover:bg-hover"
            onClick={() => setPath(entry.path)}
          >
            <Folder />
            <span className="truncate">{entry.name}</span>
          </button>
        ))}
      </div>
    </Dialog>
  );
}
