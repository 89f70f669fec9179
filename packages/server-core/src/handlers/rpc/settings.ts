/*
 * Lets clients read and change preferences, drafts, workspace settings and the model of a session,
 * and opens a folder picker on the client that asks. The handlers keep no values of their own:
 * reads go to the stored configuration or the session manager, and writes go back there. The
 * simple on-off settings are registered by a separate function, where one shared saver first
 * requires the configuration and then reduces the value to a boolean.
 */
import { readFileSync } from 'node:fs';
import { getRtkGain, getRtkStatus } from '@orvik/shared/agent/core/rtk-detector';
import {
  deleteSessionDraft,
  ensureConfigDir,
  getAllSessionDrafts,
  getAutoCapitalisation,
  getBrowserToolEnabled,
  getDefaultThinkingLevel,
  getEnable1MContext,
  getExtendedPromptCache,
  getKeepAwakeWhileRunning,
  getNetworkProxySettings,
  getPreferencesPath,
  getRichToolDescriptions,
  getRtkEnabled,
  getSendMessageKey,
  getSessionDraft,
  getSpellCheck,
  getWorkspaceByNameOrId,
  setAutoCapitalisation,
  setBrowserToolEnabled,
  setDefaultThinkingLevel,
  setEnable1MContext,
  setExtendedPromptCache,
  setRichToolDescriptions,
  setRtkEnabled,
  setSendMessageKey,
  setSessionDraft,
  setSpellCheck,
} from '@orvik/shared/config/storage';
import { normalizeThinkingLevel } from '@orvik/shared/config/thinking-levels';
import { t } from '@orvik/shared/i18n/t';
import type { RpcRequestContext, RpcServer } from '@orvik/shared/protocol/rpc';
import { hasErrorCode, messageOf } from '@orvik/shared/utils/errors';
import { atomicWriteFileSync, safeJsonParse } from '@orvik/shared/utils/files';
import { loadWorkspaceConfig } from '@orvik/shared/workspaces/storage';
import { updateWorkspaceSetting } from '../../services/workspace-settings.ts';
import { requestClientOpenFileDialog } from '../../transport/capabilities.ts';
import { requireConfig } from '../../utils/require-config.ts';
import type { HandlerDeps } from '../deps.ts';
import { assertThinkingLevel } from '../utils.ts';

