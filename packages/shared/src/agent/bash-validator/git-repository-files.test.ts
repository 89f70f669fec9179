import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { shouldAllowToolInMode } from '../tool-gate.ts';
import { initBashParser } from './parser.ts';

const plansFolderPath = mkdtempSync(join(tmpdir(), 'plans-'));
beforeAll(initBashParser);
afterAll(() => rmSync(plansFolderPath, { recursive: true }));

test.each([
  ['head.md', true],
  ['notes/git.md', true],
  ['r/.git/config', false],
  ['r/.git', false],
  // A bare repository needs this file; the other parts may have any name.
  ['r/HEAD', false],
])('Explore may write %s into the plans folder: %s', (name, allowed) => {
  const path = join(plansFolderPath, name);
  const calls = [
    ['Write', { file_path: path }],
    ['Bash', { command: `echo x > ${path}` }],
  ] as const;
  for (const [tool, input] of calls) {
    expect(shouldAllowToolInMode(tool, input, 'safe', { plansFolderPath }).allowed).toBe(allowed);
  }
});
