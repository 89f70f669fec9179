/*
 * Runs the shell reading detection and PrerequisiteManager against real files. Before each test a
 * new temporary workspace gets one source guide and a new manager, so read files and rejection
 * counts don't carry over. The browser test also writes its switch and its guide under CONFIG_DIR,
 * which lies outside that workspace and isn't renewed between tests.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { CONFIG_DIR } from '../../config/paths.ts';
import { initBashParser } from '../bash-validator/parser.ts';
import { PrerequisiteManager } from './prerequisite-manager.ts';
import { getBashReadPaths } from './shell-reads.ts';

beforeAll(initBashParser);

let workspaceRootPath: string;
let guide: string;
let manager: PrerequisiteManager;

beforeEach(() => {
  workspaceRootPath = mkdtempSync(join(tmpdir(), 'prerequisites-'));
  guide = join(workspaceRootPath, 'sources', 's', 'guide.md');
  // The manager asks the disk whether a guide exists; without this file the source `s` would have
  // no prerequisite and its tools would pass at once.
  writeFile(guide);
  manager = new PrerequisiteManager({ workspaceRootPath });
});

function writeFile(path: string, content = 'x') {
  mkdirSync(join(path, '..'), { recursive: true });
  writeFileSync(path, content);
}

/**
 * The manager looks the setting up on each browser tool check, so rewriting the file changes the
 * answers of a manager that already exists.
 */
function switchBrowserTool(browserToolEnabled: boolean) {
  const config = { workspaces: [], activeWorkspaceId: null, activeSessionId: null, browserToolEnabled };
  writeFile(join(CONFIG_DIR, 'config.json'), JSON.stringify(config));
}

const home = homedir();

// A file counts when its text reaches the agent: `| head` and `>&2` keep it visible, while `grep`,
// `wc` or a redirect to a file hide it. Relative paths, unknown variables, in-place `sed` and text
// that doesn't parse yield nothing.
test.each([
  ['cat /w/g.md | head -50', ['/w/g.md']],
  ['cat /w/g.md | grep token', []],
  ['cat /w/g.md | wc -l', []],
  ['cat /w/g.md > /tmp/x', []],
  ['cat /w/g.md &> /tmp/x', []],
  ['{ cat /w/g.md; } > /tmp/x', []],
  ['cat /w/g.md 2>/dev/null', ['/w/g.md']],
  ['cat /w/g.md >&2', ['/w/g.md']],
  ['cat /w/g.md &', []],
  ['cat g.md', []],
  ['cat $FILE', []],
  ['cat "$HOME/x.md" ~/y.md', [`${home}/x.md`, `${home}/y.md`]],
  ['/bin/cat /a && command -p cat /b; (cat < /c)', ['/a', '/b', '/c']],
  ['head -n 20 -- /a', ['/a']],
  ["sed -n '1,80p' ~/notes/SKILL.md", [`${home}/notes/SKILL.md`]],
  ["sed -e 's/a/b/' /a", ['/a']],
  ["sed --expression 's/a/b/' /a", ['/a']],
  ["sed -i 's/a/b/' /a", []],
  ["sed --in-place=.bak 's/a/b/' /a", []],
  ["sed --in-pl 's/a/b/' /a", []],
  ['cat <<E /a\nx\nE', []],
  ['cat "/a', []],
])('%j prints %j', (command, files) => {
  expect(getBashReadPaths(command)).toEqual(files);
});

test('a source tool waits once for its guide, and again after a compaction', () => {
  const blocked = {
    allowed: false,
    blockReason: `You must read the source guide before using this tool. Read ${guide} first (Read tool or \`cat\` in Bash), then retry.`,
  };
  expect(manager.checkPrerequisites('mcp__s__list')).toEqual(blocked);
  expect(manager.checkPrerequisites('mcp__s__list')).toEqual({ allowed: true });
  manager.resetReadState();
  // `api_s` and `mcp__s__list` lead to the same guide, hence the same message; it blocks again
  // because the reset cleared the count.
  expect(manager.checkPrerequisites('api_s')).toEqual(blocked);

  manager.resetReadState();
  // The reset before this leaves the count at zero, so the pass below comes from the reading and
  // not from a used-up rejection.
  manager.trackReadTool({ file_path: guide });
  expect(manager.checkPrerequisites('mcp__s__list').allowed).toBe(true);
  expect(manager.checkPrerequisites('mcp__unknown__list').allowed).toBe(true);
  expect(manager.checkPrerequisites('mcp__..__list').allowed).toBe(true);
});

test('a slug with a double underscore has its own guide', () => {
  writeFile(join(workspaceRootPath, 'sources', 's__t', 'guide.md'));
  // The guide of `s` exists as well, so this shows that the longer slug is tried first.
  expect(manager.checkPrerequisites('mcp__s__t__list')).toMatchObject({ blockReason: expect.stringContaining('s__t') });
});

test('the browser tool waits until its guide has been read', () => {
  const browserGuide = join(CONFIG_DIR, 'docs', 'browser-tools.md');
  switchBrowserTool(true);
  // The tool is switched on, but its guide isn't on disk yet, so there is nothing to wait for.
  expect(manager.checkPrerequisites('browser_tool').allowed).toBe(true);
  writeFile(browserGuide);
  // Three calls, because a prerequisite that isn't strict would already give way on the second.
  for (let call = 0; call < 3; call++) {
    expect(manager.checkPrerequisites('mcp__session__browser_tool').allowed).toBe(false);
  }
  expect(manager.checkPrerequisites('mcp__session__other_tool').allowed).toBe(true);
  switchBrowserTool(false);
  expect(manager.checkPrerequisites('browser_tool').allowed).toBe(true);
  switchBrowserTool(true);
  expect(manager.checkBashPrerequisites(`cat ${browserGuide}`).allowed).toBe(true);
  expect(manager.checkPrerequisites('browser_tool').allowed).toBe(true);
});

test('mentioned skills hold back every tool but Read, once', () => {
  manager.registerSkillPrerequisites(['/k/b/SKILL.md', '/k/a/SKILL.md']);
  expect(manager.checkPrerequisites('Read').allowed).toBe(true);
  expect(manager.checkBashPrerequisites('cat /etc/hosts')).toEqual({
    allowed: false,
    blockReason:
      'You must read the skill instruction files before proceeding. Use Read or `cat` via Bash to read: /k/b/SKILL.md, /k/a/SKILL.md',
  });
  // A blocked command doesn't run, so the files that it names must not count as read.
  expect(manager.hasRead('/etc/hosts')).toBe(false);

  // Reading one of the two files shortens the list, and a new list has its own count. So Glob is
  // blocked once for `/k/a/SKILL.md`, then the manager gives up and Grep passes too.
  expect(manager.checkBashPrerequisites('cat /k/b/SKILL.md').allowed).toBe(true);
  expect(manager.checkPrerequisites('Glob').allowed).toBe(false);
  expect(manager.checkPrerequisites('Glob').allowed).toBe(true);
  expect(manager.checkPrerequisites('Grep').allowed).toBe(true);
});
