/*
 * Changes the statuses of a workspace and keeps its sessions in step. Each edit reads the config,
 * alters it in memory and saves it whole; checks come before the save, so a refused edit leaves
 * the file as it was. Deleting a status or resetting the list then moves affected sessions to the
 * fallback status through `changeSessions`.
 */
import { changeSessions } from '../sessions/change-sessions.ts';
import { makeSlugUnique, slugifyName } from '../utils/slug.ts';
import { FALLBACK_STATUS_ID, getDefaultStatusConfig, readStatusConfig, saveStatusConfig } from './storage.ts';
import type { SessionStatusDef, StatusConfig } from './types.ts';

export type StatusInput = Pick<SessionStatusDef, 'label' | 'color' | 'icon' | 'category'>;

const MAX_SLUG_LENGTH = 30;

export function createStatus(workspaceRootPath: string, input: StatusInput): SessionStatusDef {
  const config = readStatusConfig(workspaceRootPath);
  const { label, color, icon, category } = input;
  // The new status goes last: orders 0, 1 and 4 give 5, and the -1 makes an empty list start at 0.
  // The id comes from the label and is made unique among the existing ids.
  const status: SessionStatusDef = {
    id: makeSlugUnique(slugifyName(label, 'status', MAX_SLUG_LENGTH), new Set(config.statuses.map(({ id }) => id))),
    label,
    color,
    icon,
    category,
    isFixed: false,
    isDefault: false,
    order: Math.max(-1, ...config.statuses.map((other) => other.order)) + 1,
  };
  config.statuses.push(status);
  saveStatusConfig(workspaceRootPath, config);
  return status;
}

export function updateStatus(
  workspaceRootPath: string,
  statusId: string,
  updates: Partial<StatusInput>,
): SessionStatusDef {
  const config = readStatusConfig(workspaceRootPath);
  const status = findStatus(config, statusId);
  const { label, color, icon, category } = updates;
  // Passing a fixed status its present category is allowed, so a form may send all its fields
  // back.
  if (status.isFixed && category !== undefined && category !== status.category) {
    throw new Error('Cannot change category of fixed status');
  }
  // Undefined means "not given", so a field can be replaced here but not removed.
  if (label !== undefined) status.label = label;
  if (color !== undefined) status.color = color;
  if (icon !== undefined) status.icon = icon;
  if (category !== undefined) status.category = category;
  saveStatusConfig(workspaceRootPath, config);
  return status;
}

/** Sessions of the deleted status go to "todo"; the result says how many. */
export async function deleteStatus(workspaceRootPath: string, statusId: string): Promise<{ migrated: number }> {
  const config = readStatusConfig(workspaceRootPath);
  const status = findStatus(config, statusId);
  if (status.isFixed) throw new Error(`Cannot delete fixed status '${statusId}'`);
  if (status.isDefault) throw new Error(`Cannot delete default status '${statusId}'. Modify it instead.`);
  config.statuses = config.statuses.filter((other) => other !== status);
  saveStatusConfig(workspaceRootPath, config);
  return { migrated: await migrateSessionsFromDeletedStatus(workspaceRootPath, statusId) };
}

/** Returns the number of sessions that were moved to "todo". */
export function migrateSessionsFromDeletedStatus(workspaceRootPath: string, statusId: string): Promise<number> {
  return changeSessions(workspaceRootPath, (session) =>
    session.sessionStatus === statusId ? { sessionStatus: FALLBACK_STATUS_ID } : undefined,
  );
}

/** Gives the named statuses the places 0, 1, 2 and so on; others keep theirs. */
export function reorderStatuses(workspaceRootPath: string, orderedIds: readonly string[]): void {
  const config = readStatusConfig(workspaceRootPath);
  // All ids are checked before any place changes. Naming only some statuses can leave two with the
  // same place: with a, b, c at 0, 1, 2, the order c, a gives c 0 and a 1, while b keeps 1.
  const unknown = orderedIds.find((id) => !config.statuses.some((status) => status.id === id));
  if (unknown !== undefined) throw new Error(`Invalid status ID: ${unknown}`);
  for (const [order, id] of orderedIds.entries()) findStatus(config, id).order = order;
  saveStatusConfig(workspaceRootPath, config);
}

/** Also the way out of a damaged file. Icons stay. */
export async function resetToDefaults(workspaceRootPath: string): Promise<void> {
  // The present config is not read, so a damaged one cannot get in the way.
  const defaults = getDefaultStatusConfig();
  saveStatusConfig(workspaceRootPath, defaults);
  const known = new Set(defaults.statuses.map((status) => status.id));
  // Sessions without a status, or with one that is among the defaults, are left alone.
  await changeSessions(workspaceRootPath, ({ sessionStatus }) =>
    sessionStatus && !known.has(sessionStatus) ? { sessionStatus: FALLBACK_STATUS_ID } : undefined,
  );
}

/**
 * Returns the object inside `config`, not a copy: callers change it in place and then save the
 * config.
 */
function findStatus(config: StatusConfig, statusId: string): SessionStatusDef {
  const status = config.statuses.find(({ id }) => id === statusId);
  if (!status) throw new Error(`Status '${statusId}' not found`);
  return status;
}
