import { RPC_CHANNELS } from './channels.ts';

const { file, onboarding, settings, skills, window, theme, power } = RPC_CHANNELS;

/** Areas that act on the user's own machine or desktop. */
const LOCAL_AREAS = [
  'remote',
  'workspaces',
  'window',
  'debug',
  'theme',
  'system',
  'update',
  'shell',
  'menu',
  'deeplink',
  'auth',
  'dialog',
  'enterpriseSync',
  'notification',
  'input',
  'power',
  'appearance',
  'tools',
  'caching',
  'rtk',
  'badge',
  'releaseNotes',
  'gitbash',
  'browserPane',
  'agentCommunication',
] as const;

/** Channels that this machine's own server always answers; the server of the shown workspace answers the others. */
export const LOCAL_ONLY_CHANNELS: ReadonlySet<string> = new Set([
  ...LOCAL_AREAS.flatMap(channelsOf),
  file.OPEN_DIALOG,
  // Paths that the user picked on this machine mean nothing to another one.
  file.READ_USER_ATTACHMENT,
  file.READ_USER_ATTACHMENT_BYTES,
  onboarding.GET_AUTH_STATE,
  onboarding.VALIDATE_MCP,
  onboarding.START_MCP_OAUTH,
  onboarding.DEFER_SETUP,
  settings.GET_NETWORK_PROXY,
  settings.SET_NETWORK_PROXY,
  settings.GET_SERVER_CONFIG,
  settings.SET_SERVER_CONFIG,
  settings.GET_SERVER_STATUS,
  skills.OPEN_EDITOR,
  skills.OPEN_FINDER,
]);

/**
 * Channels that only the process behind a window can answer. They stay with it even when the window works on
 * another machine's server alone.
 */
export const HOST_CHANNELS: ReadonlySet<string> = new Set([
  ...(
    ['remote', 'update', 'menu', 'deeplink', 'enterpriseSync', 'notification', 'badge', 'browserPane'] as const
  ).flatMap(channelsOf),
  window.OPEN_WORKSPACE,
  window.OPEN_SESSION_IN_NEW_WINDOW,
  window.CLOSE,
  window.CONFIRM_CLOSE,
  window.CANCEL_CLOSE,
  window.SET_TRAFFIC_LIGHTS,
  window.GET_FOCUS_STATE,
  window.CLOSE_REQUESTED,
  window.FOCUS_STATE,
  theme.SYSTEM_CHANGED,
  power.SET_KEEP_AWAKE,
  settings.SET_NETWORK_PROXY,
  settings.GET_SERVER_CONFIG,
  settings.SET_SERVER_CONFIG,
  settings.GET_SERVER_STATUS,
]);

export function isLocalOnly(channel: string): boolean {
  return LOCAL_ONLY_CHANNELS.has(channel);
}

function channelsOf(area: keyof typeof RPC_CHANNELS): string[] {
  return Object.values(RPC_CHANNELS[area]);
}
