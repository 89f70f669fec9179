/*
 * Holds the forms that ask how and where to add or reach a workspace. Apart from the first choice,
 * they wrap their fields in `FormStep`, which brings the back and submit buttons and holds off a
 * second submit. The steps trim the input and hand it to a callback; creating the workspace is up
 * to the parent, whose `isCreating` locks the fields meanwhile. A remote workspace takes two
 * stages: `ServerStep` tests an address, then `ConnectRemoteStep` lets the user pick from the
 * workspaces in the answer.
 */
import type { RemoteConnectionTest } from '@orvik/shared/protocol/areas/desktop';
import type { WorkspaceInfo } from '@orvik/shared/protocol/areas/workspaces';
import { messageOf } from '@orvik/shared/utils/errors';
import { ArrowLeft, Cloud, FolderOpen, Sparkles } from 'lucide-react';
import { type FormEvent, type ReactNode, useState } from 'react';
import { useFolderPicker } from '../../chat/composer/use-folder-picker.tsx';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { SecretField, TextField } from '../../ui/kit/Field.tsx';
import { getPathName } from '../../ui/platform-path.ts';
import { OptionCard, RadioCard } from './Cards.tsx';

export interface ChoiceStepProps {
  onCreateNew: () => void;
  onOpenFolder: () => void;
  onConnectRemote: () => void;
}

export function ChoiceStep({ onCreateNew, onOpenFolder, onConnectRemote }: ChoiceStepProps) {
  const t = useT();
  return (
    <div className="grid grid-cols-1 gap-2">
      <OptionCard
        variant="primary"
        icon={<Sparkles />}
        title={t('workspace.createNew')}
        description={t('workspace.createNewDesc')}
        onClick={onCreateNew}
      />
      <OptionCard
        icon={<FolderOpen />}
        title={t('workspace.openFolder')}
        description={t('workspace.openFolderDesc')}
        onClick={onOpenFolder}
      />
      <OptionCard
        icon={<Cloud />}
        title={t('workspace.connectRemote')}
        description={t('workspace.connectRemoteDesc')}
        onClick={onConnectRemote}
      />
    </div>
  );
}

interface FormStepProps {
  /**
   * True while the submitted work runs: the form then ignores another submit, and the back button
   * is disabled.
   */
  isCreating: boolean;
  onBack: () => void;
  /** "Back" unless given. */
  backLabel?: string | undefined;
}

/** The common frame of the screens after the first. */
function FormStep(
  props: FormStepProps & {
    action: string;
    /**
     * Replaces `action` on the submit button while `isCreating` is true.
     */
    busyAction: string;
    disabled: boolean;
    onSubmit: () => void;
    children: ReactNode;
  },
) {
  const { isCreating, onBack, backLabel, action, busyAction, disabled, onSubmit, children } = props;
  const t = useT();
  const submit = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Checked here as well as on the button, since a submit event need not come from a click on
    // it.
    if (!disabled && !isCreating) onSubmit();
  };
  return (
    <form className="grid grid-cols-1 gap-4" onSubmit={submit}>
      {children}
      <footer className="flex items-center gap-2">
        <Button variant="ghost" className="-ml-2" disabled={isCreating} onClick={onBack}>
          {!backLabel && <ArrowLeft className="icon-small" />}
          {backLabel ?? t('common.back')}
        </Button>
        <span className="fill" />
        <Button variant="primary" type="submit" disabled={disabled} isLoading={isCreating}>
          {isCreating ? busyAction : action}
        </Button>
      </footer>
    </form>
  );
}

export interface OpenFolderStepProps extends FormStepProps {
  onCreate: (path: string, name: string) => void;
}

/**
 * Opens an existing folder as a workspace. `path` is null until a folder is chosen; up to then the
 * name field is hidden and the form can't be sent.
 */
export function OpenFolderStep({ onCreate, ...step }: OpenFolderStepProps) {
  const t = useT();
  const [path, setPath] = useState<string | null>(null);
  const [name, setName] = useState('');
  const { browse, dialog } = useFolderPicker({
    isForNewWorkspace: true,
    // A new choice replaces the name with that of the folder, even if the user has typed another
    // one.
    onChoose(chosen) {
      setPath(chosen);
      setName(getPathName(chosen));
    },
  });
  return (
    <FormStep
      {...step}
      action={t('common.open')}
      busyAction={t('workspace.opening')}
      disabled={path === null || name.trim() === ''}
      onSubmit={() => path !== null && onCreate(path, name.trim())}
    >
      <div className="folder-row">
        <span className={path ? 'truncate' : 'truncate text-tertiary'} title={path ?? undefined}>
          {path ?? t('workspace.noFolderSelected')}
        </span>
        <Button disabled={step.isCreating} onClick={() => void browse()}>
          {t('common.browse')}
        </Button>
      </div>
      {path !== null && (
        <TextField
          label={t('workspace.nameLabel')}
          placeholder={t('workspace.myWorkspace')}
          value={name}
          disabled={step.isCreating}
          onValueChange={setName}
        />
      )}
      {dialog}
    </FormStep>
  );
}

