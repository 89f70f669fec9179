import type { FileSearchResult } from '@orvik/shared/protocol/areas/files';
import type { ReactNode } from 'react';

/** An entry of a menu at the caret. */
export interface MenuEntry {
  /** Unique among those of its type. */
  id: string;
  type: 'mode' | 'command' | 'folder' | 'file' | 'label' | 'status' | 'skill' | 'source';
  label: string;
  description?: string | undefined;
  icon?: ReactNode;
  path?: string | undefined;
  /** What goes into the text in its place. */
  mention?: string | undefined;
  /** Has a check mark. */
  isActive?: boolean | undefined;
}

export interface MenuSection {
  id: string;
  label: string;
  items: readonly MenuEntry[];
}

const MAX_FILES = 20;

/** Tells entries apart in one menu. */
export function getEntryKey({ type, id }: MenuEntry): string {
  return `${type}:${id}`;
}

/** How well a text fits what was typed: 0 not at all, 1 with other letters between, up to 4 when it is the same. */
export function getMatchScore(text: string, query: string): number {
  const candidate = text.toLowerCase();
  const wanted = query.toLowerCase();
  if (candidate === wanted) return 4;
  if (candidate.startsWith(wanted)) return 3;
  if (candidate.includes(wanted)) return 2;
  let position = 0;
  for (const letter of wanted) {
    position = candidate.indexOf(letter, position) + 1;
    if (position === 0) return 0;
  }
  return 1;
}

/** Each section with what fits; sections without any are gone. Loose matches count only where there are no others. */
export function filterSections(sections: readonly MenuSection[], query: string): MenuSection[] {
  const scoreOf = ({ label, id }: MenuEntry) => Math.max(getMatchScore(label, query), getMatchScore(id, query));
  const best = Math.max(0, ...sections.flatMap(({ items }) => items.map(scoreOf)));
  const needed = Math.min(Math.max(best, 1), 2);
  return sections
    .map((section) => ({ ...section, items: section.items.filter((item) => scoreOf(item) >= needed) }))
    .filter(({ items }) => items.length > 0);
}

/** What fits of all sections in one list, the best first. */
export function searchSections(sections: readonly MenuSection[], query: string, label: string): MenuSection[] {
  const wanted = query.trimEnd().toLowerCase();
  const items = sections
    .flatMap(({ items }) => items)
    .filter((item) => [item.label, item.id, item.description].some((text) => text?.toLowerCase().includes(wanted)));
  const scoreOf = (item: MenuEntry) => Math.max(getMatchScore(item.label, wanted), getMatchScore(item.id, wanted));
  const sorted = items.toSorted((a, b) => scoreOf(b) - scoreOf(a) || a.label.localeCompare(b.label));
  return sorted.length > 0 ? [{ id: 'results', label, items: sorted }] : [];
}

/** Statuses that fit the first step of a query such as "done/sub", the best first. */
export function filterStatesByQuery<State extends { label: string }>(
  states: readonly State[],
  query: string,
): readonly State[] {
  const [wanted] = query
    .split('/')
    .map((part) => part.trim())
    .filter(Boolean);
  if (!wanted) return states;
  const scored = states.map((state) => ({ state, score: getMatchScore(state.label, wanted) }));
  return scored
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || a.state.label.localeCompare(b.state.label))
    .map(({ state }) => state);
}

export function rankFiles(files: readonly FileSearchResult[], query: string): MenuEntry[] {
  const wanted = query.trimEnd();
  if (!wanted) return [];
  const scored = files.map((file) => ({
    file,
    score: Math.min(2, Math.max(getMatchScore(file.name, wanted), getMatchScore(file.relativePath, wanted))),
  }));
  return scored
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, MAX_FILES)
    .map(({ file }) => ({
      id: file.path,
      type: file.type === 'directory' ? 'folder' : 'file',
      label: file.name,
      description: file.relativePath,
      path: file.relativePath,
    }));
}
