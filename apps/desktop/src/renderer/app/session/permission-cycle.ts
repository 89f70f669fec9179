import { DEFAULT_PERMISSION_MODES, type PermissionMode } from '@orvik/shared/agent/mode-types';

/** The mode that the keys change to. `cycle` are the modes that the workspace's settings name for them. */
export function getNextPermissionMode(
  current: PermissionMode,
  cycle: readonly PermissionMode[] | undefined,
  isGuardedAvailable: boolean,
): PermissionMode {
  const chosen = cycle && cycle.length >= 2 ? cycle : DEFAULT_PERMISSION_MODES;
  const present = new Set(chosen.map((mode) => (mode === 'guarded' && !isGuardedAvailable ? 'ask' : mode)));
  const modes: readonly PermissionMode[] = present.size >= 2 ? [...present] : ['safe', 'ask'];
  return modes[(modes.indexOf(current) + 1) % modes.length] ?? current;
}
