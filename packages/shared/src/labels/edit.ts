/*
 * Changes the label tree of a workspace: creates, updates, deletes, reorders and moves labels, and
 * adds ones that entries name. An edit loads the config with the loader that throws on a damaged
 * file, changes the loaded nodes in place and saves the whole tree. The tree helpers return the
 * nodes themselves, not copies, so a change to a found label or to its `children` reaches the
 * saved config. Checks that fail throw before the save, so a refused edit isn't stored.
 */
import { changeSessions } from '../sessions/change-sessions.ts';
import { makeSlugUnique } from '../utils/slug.ts';
import { isValidLabelIdFormat, loadLabelConfigForEdit, saveLabelConfig } from './storage.ts';
import { collectAllIds, findLabelById, getDescendantIds, getLabelDisplayName } from './tree.ts';
import type { LabelConfig, LabelNode, LabelValueType } from './types.ts';
import { extractLabelId } from './values.ts';

export interface LabelInput {
  name: string;
  color?: LabelNode['color'];
  valueType?: LabelValueType | undefined;
  /** Id of the label to put it under; the top level when absent. */
  parentId?: string | undefined;
}

export interface LabelUpdates {
  name?: string;
  color?: LabelNode['color'];
  /** Null or empty: the label takes no values any more. */
  valueType?: LabelValueType | '' | null | undefined;
}

/**
 * Applied before the hyphens at the ends are trimmed, so the slug may come out a character
 * shorter.
 */
const MAX_SLUG_LENGTH = 30;

/**
 * The id is made unique against the whole tree, not just the new label's level, because lookups
 * and session entries go by id alone. A name without Latin letters or digits gives an empty slug
 * and falls back to 'label'. An absent color or value type leaves its key out of the stored node.
 */
export function createLabel(workspaceRootPath: string, input: LabelInput): LabelNode {
  const config = loadLabelConfigForEdit(workspaceRootPath);
  const { name, color, valueType, parentId } = input;
  const label: LabelNode = {
    id: makeSlugUnique(generateLabelSlug(name) || 'label', collectAllIds(config.labels)),
    name,
    ...(color && { color }),
    ...(valueType && { valueType }),
  };
  if (parentId) {
    const parent = findLabelById(config.labels, parentId);
    if (!parent) throw new Error(`Parent label '${parentId}' not found`);
    parent.children = [...(parent.children ?? []), label];
  } else {
    config.labels.push(label);
  }
  saveLabelConfig(workspaceRootPath, config);
  return label;
}

/**
 * An undefined field means no change. The id stays as it is even when the name changes, so session
 * entries that refer to it still match.
 */
export function updateLabel(workspaceRootPath: string, labelId: string, updates: LabelUpdates): LabelNode {
  const config = loadLabelConfigForEdit(workspaceRootPath);
  const label = findLabelById(config.labels, labelId);
  if (!label) throw new Error(`Label '${labelId}' not found`);
  if (updates.name !== undefined) label.name = updates.name;
  if (updates.color !== undefined) label.color = updates.color;
  // Null and '' both end in the delete; only undefined keeps the present type.
  if (updates.valueType) label.valueType = updates.valueType;
  else if (updates.valueType !== undefined) delete label.valueType;
  saveLabelConfig(workspaceRootPath, config);
  return label;
}

/**
 * Deletes a label with all below it, and takes them from every session. `stripped` counts a session once for each
 * deleted label that it had.
 */
export async function deleteLabel(workspaceRootPath: string, labelId: string): Promise<{ stripped: number }> {
  const config = loadLabelConfigForEdit(workspaceRootPath);
  // Must come before `takeLabel`: once the label is out of the tree, its descendants can't be
  // found through it. An id that isn't in the tree throws in the next step, before anything is
  // saved.
  const deletedIds = [labelId, ...getDescendantIds(config.labels, labelId)];
  takeLabel(config, labelId);
  // Saved before the sessions are changed: a failed write throws here, while they still have their
  // labels.
  saveLabelConfig(workspaceRootPath, config);
  let stripped = 0;
  for (const id of deletedIds) {
    stripped += await changeSessions(workspaceRootPath, ({ labels = [] }) => {
      // Compares ids, not whole entries, so deleting `priority` also takes "priority::3".
      const kept = labels.filter((entry) => extractLabelId(entry) !== id);
      return kept.length < labels.length ? { labels: kept } : undefined;
    });
  }
  return { stripped };
}

