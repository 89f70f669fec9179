import { deleteConfigFile } from '@orvik/shared/config/storage';
import { checkCredentialHealth } from '@orvik/shared/credentials/health';
import { getCredentialManager } from '@orvik/shared/credentials/manager';
import { t } from '@orvik/shared/i18n/t';
import type { ConfirmDialogSpec } from '@orvik/shared/protocol/capabilities';
import type { RpcRequestContext, RpcServer } from '@orvik/shared/protocol/rpc';
import { ensureGlobalConfig } from '../../bootstrap/config-artifacts.ts';
import { requestClientConfirmDialog } from '../../transport/capabilities.ts';
import type { HandlerDeps } from '../deps.ts';

export function registerAuthHandlers(server: RpcServer, { platform: { logger } }: Pick<HandlerDeps, 'platform'>): void {
  /** Asks at the caller's screen; false unless the second button was chosen. */
  const confirm = async (
    { clientId }: RpcRequestContext,
    action: string,
    question: Pick<ConfirmDialogSpec, 'title' | 'message' | 'detail'>,
  ): Promise<boolean> => {
    const buttons = [t('common.cancel'), action];
    const dialog: ConfirmDialogSpec = { type: 'warning', buttons, defaultId: 0, cancelId: 0, ...question };
    return (await requestClientConfirmDialog(server, clientId, dialog)).response === 1;
  };

  server.handle('auth:showLogoutConfirmation', (context) =>
    confirm(context, t('auth.logOut'), {
      title: t('auth.logOut'),
      message: t('dialog.logoutConfirmation'),
      detail: t('auth.logOutDetail'),
    }),
  );
  server.handle('auth:showDeleteSessionConfirmation', (context, name) =>
    confirm(context, t('common.delete'), {
      title: t('auth.deleteConversation'),
      message: t('auth.deleteConversationQuestion', { name }),
      detail: t('dialog.reset.cannotUndo'),
    }),
  );

  server.handle('auth:logout', async () => {
    try {
      await deleteAllCredentials();
      deleteConfigFile();
      // The server goes on, and the next set-up needs a configuration to add to.
      ensureGlobalConfig();
    } catch (error) {
      logger.error('Logout error:', error);
      throw error;
    }
    logger.info('Logout complete - cleared all credentials and config');
  });

  server.handle('credentials:healthCheck', () => checkCredentialHealth());
}

async function deleteAllCredentials(): Promise<void> {
  const credentials = getCredentialManager();
  // The list of a store that can't be read is empty, as if there were nothing to delete.
  await credentials.verifyReadable();
  for (const id of await credentials.list()) await credentials.delete(id);
  const left = (await credentials.list()).length;
  if (left > 0) throw new Error(`${left} stored credential(s) could not be deleted`);
}
