import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { CONFIG_DIR } from '../config/paths.ts';
import {
  isPathWithinDirectory,
  isPermissionRulesFile,
  isStartupFile,
  matchesAllowedWritePath,
} from './path-containment.ts';

const root = mkdtempSync(join(tmpdir(), 'paths-'));
const plans = join(root, 'session/plans');
mkdirSync(plans, { recursive: true });
mkdirSync(join(root, 'project/deep/er'), { recursive: true });
symlinkSync(join(root, 'project'), join(plans, 'way-out'));
symlinkSync(join(root, 'not-there-yet.txt'), join(plans, 'dangling.md'));
symlinkSync(join(root, 'session'), join(root, 'alias'));
// "<project>/up/../session/plans" reads like the plans folder and lies elsewhere.
symlinkSync(join(root, 'project/deep/er'), join(root, 'up'));

test.each([
  [join(plans, 'new/folder/p.md'), true],
  [plans, true],
  [join(root, 'alias/plans/p.md'), false],
  ['../session/plans/p.md', true],
  ['session/plans/p.md', false],
  [join(plans, '../other.md'), false],
  [join(plans, 'way-out/x'), false],
  [join(plans, 'dangling.md'), false],
  [`${root}/up/../session/plans/p.md`, false],
  [`${plans}\\p.md`, process.platform === 'win32'],
])('a write to %s stays in the plans folder: %s', (target, inside) => {
  expect(isPathWithinDirectory(target, plans, join(root, 'project'))).toBe(inside);
});

test('a folder that is reached through a link holds what lies in it', () => {
  expect(isPathWithinDirectory(join(root, 'alias/plans/p.md'), join(root, 'alias/plans'))).toBe(true);
});

test.each([
  ['/tmp/*', '/tmp/a', true],
  ['/tmp/*', '/tmp/a/b', false],
  ['/tmp/**', '/tmp/a/b', true],
  ['~/out/**', join(homedir(), 'out/x'), true],
  ['*.md', 'a.md', false],
  [`${root}/alias/**`, `${root}/alias/plans/p.md`, true],
  [`${plans}/**`, `${plans}/way-out/x`, false],
])('the glob %s covers %s: %s', (glob, path, covered) => {
  expect(matchesAllowedWritePath(path, [glob], root)).toBe(covered);
});

test('knows the files whose rules bind the agent itself', () => {
  writeFileSync(join(root, 'permissions.json'), '{}');
  symlinkSync(join(root, 'permissions.json'), join(root, 'project/notes.txt'));
  const paths = {
    'permissions.json': true,
    'project/notes.txt': true,
    'sources/crm/permissions.json': true,
    [join(CONFIG_DIR, 'permissions/default.json')]: true,
    'project/permissions.json': false,
    'permissions/readme.md': false,
  };
  const found = Object.keys(paths).map((path) => [path, isPermissionRulesFile(path, root, root)]);
  expect(Object.fromEntries(found)).toEqual(paths);
});

test.each([
  ['~/.bashrc', true],
  ['~/notes.txt', false],
  ['~/.config/nvim/init.lua', false],
  [join(CONFIG_DIR, 'config.json'), true],
  ['automations.json', true],
  ['sources/crm/config.json', true],
  ['sessions/s1/session.jsonl', true],
  ['sessions/s1/plans/p.md', false],
  ['project/config.json', false],
  ['/proc/self/cwd/notes.txt', true],
])('%s can start something by itself: %s', (path, expected) => {
  expect(isStartupFile(path, root, root)).toBe(expected);
});