/** Puts the labels of one level in a new order. Every one of them must be named, once. */
export function reorderLabels(
  workspaceRootPath: string,
  parentId: string | null | undefined,
  orderedIds: readonly string[],
): void {
  const config = loadLabelConfigForEdit(workspaceRootPath);
  // The array inside the config itself, which is why the new order is spliced into it below
  // instead of being assigned.
  const siblings = parentId ? childrenOf(config, parentId) : config.labels;
  const ordered = orderedIds.map((id) => {
    const label = siblings.find((sibling) => sibling.id === id);
    if (!label) throw new Error(`Invalid label ID for reorder: '${id}'`);
    return label;
  });
  // Anything else would drop a label with all below it, or store one twice.
  if (ordered.length !== siblings.length || new Set(ordered).size !== siblings.length) {
    throw new Error('The new order must name every label of the level exactly once');
  }
  siblings.splice(0, siblings.length, ...ordered);
  saveLabelConfig(workspaceRootPath, config);
}

/** Moves a label with all below it to the end of another level. */
export function moveLabel(workspaceRootPath: string, labelId: string, newParentId?: string | null): void {
  const config = loadLabelConfigForEdit(workspaceRootPath);
  // Has to run while the label is still in the tree, since its descendants are looked up there.
  if (newParentId && getDescendantIds(config.labels, labelId).includes(newParentId)) {
    throw new Error(`Cannot move label '${labelId}' into its own descendant '${newParentId}'`);
  }
  const label = takeLabel(config, labelId);
  if (newParentId) {
    const parent = findLabelById(config.labels, newParentId);
    // Also reached when a label is to go under itself: it has already been taken out, so it isn't
    // found. The file still has it, as nothing was saved.
    if (!parent) throw new Error(`Target parent '${newParentId}' not found`);
    parent.children = [...(parent.children ?? []), label];
  } else {
    config.labels.push(label);
  }
  saveLabelConfig(workspaceRootPath, config);
}

/** Creates the labels that automations name and the workspace lacks. Returns the entries. */
export function ensureLabelsExist(workspaceRootPath: string, entries: readonly string[]): string[] {
  const config = loadLabelConfigForEdit(workspaceRootPath);
  const known = collectAllIds(config.labels);
  // Entries count by id, so "bug::1" and "bug::2" ask for one label. Ids in a wrong format, such
  // as "My Label", are skipped.
  const missing = new Set(entries.map(extractLabelId).filter((id) => !known.has(id) && isValidLabelIdFormat(id)));
  for (const id of missing) {
    // With an empty tree the name is made from the id: 'needs-review' becomes 'Needs Review'.
    config.labels.push({ id, name: getLabelDisplayName([], id), color: 'foreground/50' });
  }
  if (missing.size > 0) saveLabelConfig(workspaceRootPath, config);
  // A copy of the input with values kept, including entries for which no label was created.
  return [...entries];
}

/** May be empty. */
export function generateLabelSlug(name: string): string {
  // "Café Déjà-vu!" becomes "cafe-deja-vu": NFKD splits each accent from its letter so that it can
  // be dropped alone, and the hyphen made from "!" is trimmed. Runs collapse to one hyphen, so
  // trimming one at each end is enough, and it comes after the cut because the cut may leave a
  // hyphen last.
  return name
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, MAX_SLUG_LENGTH)
    .replace(/^-|-$/g, '');
}

function childrenOf(config: LabelConfig, parentId: string): LabelNode[] {
  const parent = findLabelById(config.labels, parentId);
  if (!parent) throw new Error(`Parent label '${parentId}' not found`);
  if (!parent.children) throw new Error(`Parent label '${parentId}' has no children`);
  return parent.children;
}

/** Takes a label out of the tree. */
function takeLabel(config: LabelConfig, labelId: string): LabelNode {
  const label = takeFrom(config.labels, labelId);
  if (!label) throw new Error(`Label '${labelId}' not found`);
  return label;
}

/**
 * Searches a level before going deeper, and removes the label from the array that holds it. A
 * parent that loses its last child keeps an empty `children`.
 */
function takeFrom(level: LabelNode[], labelId: string): LabelNode | undefined {
  const index = level.findIndex((label) => label.id === labelId);
  // Without the test for -1, `splice` would remove the last label of the level.
  if (index !== -1) return level.splice(index, 1)[0];
  for (const { children } of level) {
    const label = children && takeFrom(children, labelId);
    if (label) return label;
  }
  return undefined;
}
