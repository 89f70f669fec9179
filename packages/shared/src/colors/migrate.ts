import type { LabelConfig, LabelNode } from '../labels/types.ts';
import type { EntityColor } from './types.ts';

/** Utility class names that stood for colours in older files. */
const CLASS_NAMES: ReadonlyMap<string, string> = new Map([
  ['text-accent', 'accent'],
  ['text-info', 'info'],
  ['text-success', 'success'],
  ['text-error', 'destructive'],
  ['text-destructive', 'destructive'],
  ['text-foreground', 'foreground'],
  ['text-warning', 'info'],
]);

/** The present form of a colour from an older file; null when there is nothing to change. */
export function migrateColorValue(old: unknown): { migrated: EntityColor; changed: true } | null {
  const migrated = typeof old === 'string' ? migrateText(old) : undefined;
  return migrated === undefined ? null : { migrated, changed: true };
}

function migrateText(old: string): EntityColor | undefined {
  const name = CLASS_NAMES.get(old);
  if (name) return name;
  const opacity = /^text-foreground\/(\d+)$/.exec(old)?.[1];
  if (opacity) return `foreground/${Math.min(Number(opacity), 100)}`;
  return /^#(?:[\da-f]{6}|[\da-f]{8})$/i.test(old) ? { light: old } : undefined;
}

/** Changes the colours of a whole tree in place and says whether there was anything to change. */
export function migrateLabelColors(config: LabelConfig): boolean {
  return migrateNodes(config.labels);
}

function migrateNodes(nodes: LabelNode[]): boolean {
  let changed = false;
  for (const node of nodes) {
    const migration = migrateColorValue(node.color);
    if (migration) {
      node.color = migration.migrated;
      changed = true;
    }
    if (node.children && migrateNodes(node.children)) changed = true;
  }
  return changed;
}
