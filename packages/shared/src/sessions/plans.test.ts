/*
 * Exercises the plan functions on real folders under the home directory: saving, reading back,
 * listing and deleting, then the parser's defaults and the naming of files. The first test depends
 * on its order, since the later checks use the two files saved at its start.
 */
import { mkdtempSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { ensureSessionDir } from './paths.ts';
import {
  deletePlanFile,
  generatePlanFileName,
  listPlanFiles,
  loadPlanFromFile,
  type Plan,
  parsePlanFromMarkdown,
  savePlanToFile,
} from './plans.ts';

/**
 * Has a step in each status, and one millisecond between the two times so that the "Updated" line
 * is written.
 */
const plan: Plan = {
  id: 'p',
  title: 'Weekly Report',
  state: 'executing',
  context: 'Sum up\n\nthe week.',
  steps: [
    { id: 'step-1', description: 'Collect [x] numbers', status: 'completed', details: 'Read' },
    { id: 'step-2', description: 'Write', status: 'in_progress' },
    { id: 'step-3', description: 'Send', status: 'pending' },
  ],
  refinementHistory: [{ round: 1, feedback: 'Shorter', questions: ['How short?', 'By when?'] }],
  refinementRound: 1,
  createdAt: 0,
  updatedAt: 1,
};

test('a plan is written as Markdown and read back', () => {
  const root = mkdtempSync(join(homedir(), 'plans-'));
  const folder = join(ensureSessionDir(root, 's1'), 'plans');
  const path = savePlanToFile(root, 's1', plan);
  const second = savePlanToFile(root, 's1', plan);
  const today = new Date().toISOString().slice(0, 10);
  expect([path, second].map((file) => basename(file))).toEqual([
    `${today}-weekly-report.md`,
    `${today}-weekly-report-2.md`,
  ]);
  expect(readFileSync(path, 'utf8')).toBe(`# Weekly Report

**Status:** executing
**Created:** 1970-01-01T00:00:00.000Z
**Updated:** 1970-01-01T00:00:00.001Z

## Summary

Sum up

the week.

## Steps

- [x] Collect [x] numbers
  - Tools: Read
- [ ] Write *(in progress)*
- [ ] Send

## Refinement History

### Round 1
**Feedback:** Shorter
**Questions:** How short?, By when?
`);
  const { title, state, context, steps } = plan;
  // The id comes from the file name, not from "p", and the round restarts at 0.
  expect(loadPlanFromFile(root, 's1', basename(path, '.md'))).toMatchObject({
    id: basename(path, '.md'),
    title,
    state,
    context,
    steps: steps.map(({ details: _details, ...step }) => step),
    refinementRound: 0,
  });

  writeFileSync(join(folder, 'notes.txt'), '');
  // This time lies in 2033, so the file saved first must now be listed first.
  utimesSync(path, 2_000_000_000, 2_000_000_000);
  expect(listPlanFiles(root, 's1').map((file) => file.path)).toEqual([path, second]);
  expect([deletePlanFile(root, 's1', basename(path, '.md')), deletePlanFile(root, 's1', 'gone')]).toEqual([
    true,
    false,
  ]);
  expect(() => deletePlanFile(root, 's1', '../../secret')).toThrow('Invalid plan file name');
});

test('hand-written plans are read as far as they go', () => {
  // "Lost" stands where the blank line after the heading belongs, and the parser skips that line.
  // The blank line after "Kept" ends the list before "After".
  expect(
    parsePlanFromMarkdown('**Status:** archived\n## Steps\n- [x] Lost\n- [ ] Kept\n\n- [ ] After', 'x'),
  ).toMatchObject({
    title: 'Untitled Plan',
    state: 'ready',
    context: '',
    steps: [{ id: 'step-1', description: 'Kept', status: 'pending' }],
  });
});

// In the first row the cut at 40 characters leaves 39 letters and a hyphen, which is dropped.
test.each([
  [{ title: `${'a'.repeat(39)} ${'b'.repeat(20)}`, context: '' }, 'a'.repeat(39)],
  [{ title: 'What / Why?: "It"', context: '' }, 'what-why-it'],
  [{ title: '', context: '' }, 'untitled'],
])('file name of %j', (source, slug) => {
  // Drops the ten characters of the date and the hyphen after them.
  expect(generatePlanFileName(source, '/no/such/folder').slice(11)).toBe(slug);
});
