/*
 * Checks the anchor files through real folders in the system's temporary directory. The tests
 * cover the exact text on disk, saves that must not write, recovery from damaged files and the
 * copy for a branch. A fresh session folder is made before each test, without a meta folder.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import {
  copyOmniTurnAnchorsForBranch,
  getClaudeTurnAnchor,
  getOmniTurnAnchor,
  saveClaudeTurnAnchor,
  saveOmniTurnAnchor,
} from './turn-anchors.ts';

let session = '';
beforeEach(() => {
  session = mkdtempSync(join(tmpdir(), 'anchors-'));
});
const claudeFile = () => join(session, 'meta/claude-turn-anchors.json');
const omniFile = () => join(session, 'meta/omni-turn-anchors.json');

test('anchors are kept as compact JSON in the order in which their messages were first saved', () => {
  const anchor = { sdkSessionId: 's', sdkMessageUuid: 'msg_1' };
  saveClaudeTurnAnchor(session, 'm1', anchor);
  saveClaudeTurnAnchor(session, 'm2', { ...anchor, sdkMessageUuid: 'msg_2' });
  saveClaudeTurnAnchor(session, 'm1', { ...anchor, sdkSessionId: 't' });
  // The second save of m1 replaces its value but keeps its place before m2.
  expect(readFileSync(claudeFile(), 'utf8')).toBe(
    '{"version":1,"anchors":{"m1":{"sdkSessionId":"t","sdkMessageUuid":"msg_1"},"m2":{"sdkSessionId":"s","sdkMessageUuid":"msg_2"}}}',
  );
  expect(getClaudeTurnAnchor(session, 'm1')).toEqual({ sdkSessionId: 't', sdkMessageUuid: 'msg_1' });
  expect(getClaudeTurnAnchor(session, 'm3')).toBeUndefined();

  // An atomic write puts a new file in place, so an unchanged inode shows that neither save wrote.
  // The first repeats the stored value, the second has an empty sdkSessionId.
  const { ino } = statSync(claudeFile());
  saveClaudeTurnAnchor(session, 'm2', { ...anchor, sdkMessageUuid: 'msg_2' });
  saveClaudeTurnAnchor(session, 'm4', { ...anchor, sdkSessionId: '' });
  expect(statSync(claudeFile()).ino).toBe(ino);
});

test('what a damaged file still holds survives the next save', () => {
  mkdirSync(join(session, 'meta'));
  // Only m1 is a valid anchor: m2 is empty and m3 is a number.
  writeFileSync(omniFile(), '{"anchors":{"m1":"a","m2":"","m3":7}}');
  saveOmniTurnAnchor(session, 'm4', 'b');
  expect(JSON.parse(readFileSync(omniFile(), 'utf8'))).toEqual({ version: 1, anchors: { m1: 'a', m4: 'b' } });

  // This cannot be parsed at all, so reading finds nothing and the next save starts a new file.
  writeFileSync(omniFile(), '{"anchors"');
  expect(getOmniTurnAnchor(session, 'm1')).toBeUndefined();
  saveOmniTurnAnchor(session, 'm5', 'c');
  expect(JSON.parse(readFileSync(omniFile(), 'utf8')).anchors).toEqual({ m5: 'c' });
});

test('a branch gets the anchors of its own messages only', () => {
  const branch = mkdtempSync(join(tmpdir(), 'branch-'));
  saveOmniTurnAnchor(session, 'm1', 'a');
  saveOmniTurnAnchor(session, 'm2', 'b');
  copyOmniTurnAnchorsForBranch(session, branch, ['m3']);
  // With nothing to copy, not even the folder is made.
  expect(existsSync(join(branch, 'meta'))).toBe(false);
  copyOmniTurnAnchorsForBranch(session, branch, ['m2', 'm3']);
  expect(getOmniTurnAnchor(branch, 'm1')).toBeUndefined();
  expect(getOmniTurnAnchor(branch, 'm2')).toBe('b');
});
