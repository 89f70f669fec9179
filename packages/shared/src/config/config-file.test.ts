/*
 * Runs the reading, saving, replacing, recovering, backup and reset of the configuration against
 * real files in CONFIG_DIR. Each test starts from an empty folder, lays out files by hand, calls
 * the functions and then looks at what is on disk. Flags that the modules keep per process outlive
 * the wiped folder, so the tests about recovery and backups call those steps directly instead of
 * counting on a load or save to trigger them.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { backupConfigFile } from './config-backups.ts';
import { recoverInterruptedReplace, replaceRecoverably } from './config-write.ts';
import { CONFIG_DIR } from './paths.ts';
import {
  clearAllConfig,
  getNotificationsEnabled,
  loadStoredConfig,
  saveConfig,
  setNotificationsEnabled,
} from './storage.ts';

const file = join(CONFIG_DIR, 'config.json');
/**
 * A string is written as it stands, which lets a test store broken JSON or a byte order mark;
 * anything else is serialized.
 */
const write = (content: unknown) =>
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
const read = () => JSON.parse(readFileSync(file, 'utf8'));
const beside = (pattern: RegExp) => readdirSync(CONFIG_DIR).filter((name) => pattern.test(name));

beforeEach(() => {
  // Deletes everything below CONFIG_DIR, so the tests need it to point at a disposable folder.
  rmSync(CONFIG_DIR, { recursive: true, force: true });
  // ensureConfigDir creates the folder once per process only, so it has to be put back here before
  // a test can write into it.
  mkdirSync(CONFIG_DIR, { recursive: true });
});

// The empty text fails in the parser. The other three are valid JSON but fail the check of the
// shape: no object, no array, and an entry without a rootPath string.
test.each([
  ['', 'Unable to parse config file at'],
  ['null', 'is missing a valid workspaces array'],
  ['{"workspaces":5}', 'is missing a valid workspaces array'],
  ['{"workspaces":[{"id":"a"}]}', 'is missing a valid workspaces array'],
])('a corrupt file (%j) stops every read and change, until it is repaired', (text, message) => {
  write(text);
  const corrupt = expect.objectContaining({
    code: 'CONFIG_CORRUPTED',
    filePath: file,
    message: expect.stringContaining(message),
  });
  expect(() => getNotificationsEnabled()).toThrow(corrupt);
  expect(() => setNotificationsEnabled(false)).toThrow(corrupt);
  // Even a valid new configuration is refused, because saveConfig reads the present file before it
  // replaces it.
  expect(() => saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null })).toThrow(corrupt);
  expect(readFileSync(file, 'utf8')).toBe(text);

  write({ workspaces: [] });
  setNotificationsEnabled(false);
  expect(getNotificationsEnabled()).toBe(false);
});

test('a load repairs in memory, a save keeps what it does not know', () => {
  const rootPath = join(homedir(), 'projects/a');
  writeFileSync(join(CONFIG_DIR, 'config-defaults.json'), '{"defaults":{},"workspaceDefaults":{}}');
  // The byte order mark must not stop the parser. The active id "gone" matches no workspace, so
  // the load falls back to the first one, "a".
  write(
    `\uFEFF${JSON.stringify({
      workspaces: [{ id: 'a', name: 'A', rootPath: '~/projects/a', createdAt: 1 }],
      activeWorkspaceId: 'gone',
      fromTheFuture: { x: 1 },
    })}`,
  );
  const config = loadStoredConfig();
  expect(config).toMatchObject({ activeWorkspaceId: 'a', workspaces: [{ rootPath }] });
  // The folder did not hold a valid workspace, so the load created one there.
  expect(existsSync(join(rootPath, 'config.json'))).toBe(true);

  if (!config) throw new Error('not loaded');
  config.serverConfig = { enabled: true, port: 9100, token: 'T-1' };
  saveConfig(config);
  // The token is left out of a copy; the caller's object keeps it.
  expect(config.serverConfig.token).toBe('T-1');
  // The absolute folder goes back to its "~" form, the missing activeSessionId becomes null, and
  // the unknown key survives because the whole loaded object is spread into the stored one.
  expect(read()).toMatchObject({
    activeWorkspaceId: 'a',
    activeSessionId: null,
    workspaces: [{ rootPath: '~/projects/a' }],
    fromTheFuture: { x: 1 },
    serverConfig: { enabled: true, port: 9100 },
  });
  expect(readFileSync(file, 'utf8')).not.toContain('T-1');
  // The mask drops the file type bits and leaves the permissions.
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(beside(/tmp|rollback/)).toEqual([]);
});