export interface CreateStepProps extends FormStepProps {
  /** Without a folder the workspace goes where all others lie. */
  onCreate: (name: string, parentFolder?: string) => void;
}

/**
 * Asks for a name and a location. `folder` and `isDefault` are separate, so a chosen folder
 * survives a change to the default and back: after picking "/data" and then the default,
 * `onCreate` gets no folder; a click on the other card brings "/data" back without the picker.
 */
export function CreateStep({ onCreate, ...step }: CreateStepProps) {
  const t = useT();
  const { isCreating } = step;
  const [name, setName] = useState('');
  const [folder, setFolder] = useState<string | null>(null);
  // Becomes false only where a folder is at hand, so the second card is never checked without one.
  const [isDefault, setDefault] = useState(true);
  const { browse, dialog } = useFolderPicker({
    isForNewWorkspace: true,
    onChoose(path) {
      setFolder(path);
      setDefault(false);
    },
  });
  // Without a folder the click only opens the picker and leaves the default checked, so giving up
  // there changes nothing.
  const chooseFolder = () => (folder ? setDefault(false) : void browse());
  return (
    <FormStep
      {...step}
      action={t('common.create')}
      busyAction={t('workspace.creating')}
      disabled={name.trim() === ''}
      onSubmit={() => onCreate(name.trim(), isDefault ? undefined : (folder ?? undefined))}
    >
      <TextField
        autoFocus
        label={t('workspace.nameLabel')}
        placeholder={t('workspace.myWorkspace')}
        value={name}
        disabled={isCreating}
        onValueChange={setName}
      />
      <fieldset className="grid grid-cols-1 gap-2">
        <legend className="field-label">{t('workspace.locationLabel')}</legend>
        <RadioCard
          name="location"
          checked={isDefault}
          disabled={isCreating}
          title={t('workspace.defaultLocation')}
          subtitle={t('workspace.underDefaultFolder')}
          onChange={() => setDefault(true)}
        />
        <RadioCard
          name="location"
          checked={!isDefault}
          disabled={isCreating}
          title={t('workspace.chooseLocation')}
          subtitle={folder ?? t('workspace.pickLocation')}
          onChange={chooseFolder}
          action={
            <Button disabled={isCreating} onClick={() => void browse()}>
              {t('common.browse')}
            </Button>
          }
        />
      </fieldset>
      {dialog}
    </FormStep>
  );
}

export interface ServerAddress {
  url: string;
  token: string;
}

interface ServerStepProps extends Omit<FormStepProps, 'isCreating'> {
  address: ServerAddress;
  /**
   * May be async: the form stays busy until it settles, and what it throws is shown as the error.
   */
  onConnected: (address: ServerAddress, answer: RemoteConnectionTest) => void | Promise<void>;
}

/** Asks where a server is, and tries it. */
export function ServerStep({ address, onConnected, ...step }: ServerStepProps) {
  const t = useT();
  // `address` only sets the first values; a later change of the prop doesn't reach the fields
  // while the step is mounted.
  const [url, setUrl] = useState(address.url);
  const [token, setToken] = useState(address.token);
  const [isConnecting, setConnecting] = useState(false);
  const [error, setError] = useState<string>();
  // Tests the address and then awaits `onConnected` in the same `try`. A refused connection, a
  // failed call and an error from the parent therefore all end as a message below the fields,
  // which keep their input.
  const connect = async () => {
    setConnecting(true);
    setError(undefined);
    try {
      // The test and the callback get the same trimmed values, so the parent receives exactly what
      // was tried.
      const wanted = { url: url.trim(), token: token.trim() };
      const answer = await bridge().testRemoteConnection(wanted.url, wanted.token);
      // The early return still runs `finally`, which unlocks the form.
      if (!answer.ok) return setError(answer.error ?? t('common.failed'));
      await onConnected(wanted, answer);
    } catch (failure) {
      setError(messageOf(failure));
    } finally {
      // `onConnected` may have replaced this step by now, as in `ConnectRemoteStep`; the form is
      // unlocked for the cases where it stays.
      setConnecting(false);
    }
  };
  return (
    <FormStep
      {...step}
      isCreating={isConnecting}
      action={t('common.connect')}
      busyAction={t('common.connecting')}
      disabled={url.trim() === '' || token.trim() === ''}
      onSubmit={() => void connect()}
    >
      <TextField
        autoFocus
        label={t('common.url')}
        placeholder="wss://"
        value={url}
        disabled={isConnecting}
        onValueChange={setUrl}
      />
      <SecretField
        label={t('workspace.serverAuthToken')}
        value={token}
        disabled={isConnecting}
        onValueChange={setToken}
      />
      {error && (
        <p className="wrap-anywhere text-destructive" role="alert">
          {error}
        </p>
      )}
    </FormStep>
  );
}

