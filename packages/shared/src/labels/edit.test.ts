/*
 * Runs the label edits against real workspace folders and reads the results back through the
 * storage functions, so the file on disk is part of what is checked. Tests begin in a new folder,
 * usually without a label file, where the built-in labels apply. Several compare the text of the
 * file before and after a refused or needless edit, which must leave it as it was. Task labels,
 * session cleanup and menu order are covered as well.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createSession, loadSession } from '../sessions/storage.ts';
import {
  createLabel,
  deleteLabel,
  ensureLabelsExist,
  generateLabelSlug,
  moveLabel,
  reorderLabels,
  updateLabel,
} from './edit.ts';
import { getLabel, isValidLabelIdFormat, listLabels, listLabelsFlat, loadLabelConfig } from './storage.ts';
import { ensureTaskItemLabel, ensureTaskLabel, findTaskItemLabelId } from './task-labels.ts';
import { flattenLabelsForMenu, getLabelDisplayName, sortLabelsForDisplay } from './tree.ts';

/**
 * Without a text no label file exists, so stored() can be read only after an edit has written one.
 */
function workspace(text?: string) {
  const root = mkdtempSync(join(homedir(), 'labels-'));
  const file = join(root, 'labels/config.json');
  if (text !== undefined) {
    mkdirSync(join(root, 'labels'));
    writeFileSync(file, text);
  }
  return { root, file, top: () => listLabels(root).map((label) => label.id), stored: () => readFileSync(file, 'utf8') };
}

// Accents and full-width letters are reduced to plain ones, and a long name is cut at 30
// characters, even inside a word. A name with no usable letters gives an empty slug.
test.each([
  ['Sales Leads', 'sales-leads'],
  ['Café Déjà Vu', 'cafe-deja-vu'],
  ['Q&A / Notes', 'q-a-notes'],
  ['ＡＢＣ', 'abc'],
  ['Implement the user authentication flow now', 'implement-the-user-authenticat'],
  ['标签', ''],
])('slug of %s', (name, slug) => {
  expect(generateLabelSlug(name)).toBe(slug);
});

test('a damaged file reads as the defaults and is never replaced by an edit', () => {
  const text = '{"version": 1, "labels": [{"id": "mine"';
  const { root, top, stored } = workspace(text);
  expect(top()).toEqual(['development', 'content', 'priority', 'project']);
  expect(() => createLabel(root, { name: 'New' })).toThrow();
  expect(stored()).toBe(text);

  // A plain file stands where the labels folder should be: reading falls back to the four top
  // labels, while an edit has to fail loudly.
  const unwritable = mkdtempSync(join(homedir(), 'labels-'));
  writeFileSync(join(unwritable, 'labels'), 'in the way');
  expect(listLabels(unwritable)).toHaveLength(4);
  expect(() => createLabel(unwritable, { name: 'New' })).toThrow();
});

test('labels are created under free ids', () => {
  const { root, file, stored } = workspace();
  // The built-in labels already have a bug, deeper in the tree, so ids are unique across all
  // levels and counting starts at 2.
  expect([createLabel(root, { name: 'Bug' }).id, createLabel(root, { name: 'BUG' }).id]).toEqual(['bug-2', 'bug-3']);
  // Both names give an empty slug and fall back to "label", numbered from the second on.
  expect([createLabel(root, { name: '标签' }).id, createLabel(root, { name: '!' }).id]).toEqual(['label', 'label-2']);
  createLabel(root, { name: 'Due', valueType: 'date', parentId: 'code' });
  expect(getLabel(root, 'code')?.children).toEqual([{ id: 'due', name: 'Due', valueType: 'date' }]);
  expect(existsSync(file)).toBe(true);
  const before = stored();
  expect(() => createLabel(root, { name: 'x', parentId: 'nowhere' })).toThrow("Parent label 'nowhere' not found");
  expect(stored()).toBe(before);
});

test('updates change what they name', () => {
  const { root } = workspace();
  const color = getLabel(root, 'priority')?.color;
  // An undefined field leaves the stored value alone, so the label stays a number label; null,
  // used below, removes the field.
  expect(updateLabel(root, 'priority', { name: 'Rank', valueType: undefined })).toEqual({
    id: 'priority',
    name: 'Rank',
    color,
    valueType: 'number',
  });
  expect(updateLabel(root, 'priority', { valueType: null })).toEqual({ id: 'priority', name: 'Rank', color });
});

test('a deleted label leaves every session, with all labels below it', async () => {
  const { root, stored } = workspace();
  const sessions = [
    await createSession(root, { labels: ['development', 'bug::x', 'priority::3'] }),
    await createSession(root, { labels: ['priority'] }),
  ];
  expect(await deleteLabel(root, 'development')).toEqual({ stripped: 2 });
  // The first session loses bug::x along with development, because bug lies below the deleted
  // label and an entry with a value goes too. The second has neither and keeps its list.
  expect(sessions.map(({ id }) => loadSession(root, id)?.labels)).toEqual([['priority::3'], ['priority']]);
  expect(getLabel(root, 'bug')).toBeNull();
  const before = stored();
  await expect(deleteLabel(root, 'development')).rejects.toThrow("Label 'development' not found");
  expect(stored()).toBe(before);
});

