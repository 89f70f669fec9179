/*
 * Builds the page's API from two sources: methods generated from the channel map, which go through
 * the RPC client, and methods written by hand, which ask the host, read the window's settings or
 * combine several steps. getFilePath lends a file to the host under a temporary global name for
 * the length of one request.
 */
import type { RpcClient } from '@orvik/shared/protocol/rpc';
import type { BridgeApi, DesktopApi } from '../shared/desktop-api.ts';
import { buildClientApi } from '../transport/build-client-api.ts';
import { CHANNEL_MAP } from '../transport/channel-map.ts';
import type { BridgeHost } from './bridge-host.ts';
import { startChatGptOAuth, startClaudeOAuth } from './sign-in/account-sign-in.ts';
import { createSignInRunner, runSourceOAuth } from './sign-in/source-sign-in.ts';

/** The object that a window's page finds as `desktopAPI`. */
export function createDesktopApi(client: RpcClient, host: BridgeHost): DesktopApi {
  const { environment, vibrancy } = host.settings;
  const own: BridgeApi = {
    getSetupNeeds: async () => (await client.invoke('onboarding:getAuthState')).setupNeeds,
    isChannelAvailable: (channel) => client.isChannelAvailable(channel),
    getRuntimeEnvironment: () => 'desktop',
    getTransportConnectionState: async () => client.getConnectionState(),
    onTransportConnectionStateChanged: (callback) => client.onConnectionStateChanged(callback),
    reconnectTransport: async () => client.reconnectNow(),
    performOAuth: createSignInRunner((request, signal) => runSourceOAuth(client, host, request, signal)),
    startClaudeOAuth: () => startClaudeOAuth(client, host),
    startChatGptOAuth: (connectionSlug) => startChatGptOAuth(client, host, connectionSlug),
    relaunchApp: () => host.request('app:relaunch'),
    removeWorkspace: (workspaceId) => host.request('workspace:remove', workspaceId),
    invokeOnServer: (url, token, channel, ...args) =>
      host.request('server:invokeOnServer', url, token, channel, ...args),
    transferSessionToWorkspace: (...args) => host.request('session:transferToWorkspace', ...args),
    exportPagePdf: (page) => host.request('__pages:exportPdf', page),
    onTransferProgress: (callback) => host.on('transfer:progress', callback),
    getSystemWarnings: async () => ({
      vcredistMissing: environment.ORVIK_VCREDIST_MISSING === '1',
      downloadUrl: environment.ORVIK_VCREDIST_URL,
    }),
    // Only these two values are passed on; another one, such as 'acrylic', becomes null.
    getWindowVibrancy: () => (vibrancy === 'under-window' || vibrancy === 'mica' ? vibrancy : null),
    changeLanguage: (language) => host.request('i18n:changeLanguage', language),
    getFilePath: (file) => getFilePath(host, file),
  };
  // The hand-written methods come last and so replace generated ones of the same name, such as
  // startClaudeOAuth, which also has to open a page.
  return { ...buildClientApi(client, CHANNEL_MAP), ...own };
}

/** The host can look at a file only while the page holds it under a global name. */
async function getFilePath(host: BridgeHost, file: File): Promise<string | null> {
  // A fresh name keeps requests that run at once from replacing each other's file. Without hyphens
  // it is a plain identifier, which a host can evaluate as an expression.
  const name = `__orvikFile_${crypto.randomUUID().replaceAll('-', '')}`;
  Object.defineProperty(globalThis, name, { value: file, configurable: true });
  try {
    // The await holds back the finally block until the host has looked at the file. An empty path
    // becomes null, the same answer as for a failed request.
    return (await host.request('__file:getPath', name)) || null;
  } catch {
    return null;
  } finally {
    // Works only because the property was defined as configurable; otherwise the page would hold
    // on to the file.
    Reflect.deleteProperty(globalThis, name);
  }
}