/** Preferences of the user, the application and its workspaces. Windows learn of changes from the watched files. */
export function registerSettingsHandlers(
  server: RpcServer,
  { sessionManager, platform: { logger } }: Pick<HandlerDeps, 'sessionManager' | 'platform'>,
): void {
  registerSwitches(server);

  server.handle('workspaceSettings:get', (_context, workspaceId) => {
    const workspace = getWorkspaceByNameOrId(workspaceId);
    if (!workspace) logger.error(`Workspace not found: ${workspaceId}`);
    // An unknown workspace skips the loading and ends in the same null as a configuration that
    // could not be loaded; only the former is logged here.
    const config = workspace && loadWorkspaceConfig(workspace.rootPath);
    if (!config) return null;
    // Takes the colour theme out of what is sent. The properties named after the spread replace
    // those of the defaults, so a configuration without these entries still yields an empty list
    // of sources and local MCP servers switched on.
    const { colorTheme: _, ...defaults } = config.defaults ?? {};
    return {
      ...defaults,
      name: config.name,
      thinkingLevel: normalizeThinkingLevel(defaults.thinkingLevel),
      enabledSourceSlugs: defaults.enabledSourceSlugs ?? [],
      localMcpEnabled: config.localMcpServers?.enabled ?? true,
    };
  });
  server.handle('workspaceSettings:update', (_context, workspaceId, key, value) => {
    // Throws when the key or value is refused, so the log line below appears only for changes that
    // were accepted.
    updateWorkspaceSetting(workspaceId, key, value);
    logger.info(`Workspace setting updated: ${key} = ${JSON.stringify(value)}`);
  });

  server.handle('preferences:read', () => {
    const path = getPreferencesPath();
    try {
      return { content: readFileSync(path, 'utf8'), exists: true, path };
    } catch (error) {
      // Before the first write there is no file, and the client gets an empty object to start
      // from. Any other error is passed on, since preferences that merely could not be read would
      // otherwise look empty and might be overwritten.
      if (hasErrorCode(error, 'ENOENT')) return { content: '{}', exists: false, path };
      throw error;
    }
  });
  server.handle('preferences:write', (_context, content) => {
    try {
      // Only the check matters, its result is not used: the text is stored as the user wrote it,
      // spacing included. For `{ "name"` this throws before the file is touched, and the client
      // gets the message as a failed result.
      safeJsonParse(content);
      // The file can only be written into a folder that exists, so this has to come before the
      // write.
      ensureConfigDir();
      atomicWriteFileSync(getPreferencesPath(), content);
      return { success: true };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  });

  server.handle('drafts:get', (_context, sessionId) => getSessionDraft(sessionId));
  server.handle('drafts:set', (_context, sessionId, draft) => setSessionDraft(sessionId, draft));
  server.handle('drafts:delete', (_context, sessionId) => deleteSessionDraft(sessionId));
  server.handle('drafts:getAll', () => getAllSessionDrafts());

  server.handle('settings:getDefaultThinkingLevel', () => getDefaultThinkingLevel());
  server.handle('settings:setDefaultThinkingLevel', (_context, level) => {
    assertThinkingLevel(level);
    // The setter reports a failed save by its return value. Without this check the client would be
    // told of a success that is lost at the next start.
    if (!setDefaultThinkingLevel(level)) throw new Error('Failed to persist default thinking level');
    return { success: true as const };
  });
  server.handle('settings:getNetworkProxy', () => getNetworkProxySettings());

  // Null stands both for a session that is not found and for one without a model of its own.
  server.handle(
    'session:getModel',
    async (_context, sessionId) => (await sessionManager.getSession(sessionId))?.model ?? null,
  );
  // The workspace id is part of the call but plays no role here. A null model is passed on as it
  // is, which clears the choice, while a null connection becomes undefined.
  server.handle('session:setModel', async (_context, sessionId, _workspaceId, model, connection) => {
    await sessionManager.updateSessionModel(sessionId, model, connection ?? undefined);
    logger.info(`Session ${sessionId} model updated to: ${model}${connection ? ` (connection: ${connection})` : ''}`);
  });

  server.handle('dialog:openFolder', async ({ clientId }) => {
    // The dialog opens on the client that made this request, since the folder is chosen there and
    // not on the server.
    const { canceled, filePaths } = await requestClientOpenFileDialog(server, clientId, {
      title: t('fileDialog.selectWorkingDirectory'),
      properties: ['openDirectory', 'createDirectory'],
    });
    // A cancelled dialog gives null even if it names paths, and so does a confirmed one with an
    // empty list, whose first entry is undefined. With `['/chosen']` the answer is `/chosen`.
    return (!canceled && filePaths[0]) || null;
  });
}

function registerSwitches(server: RpcServer): void {
  // Wraps a setter into a handler. Only a literal `true` switches on; 1 or the text "true" is
  // stored as `false`.
  const saveSwitch = (set: (enabled: boolean) => void) => (_context: RpcRequestContext, enabled: boolean) => {
    // Comes first because the setter's result is not looked at: without a configuration to save
    // to, the call would otherwise pass for a success.
    requireConfig();
    set(enabled === true);
  };

  server.handle('input:getAutoCapitalisation', () => getAutoCapitalisation());
  server.handle('input:setAutoCapitalisation', saveSwitch(setAutoCapitalisation));
  server.handle('input:getSendMessageKey', () => getSendMessageKey());
  server.handle('input:setSendMessageKey', (_context, key) => {
    // The key is no boolean, so `saveSwitch` does not fit, but the configuration must be there for
    // the same reason.
    requireConfig();
    setSendMessageKey(key);
  });
  server.handle('input:getSpellCheck', () => getSpellCheck());
  server.handle('input:setSpellCheck', saveSwitch(setSpellCheck));
  server.handle('power:getKeepAwake', () => getKeepAwakeWhileRunning());
  server.handle('appearance:getRichToolDescriptions', () => getRichToolDescriptions());
  server.handle('appearance:setRichToolDescriptions', saveSwitch(setRichToolDescriptions));
  server.handle('caching:getExtendedPromptCache', () => getExtendedPromptCache());
  server.handle('caching:setExtendedPromptCache', saveSwitch(setExtendedPromptCache));
  server.handle('caching:getEnable1MContext', () => getEnable1MContext());
  server.handle('caching:setEnable1MContext', saveSwitch(setEnable1MContext));
  server.handle('tools:getBrowserToolEnabled', () => getBrowserToolEnabled());
  server.handle('tools:setBrowserToolEnabled', saveSwitch(setBrowserToolEnabled));

  server.handle('rtk:getEnabled', () => getRtkEnabled());
  server.handle('rtk:setEnabled', saveSwitch(setRtkEnabled));
  server.handle('rtk:getStatus', (_context, options) => getRtkStatus(options ?? undefined));
  server.handle('rtk:getGain', () => getRtkGain());
}
