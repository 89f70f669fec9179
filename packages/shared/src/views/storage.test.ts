import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { getDefaultViews, listViews, saveViews } from './storage.ts';

/** Tests may run as a user whom no permission stops. */
const readOnly = vi.hoisted(() => ({ file: '' }));
vi.mock('../utils/files.ts', async (importOriginal) => {
  const files = await importOriginal<typeof import('../utils/files.ts')>();
  return {
    ...files,
    atomicWriteFileSync: (path: string, data: string) => {
      if (path === readOnly.file) throw new Error('EACCES');
      files.atomicWriteFileSync(path, data);
    },
  };
});

function workspace(files: Record<string, string> = {}) {
  const root = mkdtempSync(join(homedir(), 'views-'));
  mkdirSync(join(root, 'labels'));
  for (const [name, text] of Object.entries(files)) writeFileSync(join(root, name), text);
  const read = (name: string) => JSON.parse(readFileSync(join(root, name), 'utf8'));
  return { root, read };
}

test('a new workspace gets the default views, and keeps an empty list', () => {
  const { root, read } = workspace();
  expect(listViews(root)).toEqual(getDefaultViews());
  expect(read('views.json').views).toHaveLength(4);
  saveViews(root, []);
  expect(listViews(root)).toEqual([]);
});

test('a damaged file reads as the defaults and is never replaced', () => {
  const { root } = workspace({ 'views.json': '{"views": [' });
  expect(listViews(root)).toEqual(getDefaultViews());
  expect(() => saveViews(root, [])).toThrow();
  expect(readFileSync(join(root, 'views.json'), 'utf8')).toBe('{"views": [');
});

test('other fields of the file survive', () => {
  const { root, read } = workspace({ 'views.json': '{"version": 3, "note": "x"}' });
  expect(listViews(root)).toEqual([]);
  const view = { id: 'v', name: 'V', expression: 'isFlagged == true' };
  saveViews(root, [view]);
  expect(read('views.json')).toEqual({ version: 3, note: 'x', views: [view] });
});

const smartLabels = [
  { id: 'smart-urgent', name: 'Urgent', extra: 1 },
  { id: 'custom', name: 'Custom' },
];
const moved = [
  { id: 'view-urgent', name: 'Urgent', extra: 1 },
  { id: 'custom', name: 'Custom' },
];

test('views that stood in the label file are moved', () => {
  const labels = [{ id: 'a', name: 'A' }];
  const { root, read } = workspace({ 'labels/config.json': JSON.stringify({ version: 1, labels, smartLabels }) });
  expect(listViews(root)).toEqual(moved);
  expect(read('labels/config.json')).toEqual({ version: 1, labels });
});

test('moved views stay even when the label file cannot be changed', () => {
  const { root, read } = workspace({ 'labels/config.json': JSON.stringify({ version: 1, labels: [], smartLabels }) });
  readOnly.file = join(root, 'labels/config.json');
  expect(listViews(root)).toEqual(moved);
  expect(read('views.json').views).toEqual(moved);
});
