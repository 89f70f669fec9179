/*
 * Pins the messages that refused commands get, and which commands get none, against a small rule
 * set of its own. `explain` joins the two steps under test, the judgement and the wording of its
 * result, and returns undefined for a command that is not refused. The bash parser has to be set
 * up before the first judgement. The last tests pretend to run on Windows, and a hook restores the
 * platform after each test.
 */
import { afterEach, beforeAll, expect, test } from 'vitest';
import { initBashParser } from './bash-validator/parser.ts';
import type { MergedPermissionsConfig } from './permissions-types.ts';
import {
  formatBashRejectionMessage,
  getBashRejectionReason,
  normalizeWindowsPathsForBashParser,
} from './rejection-guidance.ts';

beforeAll(initBashParser);

/**
 * No pattern covers `sed`, so its commands are refused and the hint for it can be seen.
 */
const rules: MergedPermissionsConfig = {
  blockedTools: new Set(),
  readOnlyBashPatterns: [
    { regex: /^git\s+(log|diff)/, source: '^git\\s+(log|diff)', comment: 'git log, diff, status' },
    { regex: /^(?=find)find/, source: '^(?=find)find' },
  ],
  blockedCommandHints: [
    {
      command: 'sed',
      reason: 'sed can edit files',
      tryInstead: ['the Read tool'],
      whenNotMatching: '^sed\\s+-n\\b',
      whenNotMatchingRegex: /^sed\s+-n\b/,
    },
  ],
  readOnlyMcpPatterns: [],
  readOnlyMcpVerbs: [],
  allowedApiEndpoints: [],
  displayName: 'Explore',
  shortcutHint: 'SHIFT+TAB',
};

/**
 * `more` replaces whole keys of the rules; lists are not merged.
 */
function explain(command: string, more: Partial<MergedPermissionsConfig> = {}): string | undefined {
  const all = { ...rules, ...more };
  const rejection = getBashRejectionReason(command, all);
  return rejection && formatBashRejectionMessage(rejection, all);
}

test('says nothing about a command that only reads', () => {
  expect(explain(' git log -3 ')).toBeUndefined();
});

test('names the closest pattern, the way out and the rule files', () => {
  const permissionPaths = {
    workspacePath: '/w/permissions.json',
    appDefaultPath: '/c/default.json',
    docsPath: '/d.md',
  };
  // The git pattern accepts `git ` and stops at position 4. `status` is suggested because the
  // pattern's comment names it, it starts with the same two letters as `stat`, and it is only two
  // letters longer.
  expect(
    explain('git stat x', { permissionPaths }),
  ).toBe(`Bash command \`git stat x\` is not in the read-only allowlist.

Matched: \`git \` (4 chars)
Failed at: \`stat\` (position 4)

Did you mean \`git status\` instead of \`git stat\`?

Closest allowlist hint (heuristic): git log, diff, status

To see what commands are allowed in Explore mode, read:
  • /w/permissions.json
  • /c/default.json

To understand the permission system and how to customize:
  • /d.md

Switch to Ask or Allow All mode (SHIFT+TAB) to run it.`);
});

test.each([
  ['git --no-pager log', 'or use: `git log ...`'],
  ['/bin/sed -i s/a/b/ f', 'sed -i edits files in place'],
  ['/bin/sed -i s/a/b/ f', 'Why: sed can edit files\nTry instead:\n  • the Read tool'],
  ['ls > f', 'Bash command blocked: contains ">" operator. This overwrites file contents. Run commands separately'],
  ['ls &', 'contains "&" operator'],
  ['echo $(id)', 'contains $() syntax. Command substitution'],
  ['a\0b', 'contains "\\0" character. Null byte can truncate strings unexpectedly. Switch to'],
  ['ls "', 'could not parse command safely (unclosed double quote).\n\nSwitch to'],
])('explains the refusal of %j', (command, text) => {
  expect(explain(command)).toContain(text);
});

test('a hint keeps to the commands that it is for', () => {
  // Still refused, since no pattern allows `sed`, but the hint's exception matches `sed -n` and so
  // the `Why:` part is left out.
  expect(explain('sed -n 1p f')).not.toContain('Why:');
});

// In the second row only the folder's last backslash changes, because it would escape the closing
// quote. In the third nothing does: one path is in single quotes and `a\b` has no drive.
test.each([
  ['type C:\\Users\\me\\a.txt | more', 'type C:/Users/me/a.txt | more'],
  ['dir "C:\\my dir\\" x', 'dir "C:\\my dir/" x'],
  ["echo 'C:\\a' a\\b", "echo 'C:\\a' a\\b"],
])('rewrites Windows paths in %j', (command, expected) => {
  expect(normalizeWindowsPathsForBashParser(command)).toBe(expected);
});

/**
 * Read once at load, before a test replaces it.
 */
const { platform } = process;
afterEach(() => void Object.defineProperty(process, 'platform', { value: platform }));

test.each([
  ['cat C:\\Users\\me\\a.txt "C:\\My Files\\a.txt"', true],
  // As paths were meant, all of it is the text of `echo`; bash takes the backslash as an escape and runs `id`.
  [`echo "a\\" '" ; id ; echo "'"\\"`, false],
])('on Windows %j may run: %s', (command, expected) => {
  Object.defineProperty(process, 'platform', { value: 'win32' });
  // `echo` is allowed here, so the second row can only be refused for what bash makes of the rest.
  const reading = { ...rules, readOnlyBashPatterns: [{ regex: /^(?:cat|echo)\s/, source: '^' }] };
  expect(getBashRejectionReason(command, reading) === undefined).toBe(expected);
});