test('moving and reordering keep every label', () => {
  const { root, top, stored } = workspace();
  const count = listLabelsFlat(root).length;
  reorderLabels(root, null, ['project', 'priority', 'content', 'development']);
  expect(top()).toEqual(['project', 'priority', 'content', 'development']);
  reorderLabels(root, 'development', ['automation', 'bug', 'code']);
  moveLabel(root, 'content', 'code');
  // Without a target the label moves to the top level, behind those already there.
  moveLabel(root, 'bug');
  expect(top()).toEqual(['project', 'priority', 'development', 'bug']);
  const before = stored();
  // A new order has to name exactly the children of one parent: code is no top label, two of four
  // are too few, and a repeated id does not make up for a missing one. Moving a label below itself
  // is refused too, with itself as the target being reported as a missing parent.
  const refused: [() => void, string][] = [
    [() => reorderLabels(root, null, ['project', 'code']), "Invalid label ID for reorder: 'code'"],
    [() => reorderLabels(root, null, ['project', 'priority']), 'exactly once'],
    [() => reorderLabels(root, null, ['project', 'project', 'priority', 'bug']), 'exactly once'],
    [() => reorderLabels(root, 'bug', []), "Parent label 'bug' has no children"],
    [
      () => moveLabel(root, 'development', 'writing'),
      "Cannot move label 'development' into its own descendant 'writing'",
    ],
    [() => moveLabel(root, 'bug', 'bug'), "Target parent 'bug' not found"],
    [() => moveLabel(root, 'nowhere', 'bug'), "Label 'nowhere' not found"],
  ];
  // The edits are wrapped in functions so that they run here, one by one, against the same tree.
  for (const [edit, message] of refused) expect(edit).toThrow(message);
  expect(stored()).toBe(before);
  expect(listLabelsFlat(root)).toHaveLength(count);
});

test('labels that automations name are created once, under their own ids', () => {
  const { root, stored } = workspace();
  // At 45 characters this id is longer than a slug made from a name may be, yet it comes back
  // uncut.
  const long = `a-${'long'.repeat(10)}-id`;
  const entries = ['due-date::2026-01-30', 'Bad Id', 'bug', long, 'a--b'];
  // The entries return as they were given, with their values, and even the one that is no valid id
  // is handed back.
  expect(ensureLabelsExist(root, entries)).toEqual(entries);
  expect(getLabel(root, 'due-date')).toEqual({ id: 'due-date', name: 'Due Date', color: 'foreground/50' });
  // Each hyphen turns into a space, so two in a row leave two spaces in the name.
  expect(getLabel(root, 'a--b')?.name).toBe('A  B');
  const before = stored();
  ensureLabelsExist(root, entries);
  expect(stored()).toBe(before);
  expect(['a', 'a--b', '-a', 'a-', 'A', ''].map(isValidLabelIdFormat)).toEqual([
    true,
    true,
    false,
    false,
    false,
    false,
  ]);
});

test('every task has a label of its own', () => {
  const children = [
    { id: 'a', name: 'TASK-a-1' },
    { id: 'b', name: 'task-b-7' },
  ];
  const { root } = workspace(
    JSON.stringify({ version: 1, labels: [{ id: 'x', name: ' Task ', valueType: 'number', children }] }),
  );
  // The label is recognized by its name, despite the spaces around it and the unrelated id, and
  // loses its valueType on the way.
  expect(ensureTaskLabel(root)).toBe('x');
  expect(getLabel(root, 'x')).not.toHaveProperty('valueType');
  // The number follows the highest in use, 7 from "task-b-7", whose prefix is read without regard
  // to case. The id is the lower-case form of the name.
  expect(ensureTaskItemLabel(root, 'Fix login form in auth module')).toEqual({
    rootId: 'x',
    itemId: 'task-fix-login-form-in-8',
    name: 'TASK-fix-login-form-in-8',
  });
  const { labels } = loadLabelConfig(root);
  // The first entry that lies below the task label wins: bug does not, b::1 does even with a
  // value, and a comes too late.
  expect(findTaskItemLabelId(['bug', 'b::1', 'a'], labels)).toBe('b');
  // A title without usable letters falls back to "task", and a new workspace starts at 1.
  expect(ensureTaskItemLabel(workspace().root, '任务').name).toBe('TASK-task-1');
});

test('menus show names in order, with the way to them', () => {
  const labels = [
    {
      id: 'z',
      name: 'Zoo',
      children: [
        { id: 'b', name: 'école' },
        { id: 'a', name: 'Apple' },
      ],
    },
    { id: 'y', name: 'art' },
  ];
  // Plain character order would put "Zoo" before "art"; here case does not count. Children follow
  // directly after their parent and carry its name as their path.
  expect(
    flattenLabelsForMenu(sortLabelsForDisplay(labels)).map(({ label, parentPath }) => [label.id, parentPath]),
  ).toEqual([
    ['y', undefined],
    ['z', undefined],
    ['a', 'Zoo / '],
    ['b', 'Zoo / '],
  ]);
  expect(getLabelDisplayName(labels, 'a')).toBe('Apple');
});
