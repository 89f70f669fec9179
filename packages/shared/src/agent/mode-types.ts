/**
 * How much an agent may do on its own. The stored names are written to session files, configuration,
 * RPC payloads and tool schemas.
 */
export type PermissionMode = 'safe' | 'ask' | 'guarded' | 'allow-all';

/** The names that the model and error texts see. */
export type CanonicalPermissionMode = 'explore' | 'ask' | 'guarded' | 'execute';

export interface PermissionModeDisplay {
  displayName: string;
  shortName: string;
  description: string;
  /** Path data of one stroked outline icon on a 24-unit square. */
  svgPath: string;
  colorClass: { text: string; bg: string; border: string };
}

/** From the least to the most permissive. */
export const PERMISSION_MODE_ORDER: readonly PermissionMode[] = ['safe', 'ask', 'guarded', 'allow-all'];

/** What the mode switch cycles through unless configured otherwise. */
export const DEFAULT_PERMISSION_MODES: readonly PermissionMode[] = ['safe', 'ask', 'allow-all'];

export const PERMISSION_MODE_TO_CANONICAL: Readonly<Record<PermissionMode, CanonicalPermissionMode>> = {
  safe: 'explore',
  ask: 'ask',
  guarded: 'guarded',
  'allow-all': 'execute',
};

/** Keys that switch the mode, as refusal texts name them. */
export const MODE_SWITCH_SHORTCUT = 'SHIFT+TAB';

export const PERMISSION_MODE_CONFIG: Readonly<Record<PermissionMode, PermissionModeDisplay>> = {
  safe: {
    displayName: 'Explore',
    shortName: 'Explore',
    description: 'Read-only exploration. Blocks writes, never prompts.',
    svgPath: 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18zM15.5 8.5l-2 5-5 2 2-5z',
    colorClass: { text: 'text-foreground/60', bg: 'bg-foreground/60', border: 'border-foreground/60' },
  },
  ask: {
    displayName: 'Ask to Edit',
    shortName: 'Ask',
    description: 'Prompts before making edits.',
    svgPath: 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18zM12 8v4.5M12 16h.01',
    colorClass: { text: 'text-info', bg: 'bg-info', border: 'border-info' },
  },
  guarded: {
    displayName: 'Guarded',
    shortName: 'Guarded',
    description: 'Automatic execution; risky actions ask first.',
    svgPath: 'M12 3l7 3v5.5c0 4.4-2.9 7.9-7 9.5-4.1-1.6-7-5.1-7-9.5V6zM9 12l2.2 2.2L15.2 10',
    colorClass: { text: 'text-success', bg: 'bg-success', border: 'border-success' },
  },
  'allow-all': {
    displayName: 'Execute',
    shortName: 'Execute',
    description: 'Automatic execution, no prompts.',
    svgPath: 'M17 2l4 4-4 4M3 11V9a3 3 0 0 1 3-3h15M7 22l-4-4 4-4M21 13v2a3 3 0 0 1-3 3H3',
    colorClass: { text: 'text-accent', bg: 'bg-accent', border: 'border-accent' },
  },
};

const ACCEPTED_NAMES: ReadonlyMap<string, PermissionMode> = new Map<string, PermissionMode>([
  ['safe', 'safe'],
  ['explore', 'safe'],
  ['ask', 'ask'],
  ['ask-to-edit', 'ask'],
  ['ask_to_edit', 'ask'],
  ['ask to edit', 'ask'],
  ['guarded', 'guarded'],
  ['allow-all', 'allow-all'],
  ['execute', 'allow-all'],
]);

/** Reads a stored or typed mode name; null for anything that is none. */
export function parsePermissionMode(mode: string): PermissionMode | null {
  return ACCEPTED_NAMES.get(mode.trim().toLowerCase()) ?? null;
}

/** True for an exact stored name only: RPC arguments get no leniency. */
export function isPermissionMode(value: unknown): value is PermissionMode {
  return PERMISSION_MODE_ORDER.some((mode) => mode === value);
}

export function toCanonicalPermissionMode(mode: PermissionMode): CanonicalPermissionMode {
  return PERMISSION_MODE_TO_CANONICAL[mode];
}

/**
 * True for the modes whose tool calls run without the Explore gate and the Ask prompts.
 * @contract
 */
export function isAutonomousPermissionMode(mode: PermissionMode): boolean {
  return mode === 'allow-all' || mode === 'guarded';
}

/** The mode in which an accepted plan runs, from the mode that was set before Explore. */
export function planExecutionMode(previous?: PermissionMode | null): PermissionMode {
  return previous === 'guarded' ? 'guarded' : 'allow-all';
}

/** Keeps a spawned session from being looser than the session that spawned it. */
export function clampPermissionMode(requested: PermissionMode | undefined, ceiling: PermissionMode): PermissionMode {
  if (!requested) return ceiling;
  return PERMISSION_MODE_ORDER.indexOf(requested) > PERMISSION_MODE_ORDER.indexOf(ceiling) ? ceiling : requested;
}

export function availablePermissionModes(guardedAvailable: boolean, current: PermissionMode): PermissionMode[] {
  return PERMISSION_MODE_ORDER.filter((mode) => mode !== 'guarded' || guardedAvailable || current === 'guarded');
}

/** Reads a stored `cyclablePermissionModes` list; a list that leaves fewer than two modes gives the default one. */
export function parseCyclablePermissionModes(stored: unknown): PermissionMode[] {
  const entries: unknown[] = Array.isArray(stored) ? stored : [];
  const modes = new Set(
    entries.flatMap((entry) => {
      const mode = typeof entry === 'string' ? parsePermissionMode(entry) : null;
      return mode ? [mode] : [];
    }),
  );
  return modes.size >= 2 ? [...modes] : [...DEFAULT_PERMISSION_MODES];
}
