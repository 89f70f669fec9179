/*
 * Offers a button that opens a dialog for a new address or token of a remote workspace.
 * `ServerStep` asks for them and tests the connection, then `reconnect` checks the answer, stores
 * the address and switches to the workspace. What `reconnect` throws appears as the error text of
 * `ServerStep`.
 */
import type { RemoteConnectionTest } from '@orvik/shared/protocol/areas/desktop';
import { useState } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { Dialog } from '../../ui/kit/Dialog.tsx';
import { toast } from '../../ui/toast/toast.ts';
import { useWorkspaces } from '../session/workspaces.ts';
import { type ServerAddress, ServerStep } from './steps.tsx';
import { waitForWorkspaceConnection } from './wait-for-connection.ts';

/** For a workspace whose server has moved or has another token by now; nothing for one on this machine. */
export function ChangeServer({ workspaceId }: { workspaceId: string | null }) {
  const t = useT();
  const [workspaces] = useWorkspaces();
  const [isOpen, setOpen] = useState(false);
  const workspace = workspaces.find(({ id }) => id === workspaceId);
  const server = workspace?.remoteServer;
  // Stands below the hooks, so that they run on each render, with a server or without.
  if (!server) return null;
  const reconnect = async (address: ServerAddress, answer: RemoteConnectionTest) => {
    const isThere = answer.remoteWorkspaces?.some(({ id }) => id === server.remoteWorkspaceId);
    // Thrown before anything is stored, so the old address stays. An answer without a list of
    // workspaces ends here too.
    if (!isThere) throw new Error(t('workspace.notOnServer', { name: workspace.name }));
    // `address` comes last and replaces `url` and `token`; `remoteWorkspaceId` stays.
    await bridge().updateWorkspaceRemoteServer(workspace.id, { ...server, ...address });
    // Its answer brings the window the new address.
    await bridge().switchWorkspace(workspace.id);
    await waitForWorkspaceConnection(bridge());
    toast.success(t('toast.workspaceReconnected'));
  };
  return (
    <>
      <Button onClick={() => setOpen(true)}>{t('common.change')}</Button>
      <Dialog
        open={isOpen}
        onOpenChange={setOpen}
        className="add-workspace"
        title={t('workspace.reconnect', { name: workspace.name })}
      >
        <ServerStep
          backLabel={t('common.cancel')}
          onBack={() => setOpen(false)}
          address={{ url: server.url, token: '' }}
          onConnected={reconnect}
        />
      </Dialog>
    </>
  );
}
