/*
 * Runs `validateFilePath` on a real folder tree whose home folder is itself a link, so a path and
 * its allowed roots compare only once both are resolved. `beforeAll` builds the tree and points
 * HOME and TMPDIR into it, before a test asks for either. One table holds paths that come back
 * resolved, the other paths that throw, told apart by a part of the message.
 */
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { validateFilePath } from './file-access.ts';

// The temporary folder holds the test's home, so it must not count as allowed by itself.
const root = realpathSync(mkdtempSync(join(tmpdir(), 'orvik-access-')));
const home = join(root, 'home');

beforeAll(() => {
  for (const folder of ['real-home/.ssh', 'real-home/project', 'real-home-x', 'tmp', 'outside']) {
    mkdirSync(join(root, folder), { recursive: true });
  }
  // Must precede the `way-out` link, which is created through `home` and so lands in `real-home`.
  symlinkSync(join(root, 'real-home'), home);
  writeFileSync(join(root, 'outside/file.txt'), '');
  symlinkSync(join(root, 'outside'), join(home, 'way-out'));
  vi.stubEnv('HOME', home);
  vi.stubEnv('TMPDIR', join(root, 'tmp'));
});
afterAll(() => vi.unstubAllEnvs());

test.each([
  ['~/project/environment.txt', 'real-home/project/environment.txt'],
  ['tmp/new.txt', 'tmp/new.txt'],
  ['outside/file.txt', 'outside/file.txt'],
])('%s may be read, in a home folder that is a link', (path, real) => {
  expect(homedir()).toBe(home);
  const given = path.startsWith('~') ? path : join(root, path);
  expect(validateFilePath(given, ['', join(root, 'outside')])).toBe(join(root, real));
});

// `real-home-x` begins like `real-home`, so comparing plain prefixes would let it in.
// `not-there-yet.txt` doesn't exist, yet the link above it still has to be followed.
test.each([
  ['project/file.txt', /Only absolute/],
  ['/etc/passwd', /outside allowed/],
  ['~/way-out/file.txt', /outside allowed/],
  ['~/way-out/not-there-yet.txt', /outside allowed/],
  [join(root, 'real-home-x/file.txt'), /outside allowed/],
  ['~/.ssh/config', /sensitive/],
  ['~/project/.env', /sensitive/],
  ['~/project/.env.local', /sensitive/],
  ['~/project/Secrets.txt', /sensitive/],
  ['~/project/server.pem', /sensitive/],
])('%s may not', (path, reason) => {
  expect(() => validateFilePath(path)).toThrow(reason);
});
