/*
 * Leads through adding a workspace in a dialog and then moves the window to it. The first step
 * chooses the way; each later step hands its input to `add`, which runs the matching creation and
 * passes the result to `open`. A failure before the workspace exists keeps the dialog open for
 * another try, a failure after that closes it.
 */
import type { Workspace, WorkspaceRemoteServer } from '@orvik/shared/config/stored-config';
import { atom, useAtom } from 'jotai';
import { useState } from 'react';
import { z } from 'zod';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { Dialog } from '../../ui/kit/Dialog.tsx';
import { toast } from '../../ui/toast/toast.ts';
import { useAppShell } from '../session/shell-context.ts';
import { findNewFolder } from './folders.ts';
import { ChoiceStep, ConnectRemoteStep, CreateStep, OpenFolderStep, type RemoteChoice } from './steps.tsx';
import { waitForWorkspaceConnection } from './wait-for-connection.ts';

type Step = 'choice' | 'create' | 'folder' | 'remote';

const HEADINGS = {
  choice: ['workspace.addWorkspace', 'workspace.addWorkspaceDesc'],
  create: ['workspace.createWorkspace', 'workspace.createWorkspaceDesc'],
  folder: ['workspace.chooseExistingFolder', 'workspace.chooseExistingFolderDesc'],
  remote: ['workspace.connectRemote', 'workspace.connectRemoteDesc'],
} as const;

/** Whether the window asks for a new workspace. */
export const isAddingWorkspaceAtom = atom(false);

/** Shows the wizard while it is wanted. One in each window. */
export function AddWorkspace() {
  // Closing unmounts the wizard and drops its state, so the next opening starts at `choice` again.
  const [isOpen, setOpen] = useAtom(isAddingWorkspaceAtom);
  return isOpen && <AddWorkspaceWizard onClose={() => setOpen(false)} />;
}

/** Adds a workspace and changes the window to it. */
function AddWorkspaceWizard({ onClose }: { onClose: () => void }) {
  const t = useT();
  const shell = useAppShell();
  const [step, setStep] = useState<Step>('choice');
  const [isCreating, setCreating] = useState(false);
  const [titleKey, descriptionKey] = HEADINGS[step];

  // Takes the creation as a function, so that a failure in any part of it, such as the search for
  // a folder, ends in the one `catch` here.
  const add = async (create: () => Promise<Workspace>) => {
    setCreating(true);
    try {
      await open(await create());
    } catch (error) {
      toast.failure(error, t('toast.failedToCreateWorkspace'));
      // Only a failure unlocks the form; otherwise the dialog closes and the flag goes with it.
      setCreating(false);
    }
  };
  /** The workspace is there, whatever happens now: another attempt would only make a second one. */
  const open = async ({ id, name }: Workspace) => {
    try {
      // The three steps run in this order, and a failure in one skips the rest and the success
      // toast. Without a shell the first two do nothing.
      await shell?.onRefreshWorkspaces();
      await shell?.onSelectWorkspace(id);
      await waitForWorkspaceConnection(bridge());
      toast.success(t('toast.createdWorkspace', { name }));
    } catch (error) {
      toast.failure(error);
    }
    onClose();
  };
  // The steps keep their input in their own state, so going back to `choice` loses what was typed.
  const frame = { isCreating, onBack: () => setStep('choice') };
  return (
    <Dialog open onOpenChange={() => isCreating || onClose()} className="add-workspace" title={t(titleKey)}>
      <p className="mb-4 text-secondary">{t(descriptionKey)}</p>
      {step === 'choice' && (
        <ChoiceStep
          onCreateNew={() => setStep('create')}
          onOpenFolder={() => setStep('folder')}
          onConnectRemote={() => setStep('remote')}
        />
      )}
      {step === 'create' && (
        <CreateStep
          {...frame}
          onCreate={(name, parent) =>
            void add(async () => bridge().createWorkspace(await findNewFolder(name, parent), name))
          }
        />
      )}
      {step === 'folder' && (
        <OpenFolderStep
          {...frame}
          onCreate={(path, name) =>
            void add(() => bridge().createWorkspace(path, name, undefined, 'open-existing-folder'))
          }
        />
      )}
      {step === 'remote' && <ConnectRemoteStep {...frame} onCreate={(choice) => void add(() => connectTo(choice))} />}
    </Dialog>
  );
}

/**
 * The server's workspace comes first, since the local one stores its id. With a
 * `remoteWorkspaceId` given, nothing is created on the server.
 */
async function connectTo({ url, token, name, remoteWorkspaceId }: RemoteChoice): Promise<Workspace> {
  const server: WorkspaceRemoteServer = {
    url,
    token,
    remoteWorkspaceId: remoteWorkspaceId ?? (await createOnServer(url, token, name)),
  };
  // No parent is given, so the folder goes to the default location; if the slug is taken, the
  // search goes on with "-2", "-3" and so on.
  return bridge().createWorkspace(await findNewFolder(name), name, server);
}

async function createOnServer(url: string, token: string, name: string): Promise<string> {
  const created = await bridge().invokeOnServer(url, token, 'server:createWorkspace', name);
  // An answer without a string `id` throws here, before a local workspace is made.
  return z.object({ id: z.string() }).parse(created).id;
}
