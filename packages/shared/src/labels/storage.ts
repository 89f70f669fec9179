/*
 * Reads and writes the label tree of a workspace as a JSON file, seeding it with defaults when
 * there is none. Loading comes in two forms: a strict one that throws, used for edits, and a
 * lenient one around it that falls back to the defaults, used by the lookups here. Both check the
 * shape of the file and migrate old colors on the way. Nothing is cached, so a lookup reads the
 * file again.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { migrateLabelColors } from '../colors/migrate.ts';
import { joinQuenlowManagedPath } from '../config/paths.ts';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync, readJsonFileSync } from '../utils/files.ts';
import { isRecord } from '../utils/records.ts';
import { findLabelById, flattenLabels } from './tree.ts';
import type { LabelConfig, LabelNode } from './types.ts';

export const LABEL_CONFIG_FILE = 'labels/config.json';

/**
 * Builds new objects on each call, so a caller may change the result, as the label edits do,
 * without altering the defaults for the next one.
 */
export function getDefaultLabelConfig(): LabelConfig {
  return {
    version: 1,
    labels: [
      {
        id: 'development',
        name: 'Development',
        color: { light: '#3B82F6', dark: '#60A5FA' },
        children: [
          { id: 'code', name: 'Code', color: { light: '#4F46E5', dark: '#818CF8' } },
          { id: 'bug', name: 'Bug', color: { light: '#0EA5E9', dark: '#38BDF8' } },
          { id: 'automation', name: 'Automation', color: { light: '#06B6D4', dark: '#22D3EE' } },
        ],
      },
      {
        id: 'content',
        name: 'Content',
        color: { light: '#8B5CF6', dark: '#A78BFA' },
        children: [
          { id: 'writing', name: 'Writing', color: { light: '#7C3AED', dark: '#C4B5FD' } },
          { id: 'research', name: 'Research', color: { light: '#A855F7', dark: '#C084FC' } },
          { id: 'design', name: 'Design', color: { light: '#D946EF', dark: '#E879F9' } },
        ],
      },
      { id: 'priority', name: 'Priority', color: { light: '#F59E0B', dark: '#FBBF24' }, valueType: 'number' },
      { id: 'project', name: 'Project', color: 'foreground/50', valueType: 'string' },
    ],
  };
}

/** Never fails. A missing file is created with the defaults; a damaged one reads as the defaults and stays as it is. */
export function loadLabelConfig(workspaceRootPath: string): LabelConfig {
  try {
    return loadLabelConfigForEdit(workspaceRootPath);
  } catch (error) {
    // Also reached when the defaults can't be written for a missing file; they are then returned
    // without being stored.
    debug('[loadLabelConfig] Failed to load config:', error);
    return getDefaultLabelConfig();
  }
}

/** For changes: throws where `loadLabelConfig` falls back, so that defaults never replace a user's damaged file. */
export function loadLabelConfigForEdit(workspaceRootPath: string): LabelConfig {
  if (existsSync(labelFile(workspaceRootPath))) return readLabelConfig(workspaceRootPath);
  debug('[loadLabelConfig] No config found, seeding with default labels');
  const defaults = getDefaultLabelConfig();
  // If this write fails, the error goes to the caller instead of the defaults.
  saveLabelConfig(workspaceRootPath, defaults);
  return defaults;
}

export function saveLabelConfig(workspaceRootPath: string, config: LabelConfig): void {
  const file = labelFile(workspaceRootPath);
  try {
    mkdirSync(dirname(file), { recursive: true });
    atomicWriteFileSync(file, JSON.stringify(config, null, 2));
  } catch (error) {
    debug('[saveLabelConfig] Failed to save config:', error);
    // Callers rely on the throw: `deleteLabel` must not go on to strip sessions when the tree
    // wasn't stored.
    throw error;
  }
}

/** The top level of the tree. */
export function listLabels(workspaceRootPath: string): LabelNode[] {
  return loadLabelConfig(workspaceRootPath).labels;
}

export function listLabelsFlat(workspaceRootPath: string): LabelNode[] {
  return flattenLabels(listLabels(workspaceRootPath));
}

/**
 * Looks through all levels. With a damaged file the search runs on the defaults, so 'bug' is found
 * there even so.
 */
export function getLabel(workspaceRootPath: string, id: string): LabelNode | null {
  return findLabelById(listLabels(workspaceRootPath), id) ?? null;
}

/** @contract */
export function isValidLabelId(workspaceRootPath: string, id: string): boolean {
  // Asks whether the label exists; `isValidLabelIdFormat` looks only at the spelling.
  return getLabel(workspaceRootPath, id) !== null;
}

/**
 * The optional group lets a single character pass. Hyphens may stand only inside: 'a-b' and 'a--b'
 * pass, while '-a', 'a-', 'A' and the empty string don't. Length isn't limited.
 */
export function isValidLabelIdFormat(id: string): boolean {
  return /^[a-z0-9](?:[a-z0-9-]*[a-z0-9])?$/.test(id);
}

function labelFile(workspaceRootPath: string): string {
  return joinQuenlowManagedPath(workspaceRootPath, LABEL_CONFIG_FILE);
}

function readLabelConfig(workspaceRootPath: string): LabelConfig {
  const file = labelFile(workspaceRootPath);
  const config = readJsonFileSync(file);
  // Catches JSON that parses but has another shape, before the migration gets to work on it.
  if (!isLabelConfig(config)) throw new Error(`No list of labels in ${file}`);
  if (migrateLabelColors(config)) {
    debug('[loadLabelConfig] Migrated old color format, writing back');
    // The migrated config is returned whether or not it could be stored. After a failed write the
    // file still has the old colors, and the next load migrates them again.
    try {
      saveLabelConfig(workspaceRootPath, config);
    } catch {
      // Logged by the save. Labels of a folder that cannot be written are still good to read.
    }
  }
  return config;
}

/**
 * Checks what walking the tree needs: records with lists of records below them. Version, ids and
 * names aren't looked at.
 */
function isLabelConfig(value: unknown): value is LabelConfig {
  return isRecord(value) && isLabelList(value.labels);
}

/**
 * An empty list passes, so a user who deleted every label gets an empty tree and not the defaults.
 */
function isLabelList(value: unknown): value is LabelNode[] {
  return Array.isArray(value) && value.every(isLabelNode);
}

/**
 * Calls back into `isLabelList` for the children, so one wrong node at any depth rejects the whole
 * file. Null children count as none, which the tree helpers accept as well.
 */
function isLabelNode(value: unknown): value is LabelNode {
  return isRecord(value) && (value.children == null || isLabelList(value.children));
}
