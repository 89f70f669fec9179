import { type ReactNode, useState } from 'react';
import { ServerFolderDialog } from '../../chat/composer/ServerFolderDialog.tsx';
import { bridge } from '../../ui/bridge.ts';
import { t } from '../../ui/i18n.ts';
import { toast } from '../../ui/toast/toast.ts';
import { useAppShell } from '../session/shell-context.ts';

/** Asks for a folder on the machine where new workspaces are kept. Render the dialog that it returns. */
export function useFolderPicker(onChoose: (path: string) => void): { browse: () => Promise<void>; dialog: ReactNode } {
  const shell = useAppShell();
  const active = shell?.workspaces.find(({ id }) => id === shell.activeWorkspaceId);
  const [isOpen, setOpen] = useState(false);
  const browse = async () => {
    try {
      const { mode } = await bridge().getTransportConnectionState();
      // The list of workspaces is on another machine too, unless only the open workspace is there.
      if (mode === 'remote' && !active?.remoteServer) return setOpen(true);
      const path = await bridge().openFolderDialog();
      if (path) onChoose(path);
    } catch (error) {
      console.error('[AddWorkspace] Failed to open the folder dialog:', error);
      toast.error(t('toast.failedToOpenFolderPicker'));
    }
  };
  const dialog = (
    <ServerFolderDialog
      open={isOpen}
      initialPath=""
      onCancel={() => setOpen(false)}
      onChoose={(path) => {
        setOpen(false);
        onChoose(path);
      }}
    />
  );
  return { browse, dialog };
}
