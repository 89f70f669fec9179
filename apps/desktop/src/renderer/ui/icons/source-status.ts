/*
 * Boils a source's configuration down to one status for display: a local program that the
 * workspace bars comes first, then a recorded connection status, then what the kind of sign-in
 * implies.
 */
import type { LoadedSource } from '@orvik/shared/ports/sources';

const STATUSES = ['connected', 'needs_auth', 'untested', 'failed', 'local_disabled'] as const;

export type SourceStatus = (typeof STATUSES)[number];

/** `localEnabled`: whether the workspace lets sources run programs on this machine. */
export function getSourceConnectionStatus({ config }: LoadedSource, localEnabled = true): SourceStatus {
  if (config.type === 'mcp' && config.mcp?.transport === 'stdio' && !localEnabled) return 'local_disabled';
  // A recorded status that isn't in the list above reads as `untested`.
  if (config.connectionStatus) return STATUSES.find((status) => status === config.connectionStatus) ?? 'untested';
  // An `mcp` source keeps its sign-in kind under `mcp`, others under `api`.
  const authType = config.type === 'mcp' ? config.mcp?.authType : config.api?.authType;
  if (!authType || authType === 'none') return 'connected';
  return config.isAuthenticated ? 'connected' : 'needs_auth';
}
