/*
 * Pushes change notices to clients through the event sink of the core. Changes within a workspace
 * are addressed to that workspace and carry its id as first argument, while the theme, the LLM
 * connections and the default permissions go to everyone. Apart from the one for sources, the
 * functions pass a log line, channel and target to one shared helper. Without a sink a notice is
 * dropped, not queued.
 */
import type { ThemeOverride } from '@orvik/shared/config/theme';
import type { LoadedPage } from '@orvik/shared/ports/pages';
import type { LoadedSkill } from '@orvik/shared/ports/skills';
import type { LoadedSource } from '@orvik/shared/ports/sources';
import type { PushArgs } from '@orvik/shared/protocol/channel-types';
import type { PushTarget } from '@orvik/shared/protocol/rpc';
import type { SessionCore } from './core.ts';

/**
 * Calls the sink directly, so this push leaves no line in the log.
 */
export function broadcastSourcesChanged(core: SessionCore, workspaceId: string, sources: LoadedSource[]): void {
  core.eventSink?.('sources:changed', { to: 'workspace', workspaceId }, workspaceId, sources);
}

/**
 * Carries the workspace id but not the statuses, whereas skills and pages send their whole list.
 */
export function broadcastStatusesChanged(core: SessionCore, workspaceId: string): void {
  const line = `Broadcasting statuses changed for ${workspaceId}`;
  broadcast(core, line, 'statuses:changed', { to: 'workspace', workspaceId }, workspaceId);
}

export function broadcastLabelsChanged(core: SessionCore, workspaceId: string): void {
  const line = `Broadcasting labels changed for ${workspaceId}`;
  broadcast(core, line, 'labels:changed', { to: 'workspace', workspaceId }, workspaceId);
}

export function broadcastAutomationsChanged(core: SessionCore, workspaceId: string): void {
  const line = `Broadcasting automations changed for ${workspaceId}`;
  broadcast(core, line, 'automations:changed', { to: 'workspace', workspaceId }, workspaceId);
}

/**
 * A null theme is passed on as it is, so receivers have to handle it.
 */
export function broadcastAppThemeChanged(core: SessionCore, theme: ThemeOverride | null): void {
  broadcast(core, 'Broadcasting app theme changed', 'theme:appChanged', { to: 'all' }, theme);
}

/**
 * Has no payload; the arrival of the channel's event is the entire message.
 */
export function broadcastLlmConnectionsChanged(core: SessionCore): void {
  broadcast(core, 'Broadcasting LLM connections changed', 'LLM_Connection:changed', { to: 'all' });
}

export function broadcastSkillsChanged(core: SessionCore, workspaceId: string, skills: LoadedSkill[]): void {
  const line = `Broadcasting skills changed (${skills.length} skills)`;
  broadcast(core, line, 'skills:changed', { to: 'workspace', workspaceId }, workspaceId, skills);
}

export function broadcastPagesChanged(core: SessionCore, workspaceId: string, pages: LoadedPage[]): void {
  const line = `Broadcasting pages changed (${pages.length} pages)`;
  broadcast(core, line, 'pages:changed', { to: 'workspace', workspaceId }, workspaceId, pages);
}

export function broadcastDefaultPermissionsChanged(core: SessionCore): void {
  broadcast(core, 'Broadcasting default permissions changed', 'permissions:defaultsChanged', { to: 'all' }, null);
}

/**
 * The channel literal is inferred as C, and PushArgs<C> then types the remaining arguments, which
 * ties a payload to its channel at compile time.
 */
function broadcast<C extends string>(
  core: SessionCore,
  line: string,
  channel: C,
  target: PushTarget,
  ...args: PushArgs<C>
): void {
  // Checked before logging, so the log doesn't report a broadcast that nobody could receive.
  if (!core.eventSink) return;
  core.log.info(line);
  core.eventSink(channel, target, ...args);
}