export interface RemoteChoice extends ServerAddress {
  /** Absent: a new workspace with the name. */
  remoteWorkspaceId?: string | undefined;
  /**
   * That of the chosen remote workspace, or the typed one for a new workspace.
   */
  name: string;
}

export interface ConnectRemoteStepProps extends FormStepProps {
  onCreate: (choice: RemoteChoice) => void;
}

/** Null stands for a new workspace. */
type RemoteWorkspaceId = string | null;

/**
 * Shows `ServerStep` while `server` is null, then the workspaces of that server and a card for a
 * new one. `address` is kept outside `server`, so going back fills the fields with the last
 * address that worked.
 */
export function ConnectRemoteStep({ onCreate, ...step }: ConnectRemoteStepProps) {
  const t = useT();
  const [address, setAddress] = useState<ServerAddress>({ url: '', token: '' });
  // Kept here and not in the field, so it outlasts a look at an existing workspace, which hides
  // the field.
  const [name, setName] = useState('');
  const [server, setServer] = useState<{ workspaces: readonly WorkspaceInfo[]; isOlder: boolean } | null>(null);
  const [chosenId, setChosenId] = useState<RemoteWorkspaceId>(null);

  if (!server) {
    return (
      <ServerStep
        onBack={step.onBack}
        address={address}
        onConnected={(reached, { remoteWorkspaces = [], serverVersion }) => {
          setAddress(reached);
          // A server that doesn't tell its version counts as older, which brings up the warning.
          setServer({ workspaces: remoteWorkspaces, isOlder: !serverVersion });
          // Starts with the first workspace: for a list of "a" and "b" that is "a", ready to open;
          // for an empty list it is null, and the form asks for a name.
          setChosenId(remoteWorkspaces[0]?.id ?? null);
        }}
      />
    );
  }
  // Undefined for null and also for an id that isn't in the list. Button, name field and submit go
  // by `chosen`, so both cases count as a new workspace.
  const chosen = server.workspaces.find(({ id }) => id === chosenId);
  const submit = () => {
    // An existing workspace keeps its own name, whatever was typed before. For a new one, " Team "
    // becomes "Team", and the absent `remoteWorkspaceId` tells the parent to create it on the
    // server.
    const wanted = chosen ? { remoteWorkspaceId: chosen.id, name: chosen.name } : { name: name.trim() };
    onCreate({ ...address, ...wanted });
  };
  return (
    <FormStep
      {...step}
      onBack={() => setServer(null)}
      action={t(chosen ? 'common.open' : 'common.create')}
      busyAction={t(chosen ? 'workspace.opening' : 'workspace.creating')}
      disabled={!chosen && name.trim() === ''}
      onSubmit={submit}
    >
      {server.isOlder && (
        <p className="rounded-medium bg-info-tint px-3 py-2" role="status">
          {t('workspace.olderServerWarning')}
        </p>
      )}
      <fieldset className="grid max-h-72 grid-cols-1 gap-2 overflow-y-auto p-px">
        <legend className="mb-2 text-secondary">{t('workspace.selectWorkspaceDesc')}</legend>
        {server.workspaces.map((workspace) => (
          <RadioCard
            key={workspace.id}
            name="workspace"
            checked={workspace.id === chosenId}
            autoFocus={workspace === server.workspaces[0]}
            disabled={step.isCreating}
            title={workspace.name}
            onChange={() => setChosenId(workspace.id)}
          />
        ))}
        <RadioCard
          name="workspace"
          checked={!chosen}
          disabled={step.isCreating}
          title={t('workspace.createNew')}
          onChange={() => setChosenId(null)}
        />
      </fieldset>
      {!chosen && (
        <TextField
          autoFocus={server.workspaces.length === 0}
          label={t('workspace.newWorkspaceName')}
          placeholder={t('workspace.myRemoteWorkspace')}
          value={name}
          disabled={step.isCreating}
          onValueChange={setName}
        />
      )}
    </FormStep>
  );
}
