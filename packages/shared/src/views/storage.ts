import { existsSync } from 'node:fs';
import type { EntityColor } from '../colors/types.ts';
import { joinQuenlowManagedPath } from '../config/paths.ts';
import { LABEL_CONFIG_FILE } from '../labels/storage.ts';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync, readJsonFileSync } from '../utils/files.ts';
import { isRecord } from '../utils/records.ts';

export const VIEWS_FILE = 'views.json';

/** The file `views.json` of a workspace. */
export interface ViewsConfig {
  version: number;
  views?: SessionView[];
}

/** A saved filter over the workspace's sessions. */
export interface SessionView {
  id: string;
  name: string;
  description?: string;
  color?: EntityColor;
  /** Over a session's fields, such as `hasUnread == true`. Windows evaluate it. */
  expression: string;
}

/** What every workspace starts with. */
export function getDefaultViews(): SessionView[] {
  return [
    {
      id: 'view-new',
      name: 'New',
      description: 'Sessions with unread messages',
      color: 'accent',
      expression: 'hasUnread == true',
    },
    {
      id: 'view-plan',
      name: 'Plan',
      description: 'Sessions with a pending plan awaiting approval',
      color: 'info',
      expression: 'hasPendingPlan == true',
    },
    {
      id: 'view-explore',
      name: 'Explore',
      description: 'Sessions in Explore (read-only) mode',
      color: 'foreground/50',
      expression: 'permissionMode == "safe"',
    },
    {
      id: 'view-processing',
      name: 'Processing',
      description: 'Sessions where the agent is currently running',
      color: 'success',
      expression: 'isProcessing == true',
    },
  ];
}

/** Never fails. A missing file is created; a damaged one reads as the default views and stays as it is. */
export function loadViewsConfig(workspaceRootPath: string): ViewsConfig {
  try {
    return readViewsConfig(workspaceRootPath);
  } catch (error) {
    debug('[loadViewsConfig] Failed to parse config:', error);
    return { version: 1, views: getDefaultViews() };
  }
}

export function saveViewsConfig(workspaceRootPath: string, config: ViewsConfig): void {
  try {
    atomicWriteFileSync(viewsFile(workspaceRootPath), JSON.stringify(config, null, 2));
  } catch (error) {
    debug('[saveViewsConfig] Failed to save config:', error);
    throw error;
  }
}

export function listViews(workspaceRootPath: string): SessionView[] {
  return loadViewsConfig(workspaceRootPath).views ?? [];
}

/** Replaces the list. Refused while the file is damaged, so that it can still be repaired. */
export function saveViews(workspaceRootPath: string, views: SessionView[]): void {
  saveViewsConfig(workspaceRootPath, { ...readViewsConfig(workspaceRootPath), views });
}

/**
 * Older versions kept views in the label file. Null when there are none to move, or the move failed before they were
 * saved; once they are, they stay, even where the label file cannot be changed.
 */
export function migrateFromSmartLabels(workspaceRootPath: string): ViewsConfig | null {
  const labelFile = joinQuenlowManagedPath(workspaceRootPath, LABEL_CONFIG_FILE);
  try {
    const labels = existsSync(labelFile) ? readJsonFileSync(labelFile) : null;
    if (!hasSmartLabels(labels)) return null;
    const { smartLabels, ...rest } = labels;
    const views = smartLabels.map((view) =>
      typeof view.id === 'string' ? { ...view, id: view.id.replace(/^smart-/, 'view-') } : view,
    );
    const config: ViewsConfig = { version: 1, views };
    saveViewsConfig(workspaceRootPath, config);
    try {
      atomicWriteFileSync(labelFile, JSON.stringify(rest, null, 2));
    } catch (error) {
      debug('[migrateFromSmartLabels] Failed to remove the moved views from the label file:', error);
    }
    return config;
  } catch (error) {
    debug('[migrateFromSmartLabels] Failed to move views:', error);
    return null;
  }
}

function viewsFile(workspaceRootPath: string): string {
  return joinQuenlowManagedPath(workspaceRootPath, VIEWS_FILE);
}

function readViewsConfig(workspaceRootPath: string): ViewsConfig {
  const file = viewsFile(workspaceRootPath);
  if (existsSync(file)) {
    const config = readJsonFileSync(file);
    if (!isViewsConfig(config)) throw new Error(`No views in ${file}`);
    return config;
  }
  const migrated = migrateFromSmartLabels(workspaceRootPath);
  if (migrated) {
    debug('[loadViewsConfig] Migrated from legacy smartLabels');
    return migrated;
  }
  debug('[loadViewsConfig] No config found, seeding with default views');
  const config: ViewsConfig = { version: 1, views: getDefaultViews() };
  saveViewsConfig(workspaceRootPath, config);
  return config;
}

function isViewsConfig(value: unknown): value is ViewsConfig {
  return isRecord(value) && (value.views === undefined || Array.isArray(value.views));
}

function hasSmartLabels(value: unknown): value is { smartLabels: SessionView[] } {
  return isRecord(value) && Array.isArray(value.smartLabels);
}
