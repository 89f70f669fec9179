/*
 * Shows the stored AI connections as rows and offers adding, editing, renaming, deleting, testing
 * and choosing a default. The list component holds the target of each open dialog in its own
 * state, while a row only reports through callbacks what the user asked for. Changes go out
 * through the bridge or `saveConnection`, and nothing here copies their result into local state:
 * new values come back through the `connections` prop. Default, rename and delete run inside
 * `act`, which turns a failure into a toast. Tests and mid-stream changes catch their own errors,
 * because they report them differently.
 */
import {
  type LlmConnectionWithStatus,
  type MidStreamBehavior,
  resolveMidStreamBehavior,
} from '@orvik/shared/config/llm-connections';
import { getModelDisplayName } from '@orvik/shared/config/models';
import { messageOf } from '@orvik/shared/utils/errors';
import { Activity, Ellipsis, ListPlus, Pencil, Settings2, Star, Trash2 } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { ProviderLogo } from '../../chat/composer/ProviderLogo.tsx';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { Badge } from '../../ui/kit/Badge.tsx';
import { Button, IconButton } from '../../ui/kit/Button.tsx';
import { ConfirmDialog, Dialog } from '../../ui/kit/Dialog.tsx';
import { TextField } from '../../ui/kit/Field.tsx';
import { Menu, MenuCheckItem, MenuItem, MenuSeparator, SubMenu } from '../../ui/kit/Menu.tsx';
import { toast } from '../../ui/toast/toast.ts';
import { ConnectionOverlay } from '../connections/ConnectionOverlay.tsx';
import { expectSuccess, saveConnection } from '../connections/save-connection.ts';
import { SettingsCard, SettingsSection } from '../primitives/SettingsSection.tsx';

type Connection = LlmConnectionWithStatus;
/**
 * How the last test in a row stands; a null `Check` means none was run. `message` is undefined
 * when a test fails without giving a reason, and the status then shows just the general failure
 * label.
 */
type Check = { state: 'running' } | { state: 'valid' } | { state: 'failed'; message: string | undefined };

/** The list of connections. It follows the stored ones by itself. */
export function Connections({ connections }: { connections: readonly Connection[] }) {
  const t = useT();
  // Null keeps the overlay closed, `{}` opens it for a new connection, and `{ connection }` opens
  // it for that one. The object is spread into the overlay's props, so `{}` passes no connection
  // at all.
  const [setup, setSetup] = useState<{ connection?: Connection } | null>(null);
  // The rename dialog is mounted only while this is set, so each opening starts again from the
  // stored name.
  const [renamed, setRenamed] = useState<Connection | null>(null);
  const [deleted, setDeleted] = useState<Connection | null>(null);
  return (
    <SettingsSection
      title={t('settings.ai.connections')}
      description={t('settings.ai.connectionsDesc')}
      action={<Button onClick={() => setSetup({})}>{t('settings.ai.addConnection')}</Button>}
    >
      <SettingsCard>
        {connections.length === 0 && <p className="row text-tertiary">{t('settings.ai.noConnections')}</p>}
        {connections.map((connection) => (
          <ConnectionRow
            key={connection.slug}
            connection={connection}
            isDuplicate={isDuplicateAccount(connection, connections)}
            onEdit={() => setSetup({ connection })}
            onRename={() => setRenamed(connection)}
            onDelete={() => setDeleted(connection)}
          />
        ))}
      </SettingsCard>
      {setup && <ConnectionOverlay {...setup} onClose={() => setSetup(null)} />}
      {renamed && <RenameConnection connection={renamed} onClose={() => setRenamed(null)} />}
      {deleted && (
        <ConfirmDialog
          open
          onOpenChange={() => setDeleted(null)}
          title={t('settings.ai.deleteConnection')}
          confirmLabel={t('common.delete')}
          isDanger
          onConfirm={() => {
            // Closes the dialog before the request is answered. `deleted` in this closure still
            // holds the connection, since the setter only affects the next render, so its slug can
            // be read below.
            setDeleted(null);
            void act(() => expectSuccess(bridge().deleteLlmConnection(deleted.slug)));
          }}
        >
          {t('settings.ai.deleteConnectionConfirm', { name: deleted.name })}
        </ConfirmDialog>
      )}
    </SettingsSection>
  );
}

