import { existsSync, mkdirSync } from 'node:fs';
import { CONFIG_DIR, joinQuenlowManagedPath } from '@orvik/shared/config/paths';
import { atomicWriteFileSync, readJsonFileSync } from '@orvik/shared/utils/files';
import { z } from 'zod';
import { mainLog } from './logger.ts';

const bounds = z.object({
  x: z.number(),
  y: z.number(),
  width: z.number().positive(),
  height: z.number().positive(),
});

const windowEntry = z.object({
  type: z.literal('main'),
  workspaceId: z.string(),
  /** Outer place and size; the system chooses them where the file holds none that can be used. */
  bounds: bounds.optional().catch(undefined),
  /** The small window that shows one session. */
  focused: z.literal(true).optional().catch(undefined),
  /** Address of the page; its query holds what the page keeps there. */
  url: z.string().optional().catch(undefined),
});

/** A window as the next start opens it again. */
export type SavedWindow = z.infer<typeof windowEntry>;

/** The windows at the end of the last run. */
export interface WindowState {
  windows: SavedWindow[];
  lastFocusedWorkspaceId?: string | undefined;
}

/** A failure is only logged: it must not keep the application from ending. */
export function saveWindowState(state: WindowState): void {
  try {
    mkdirSync(CONFIG_DIR, { recursive: true });
    atomicWriteFileSync(stateFile(), JSON.stringify(state, null, 2));
    mainLog.info('[WindowState] Saved window state:', state.windows.length, 'windows');
  } catch (error) {
    mainLog.error('[WindowState] Failed to save window state:', error);
  }
}

/** Null when there is none that can be read; entries that nobody can use are left out. */
export function loadWindowState(): WindowState | null {
  if (!existsSync(stateFile())) return null;
  try {
    const stored = z
      .object({ windows: z.array(z.unknown()), lastFocusedWorkspaceId: z.string().optional().catch(undefined) })
      .parse(readJsonFileSync(stateFile()));
    const windows = stored.windows.flatMap((entry) => windowEntry.safeParse(entry).data ?? []);
    mainLog.info('[WindowState] Loaded window state:', windows.length, 'windows');
    return { ...stored, windows };
  } catch (error) {
    mainLog.error('[WindowState] Failed to load window state:', error);
    return null;
  }
}

function stateFile(): string {
  return joinQuenlowManagedPath(CONFIG_DIR, 'window-state.json');
}
