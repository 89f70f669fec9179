import { type ReactNode, useState } from 'react';
import { useAppShell } from '../../app/session/shell-context.ts';
import { bridge } from '../../ui/bridge.ts';
import { t } from '../../ui/i18n.ts';
import { toast } from '../../ui/toast/toast.ts';
import { ServerFolderDialog } from './ServerFolderDialog.tsx';

export interface FolderPickerOptions {
  onChoose: (path: string) => void;
  /** Where the dialog for another machine starts; its home folder by default. */
  initialPath?: string | undefined;
  /** On the machine that has the list of workspaces, in place of the open workspace's. */
  isForNewWorkspace?: boolean;
}

/** Asks for a folder by the system's dialog, or that for another machine. Render the dialog that it returns. */
export function useFolderPicker({ onChoose, initialPath = '', isForNewWorkspace = false }: FolderPickerOptions): {
  browse: () => Promise<void>;
  dialog: ReactNode;
} {
  const shell = useAppShell();
  const [isOpen, setOpen] = useState(false);
  const browse = async () => {
    try {
      const { mode } = await bridge().getTransportConnectionState();
      const active = shell?.workspaces.find(({ id }) => id === shell.activeWorkspaceId);
      // Beside a workspace that lies elsewhere, the list is on this machine.
      const isHere = mode === 'local' || (isForNewWorkspace && active?.remoteServer);
      if (!isHere) return setOpen(true);
      const path = await bridge().openFolderDialog();
      if (path) onChoose(path);
    } catch (error) {
      console.error('[FolderPicker] Failed to open the folder dialog:', error);
      toast.error(t('toast.failedToOpenFolderPicker'));
    }
  };
  const dialog = (
    <ServerFolderDialog
      open={isOpen}
      initialPath={initialPath}
      onCancel={() => setOpen(false)}
      onChoose={(path) => {
        setOpen(false);
        onChoose(path);
      }}
    />
  );
  return { browse, dialog };
}