/**
 * The callbacks take no arguments because the parent has already bound them to this row's
 * connection.
 */
interface ConnectionRowProps {
  connection: Connection;
  /** Another connection has the same account. */
  isDuplicate: boolean;
  /**
   * Used by the menu item and also by the button that appears when the connection isn't
   * authenticated.
   */
  onEdit: () => void;
  onRename: () => void;
  onDelete: () => void;
}

/**
 * Draws one connection with its menu. The test result lives in the row, so testing one connection
 * leaves the status of the others alone, and the slug as key keeps that result when a new
 * connection object arrives for the same slug.
 */
function ConnectionRow({ connection, isDuplicate, onEdit, onRename, onDelete }: ConnectionRowProps) {
  const t = useT();
  const { slug, name, isDefault, isAuthenticated } = connection;
  const [check, setCheck] = useState<Check | null>(null);
  // Both ways of failing, an answer without success and a rejected call, end in the `failed`
  // state. The menu can therefore discard the promise, and `running` is always replaced once the
  // call settles.
  const validate = async () => {
    setCheck({ state: 'running' });
    try {
      const { success, error } = await bridge().testLlmConnection(slug);
      setCheck(success ? { state: 'valid' } : { state: 'failed', message: error });
    } catch (error) {
      setCheck({ state: 'failed', message: messageOf(error) });
    }
  };
  // Read from the connection and not from local state, so the check mark in the submenu moves only
  // when the prop brings the saved value.
  const behavior = resolveMidStreamBehavior(connection);
  // Has its own catch instead of using `act`, so that the toast can say which setting was not
  // changed.
  const setBehavior = async (midStreamBehavior: MidStreamBehavior) => {
    try {
      await saveConnection(connection, { midStreamBehavior });
    } catch (error) {
      console.error('[Settings] Failed to change mid-stream sends:', error);
      toast.error(t('settings.ai.midStream.updateFailed'));
    }
  };
  return (
    <div className="row" data-layout="settings-row">
      <ProviderLogo connection={connection} size={28} />
      <div className="fill">
        <div className="name">
          <span className="truncate">{name}</span>
          {isDefault && <Badge>{t('common.default')}</Badge>}
        </div>
        <p className="wrap-anywhere" aria-live="polite">
          <StatusLine connection={connection} check={check} />
        </p>
        {isDuplicate && <p className="tone-info">{t('settings.ai.duplicateAccount')}</p>}
      </div>
      {!isAuthenticated && <Button onClick={onEdit}>{t('settings.ai.reAuthenticate')}</Button>}
      <Menu
        align="end"
        trigger={
          <IconButton label={`${t('common.more')}: ${name}`}>
            <Ellipsis />
          </IconButton>
        }
      >
        {!isDefault && (
          <MenuItem
            icon={<Star />}
            onSelect={() => void act(() => expectSuccess(bridge().setDefaultLlmConnection(slug)))}
          >
            {t('settings.ai.setAsDefault')}
          </MenuItem>
        )}
        <MenuItem icon={<Pencil />} onSelect={onRename}>
          {t('common.rename')}
        </MenuItem>
        <MenuItem icon={<Settings2 />} onSelect={onEdit}>
          {t('settings.ai.editConnection')}
        </MenuItem>
        <MenuItem icon={<Activity />} onSelect={() => void validate()}>
          {t('settings.ai.validateConnection')}
        </MenuItem>
        <SubMenu icon={<ListPlus />} label={t('settings.ai.midStream.title')}>
          {(['queue', 'steer'] as const).map((value) => (
            <MenuCheckItem key={value} checked={value === behavior} onCheckedChange={() => void setBehavior(value)}>
              {t(`settings.ai.midStream.${value}`)}
            </MenuCheckItem>
          ))}
        </SubMenu>
        <MenuSeparator />
        <MenuItem icon={<Trash2 />} isDanger onSelect={onDelete}>
          {t('settings.ai.deleteConnection')}
        </MenuItem>
      </Menu>
    </div>
  );
}

