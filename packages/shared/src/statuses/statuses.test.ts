/*
 * Checks status storage, editing and icon download together on real folders: `workspace` makes a
 * temporary workspace, with or without a config file, and the cases then call the exported
 * functions and look at what is on disk. Reading and editing are held to different rules for a
 * damaged file: a read answers with the defaults, an edit throws and leaves the text alone.
 * Sessions and a local HTTP server come in where a deletion or an icon reaches beyond the config
 * file.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createSession, loadSession } from '../sessions/storage.ts';
import { createStatus, deleteStatus, reorderStatuses, resetToDefaults, updateStatus } from './edit.ts';
import { downloadStatusIcon, findStatusIcon, statusNeedsIconDownload } from './icons.ts';
import { getDefaultStatusConfig, listStatuses, loadStatusConfig, validateSessionStatus } from './storage.ts';
import type { StatusConfig } from './types.ts';

/**
 * A string goes into the file as it stands, which allows broken JSON; other values are serialised,
 * and without an argument no config is written. `ids` reads the workspace anew at each call, so it
 * shows what an edit has saved.
 */
function workspace(config?: unknown) {
  const root = mkdtempSync(join(homedir(), 'statuses-'));
  const file = join(root, 'statuses/config.json');
  if (config !== undefined) {
    mkdirSync(join(root, 'statuses'));
    writeFileSync(file, typeof config === 'string' ? config : JSON.stringify(config));
  }
  return { root, file, ids: () => listStatuses(root).map((status) => status.id) };
}

const DEFAULT_IDS = ['backlog', 'todo', 'needs-review', 'done', 'cancelled'];

test('a workspace without a file works with the defaults', () => {
  const { root, file, ids } = workspace();
  expect(ids()).toEqual(DEFAULT_IDS);
  expect(existsSync(file)).toBe(false);
  // Reading puts the icons in place before it looks for the config, so they exist although no
  // config was written.
  expect(readdirSync(join(root, 'statuses/icons'))).toHaveLength(6);
  expect(findStatusIcon(root, 'todo')).toBe(join(root, 'statuses/icons/todo.svg'));
});

const withoutFixed = getDefaultStatusConfig();
// `done` is still listed but no longer fixed, which is enough for the config to count as
// incomplete.
withoutFixed.statuses = withoutFixed.statuses.map((status) => ({ ...status, isFixed: status.id !== 'done' }));

// The three texts fail at different steps: JSON parsing, the check for fixed statuses, and the
// check that `statuses` is an array.
test.each([
  ['cut off', '{"version": 1, "statuses": [{"id": "mine'],
  ['incomplete', JSON.stringify(withoutFixed)],
  ['of another form', '{"statuses": {}}'],
])('a file that is %s reads as the defaults and is never replaced by an edit', async (_name, text) => {
  const logs = [vi.spyOn(console, 'warn'), vi.spyOn(console, 'error')].map((log) => log.mockImplementation(() => {}));
  const { root, file, ids } = workspace(text);
  expect(ids()).toEqual(DEFAULT_IDS);
  expect(() => createStatus(root, { label: 'New', category: 'open' })).toThrow();
  expect(() => reorderStatuses(root, ['done'])).toThrow();
  expect(readFileSync(file, 'utf8')).toBe(text);
  await resetToDefaults(root);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(getDefaultStatusConfig());
  for (const log of logs) log.mockRestore();
});

test('old colours are brought up to date in the file', () => {
  const config: StatusConfig = getDefaultStatusConfig();
  const { root, file } = workspace({
    ...config,
    statuses: config.statuses.map((status) => ({ ...status, color: 'text-info' })),
  });
  expect(loadStatusConfig(root).statuses[0]?.color).toBe('info');
  expect(readFileSync(file, 'utf8')).not.toContain('text-info');
});

test('statuses can be created, changed and put in order', () => {
  const { root, ids } = workspace();
  const create = (label: string) => createStatus(root, { label, category: 'open' });
  // The label gives `needs-review`, which a default status already has, so a number is added.
  // Order 5 comes after the defaults, 0 to 4.
  expect(create('Needs Review')).toMatchObject({ id: 'needs-review-2', order: 5 });
  expect(create('In Progress!').id).toBe('in-progress');
  // Neither label has a character that an id may hold, so both start from `status` and the second
  // gets a number.
  expect([create('待办').id, create('完成').id]).toEqual(['status', 'status-2']);
  expect(create('x'.repeat(40)).id).toHaveLength(30);

  expect(updateStatus(root, 'done', { label: 'Finished' })).toMatchObject({ label: 'Finished', category: 'closed' });
  expect(() => updateStatus(root, 'done', { category: 'open' })).toThrow('Cannot change category of fixed status');

  const before = ids();
  // One unknown id refuses the whole order, including the valid `done` before it.
  expect(() => reorderStatuses(root, ['done', 'x'])).toThrow('Invalid status ID: x');
  expect(ids()).toEqual(before);
  reorderStatuses(root, ['done', 'todo', 'backlog']);
  expect(ids().slice(0, 4)).toEqual(['done', 'todo', 'backlog', 'needs-review']);
});

test('sessions of a deleted status go to "todo"', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { root } = workspace();
  const { id: statusId } = createStatus(root, { label: 'Waiting', category: 'open' });
  const sessions = [
    await createSession(root, { sessionStatus: statusId }),
    await createSession(root, { sessionStatus: 'done' }),
  ];
  expect(await deleteStatus(root, statusId)).toEqual({ migrated: 1 });
  expect(sessions.map(({ id }) => loadSession(root, id)?.sessionStatus)).toEqual(['todo', 'done']);
  expect([validateSessionStatus(root, statusId), validateSessionStatus(root, 'done')]).toEqual(['todo', 'done']);
  await expect(deleteStatus(root, 'todo')).rejects.toThrow("Cannot delete fixed status 'todo'");
  await expect(deleteStatus(root, 'backlog')).rejects.toThrow(
    "Cannot delete default status 'backlog'. Modify it instead.",
  );
  warn.mockRestore();
});

test('icons fetched at the same time reach their own statuses, and no file outside', async () => {
  const { root } = workspace();
  const folder = join(root, 'statuses/icons');
  listStatuses(root);
  // The body repeats the path asked for, so a mix-up between parallel downloads would show in the
  // files.
  const server = createServer((request, response) => {
    response.setHeader('Content-Type', 'image/png').end(request.url);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = server.address();
  const base = `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`;
  try {
    const ids = ['todo', 'done', 'review'];
    await Promise.all(ids.map((id) => downloadStatusIcon(root, id, `${base}/${id}`)));
    expect(ids.map((id) => readFileSync(join(folder, `${id}.png`), 'utf8'))).toEqual(['/todo', '/done', '/review']);
    expect(readdirSync(folder).filter((name) => name.startsWith('.') || name === 'todo.svg')).toEqual([]);
    expect(await downloadStatusIcon(root, '../../x', `${base}/x`)).toBeNull();
  } finally {
    server.close();
  }
  const status = {
    ...getDefaultStatusConfig().statuses[0],
    label: 'x',
    category: 'open',
    isFixed: false,
    isDefault: false,
    order: 0,
  } as const;
  const needs = (id: string, icon: string) => statusNeedsIconDownload(root, { ...status, id, icon });
  // Only the new id with a URL needs a download: `../x` is no usable id, an emoji needs no file,
  // and `done` has its icon from above.
  expect([needs('new', base), needs('../x', base), needs('new', '🙂'), needs('done', base)]).toEqual([
    true,
    false,
    false,
    false,
  ]);
});
