import { createLabel, generateLabelSlug, updateLabel } from './edit.ts';
import { loadLabelConfigForEdit } from './storage.ts';
import { getDescendantIds } from './tree.ts';
import type { LabelNode } from './types.ts';
import { extractLabelId } from './values.ts';

const TASK = 'task';
const TASK_COLOR = 'accent';
const TASK_ITEM_NAME = /^TASK-.*-(\d+)$/i;

/** The label under which every task has one of its own. */
export function findTaskLabel(labels: readonly LabelNode[]): LabelNode | undefined {
  return labels.find((label) => label.id === TASK || label.name.trim().toLowerCase() === TASK);
}

/** Returns the label's id. */
export function ensureTaskLabel(workspaceRootPath: string): string {
  const label = findTaskLabel(loadLabelConfigForEdit(workspaceRootPath).labels);
  if (!label) return createLabel(workspaceRootPath, { name: 'Task', color: TASK_COLOR }).id;
  // The label used to carry the task's number as its value.
  if (label.valueType === 'number') updateLabel(workspaceRootPath, label.id, { valueType: null });
  return label.id;
}

/** Creates the label of a new task: "TASK-fix-login-form-in-1". */
export function ensureTaskItemLabel(
  workspaceRootPath: string,
  title: string,
): { rootId: string; itemId: string; name: string } {
  const rootId = ensureTaskLabel(workspaceRootPath);
  const items = findTaskLabel(loadLabelConfigForEdit(workspaceRootPath).labels)?.children ?? [];
  const numbers = items.map((item) => Number(TASK_ITEM_NAME.exec(item.name.trim())?.[1] ?? 0));
  const slug = generateLabelSlug(title).split('-').slice(0, 4).join('-') || TASK;
  const name = `TASK-${slug}-${Math.max(0, ...numbers) + 1}`;
  const { id } = createLabel(workspaceRootPath, { name, color: TASK_COLOR, parentId: rootId });
  return { rootId, itemId: id, name };
}

/** The task that a session's labels name. */
export function findTaskItemLabelId(
  entries: readonly string[] | undefined,
  labels: readonly LabelNode[],
): string | undefined {
  const root = findTaskLabel(labels);
  if (!root) return undefined;
  const taskIds = new Set(getDescendantIds(labels, root.id));
  return entries?.map(extractLabelId).find((id) => taskIds.has(id));
}
