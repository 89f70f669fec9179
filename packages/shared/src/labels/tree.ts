import type { LabelNode } from './types.ts';

/** A label with the way to it, for menus. */
export interface FlatLabel {
  label: LabelNode;
  /** Names of the labels above it, from the top. */
  parentNames: string[];
  /** "Development / Web / "; absent on the top level. */
  parentPath?: string;
}

/** Every label, each before its children, siblings in stored order. */
export function flattenLabels(labels: readonly LabelNode[]): LabelNode[] {
  return labels.flatMap((label) => [label, ...flattenLabels(label.children ?? [])]);
}

export function findLabelById(labels: readonly LabelNode[], id: string): LabelNode | undefined {
  return flattenLabels(labels).find((label) => label.id === id);
}

/** Ids of all labels below one; none for an id that is not in the tree. */
export function getDescendantIds(labels: readonly LabelNode[], id: string): string[] {
  return flattenLabels(findLabelById(labels, id)?.children ?? []).map((label) => label.id);
}

export function collectAllIds(labels: readonly LabelNode[]): Set<string> {
  return new Set(flattenLabels(labels).map((label) => label.id));
}

/** The label's name; for an id that is not in the tree, a name made from the id. */
export function getLabelDisplayName(labels: readonly LabelNode[], id: string): string {
  const label = findLabelById(labels, id);
  if (label) return label.name;
  return id
    .split('-')
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');
}

const byName = new Intl.Collator(undefined, { sensitivity: 'base' });

/** @contract */
export function compareLabelsByName(a: LabelNode, b: LabelNode): number {
  return byName.compare(a.name, b.name);
}

/** A copy of the tree in which every level is sorted by name. */
export function sortLabelsForDisplay(labels: readonly LabelNode[]): LabelNode[] {
  return labels
    .toSorted(compareLabelsByName)
    .map((label) => (label.children ? { ...label, children: sortLabelsForDisplay(label.children) } : label));
}

export function flattenLabelsForMenu(labels: readonly LabelNode[], parentNames: string[] = []): FlatLabel[] {
  return labels.flatMap((label) => [
    { label, parentNames, ...(parentNames.length > 0 && { parentPath: `${parentNames.join(' / ')} / ` }) },
    ...flattenLabelsForMenu(label.children ?? [], [...parentNames, label.name]),
  ]);
}