test('where the file cannot be renamed over, the old one steps aside, and comes back after a failure', () => {
  const rollback = `${file}.1.000000000000.rollback`;
  // Acts as a rename that never overwrites, and that also fails the first `failures` times the new
  // file is moved to a free target. Moving the old file aside or back is not counted.
  const refuse = (failures: number): typeof renameSync => {
    let calls = 0;
    return (from, to) => {
      if (existsSync(to)) throw new Error('busy');
      if (from === `${file}.new` && ++calls <= failures) throw new Error('no');
      renameSync(from, to);
    };
  };
  write('old');
  writeFileSync(`${file}.new`, 'new');
  // With one failure: the direct rename is "busy", the old file moves to the rollback name, the
  // second attempt throws "no", and the old file moves back before the error is passed on. The new
  // file stays in place for the next call.
  expect(() => replaceRecoverably(`${file}.new`, file, rollback, refuse(1))).toThrow('no');
  expect(readFileSync(file, 'utf8')).toBe('old');
  replaceRecoverably(`${file}.new`, file, rollback, refuse(0));
  expect(readFileSync(file, 'utf8')).toBe('new');
  expect(existsSync(rollback)).toBe(false);
});

test('a process that died in between leaves no empty installation behind', () => {
  writeFileSync(`${file}.7.0123456789ab.rollback`, '{"workspaces":[]}');
  recoverInterruptedReplace();
  expect(read()).toEqual({ workspaces: [] });
  // With a configuration in place the rollback is only a leftover: it is deleted and must not
  // replace the newer file.
  writeFileSync(`${file}.7.0123456789ab.rollback`, 'older');
  recoverInterruptedReplace();
  expect(read()).toEqual({ workspaces: [] });
  expect(beside(/rollback/)).toEqual([]);
});

test('there is one backup a day, without tokens, for three days', () => {
  write({ workspaces: [{ remoteServer: { url: 'ws://x', token: 'R' } }], serverConfig: { port: 1, token: 'S' } });
  for (const date of ['2020-01-01', '2020-01-02', '2020-01-03']) {
    // The older backups hold a token too, so the check below also covers files written before this
    // run.
    writeFileSync(`${file}.bak-${date}`, '{"serverConfig":{"token":"OLD"},"workspaces":[]}');
  }
  backupConfigFile();
  const backups = beside(/bak/).sort();
  expect(backups).toHaveLength(3);
  // Today's backup is the fourth, so the oldest, 2020-01-01, goes. The dates sort as text, which
  // puts today's at index 2.
  expect(backups.slice(0, 2)).toEqual(['config.json.bak-2020-01-02', 'config.json.bak-2020-01-03']);
  const texts = backups.map((name) => readFileSync(join(CONFIG_DIR, name), 'utf8'));
  expect(texts.join()).not.toMatch(/token/);
  expect(texts[2]).toContain('ws://x');

  write({ workspaces: [], changed: true });
  backupConfigFile();
  // A second call on the same day leaves the first backup as it was.
  expect(readFileSync(join(CONFIG_DIR, backups[2] ?? ''), 'utf8')).toBe(texts[2]);
});

test('a full reset removes configuration, credentials and workspaces, and keeps the backups', async () => {
  write({ workspaces: [] });
  for (const name of [
    'credentials.enc',
    'credentials.enc.last-good',
    'config.json.bak-2020-01-01',
    'preferences.json',
    'config.json.7.0123456789ab.rollback',
  ]) {
    writeFileSync(join(CONFIG_DIR, name), '{}');
  }
  mkdirSync(join(CONFIG_DIR, 'workspaces/my-workspace'), { recursive: true });
  await clearAllConfig();
  expect(loadStoredConfig()).toBeNull();
  expect(readdirSync(CONFIG_DIR).sort()).toEqual(['config.json.bak-2020-01-01', 'preferences.json']);
});