/** What the connection is; in its place for a while, how a test of it went. */
function StatusLine({ connection, check }: { connection: Connection; check: Check | null }): ReactNode {
  const t = useT();
  // Without a test the value is undefined, which matches no case, and control goes on to the
  // description below. Every state of a test returns here and so hides that description.
  switch (check?.state) {
    case 'running':
      return t('settings.ai.validating');
    case 'valid':
      return <span className="tone-success">{t('settings.ai.connectionValid')}</span>;
    case 'failed':
      return (
        <span className="tone-destructive">
          {t('settings.ai.validationFailed')}
          {check.message && `: ${check.message}`}
        </span>
      );
  }
  const { isAuthenticated, oauthAccountEmail, baseUrl, defaultModel } = connection;
  if (!isAuthenticated) return <span className="tone-destructive">{t('settings.ai.notAuthenticated')}</span>;
  // The account's email wins. Otherwise the host of the base URL is shown, port included: port
  // 8080 on localhost gives `localhost:8080`. `URL.parse` returns null for a missing or malformed
  // address instead of throwing, and then the API key label stands in.
  const access = oauthAccountEmail ?? (URL.parse(baseUrl ?? '')?.host || t('apiSetup.apiKey'));
  // Dropping empty parts avoids a dangling separator: with no default model the line is just the
  // account, host or key label.
  return [access, defaultModel && getModelDisplayName(defaultModel)].filter(Boolean).join(' · ');
}

/**
 * Edits a draft of the name; the stored name changes only through `save`, so cancelling needs no
 * undo.
 */
function RenameConnection({ connection, onClose }: { connection: Connection; onClose: () => void }) {
  const t = useT();
  // The initial value is read once, on mount. A later render with another connection object would
  // not overwrite what the user has typed.
  const [name, setName] = useState(connection.name);
  // The dialog closes at once and doesn't wait for the write; a failure shows up as a toast from
  // `act`.
  const save = () => {
    onClose();
    // Compares the trimmed name, so turning "Work" into "Work " writes nothing.
    if (name.trim() !== connection.name) void act(() => saveConnection(connection, { name: name.trim() }));
  };
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={t('settings.ai.renameConnection')}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button variant="primary" type="submit" form="rename-connection" disabled={!name.trim()}>
            {t('common.save')}
          </Button>
        </>
      }
    >
      <form
        id="rename-connection"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault();
          // Repeats the condition of the save button, so submitting a blank name does nothing and
          // leaves the dialog open.
          if (name.trim()) save();
        }}
      >
        <TextField
          aria-label={t('settings.ai.enterConnectionName')}
          placeholder={t('settings.ai.enterConnectionName')}
          value={name}
          onValueChange={setName}
        />
      </form>
    </Dialog>
  );
}

/**
 * Connections without an account id are never duplicates. Without the early return, two of them
 * would match each other, since undefined equals undefined.
 */
function isDuplicateAccount({ slug, oauthAccountUuid }: Connection, connections: readonly Connection[]): boolean {
  if (!oauthAccountUuid) return false;
  // The slug test keeps a connection from matching itself. If `a` and `b` share an account id,
  // both rows are marked, because the check runs once for each.
  return connections.some((other) => other.slug !== slug && other.oauthAccountUuid === oauthAccountUuid);
}

/**
 * Takes a function and not a promise, so that an error thrown while the call is being made is
 * caught along with a later rejection. Callers can then discard the result with `void`.
 */
async function act(action: () => Promise<void>): Promise<void> {
  try {
    await action();
  } catch (error) {
    console.error('[Settings] Failed to change a connection:', error);
    toast.failure(error);
  }
}
