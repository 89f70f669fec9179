/*
 * Builds a real git repository with a submodule and a linked worktree, then checks that the gate's
 * verdict on each command matches what git does. A row's settings are appended to the two config
 * files, the command is judged in safe and in ask mode, and then it runs in bash. One shared file,
 * the mark, shows whether a program started: it must be absent after judging, and present after
 * the run only where the row says so.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createAbsentPorts } from '../../ports/ports.ts';
import { PermissionManager } from '../core/permission-manager.ts';
import { runPreToolUseChecks } from '../core/pre-tool-use.ts';
import { setPermissionMode } from '../mode-manager.ts';
import { installDefaultPermissions } from '../permissions-config.ts';
import { initBashParser } from './parser.ts';
import { guardShellEnvironment } from './shell-environment.ts';

const sessionId = 'repository-programs';
const root = realpathSync(mkdtempSync(join(tmpdir(), 'programs-')));
const project = join(root, 'project');
const plans = join(root, 'plans');
const mark = join(root, 'mark');
/** Leaves a mark when git starts it. */
const program = join(root, 'program');
/**
 * The order matters: a row's config goes to index 0, the project, and its subConfig to index 1,
 * the submodule.
 */
const configs = ['project', 'project/sub'].map((folder) => join(root, folder, '.git/config'));
let plainConfigs: string[];

function git(folder: string, args: string[], input = ''): string {
  const identity = ['-c', 'user.name=Test', '-c', 'user.email=test@example.invalid'];
  return execFileSync('git', [...identity, '-C', folder, ...args], { encoding: 'utf8', stdio: 'pipe', input }).trim();
}

beforeAll(async () => {
  await initBashParser();
  installDefaultPermissions();
  mkdirSync(plans);
  writeFileSync(program, `#!/bin/sh\ntouch '${mark}'\nexit 1\n`, { mode: 0o755 });
  for (const folder of [project, join(project, 'sub')]) {
    git(root, ['init', '-q', folder]);
    // Ties .txt files to a diff driver d and a filter f that have no command yet; the textconv and
    // filter settings below supply one.
    writeFileSync(join(folder, '.gitattributes'), '*.txt diff=d filter=f');
    writeFileSync(join(folder, 'a.txt'), 'a');
    git(folder, ['add', '.gitattributes', 'a.txt']);
    git(folder, ['commit', '-qm', 'first']);
  }
  writeFileSync(join(project, '.gitmodules'), '[submodule "sub"]\npath = sub\nurl = ./sub');
  // Needs the commit made in sub: git then stores the folder as a submodule entry that points at
  // it, not as files.
  git(project, ['add', 'sub', '.gitmodules']);
  git(project, ['commit', '-qm', 'second']);
  const signature = 'gpgsig -----BEGIN PGP SIGNATURE-----\n \n x\n -----END PGP SIGNATURE-----\n';
  // Puts a signature header before the blank line that ends the headers, since git asks gpg only
  // about signed commits. The last line break replaces the one that trim took.
  const commit = `${git(project, ['cat-file', 'commit', 'HEAD']).replace('\n\n', `\n${signature}\n`)}\n`;
  git(project, ['reset', '-q', git(project, ['hash-object', '-t', 'commit', '-w', '--stdin'], commit)]);
  git(project, ['worktree', 'add', '-q', join(root, 'worktree')]);
  // Now differs from the committed 'a', so a diff has something to convert and git has to run the
  // clean filter to compare.
  for (const folder of [project, join(project, 'sub')]) writeFileSync(join(folder, 'a.txt'), 'b');
  // `git status` can set off post-index-change but not pre-commit, so hooksPath = .hooks starts
  // the program and .husky doesn't.
  for (const [folder, hook] of [
    ['.husky', 'pre-commit'],
    ['.hooks', 'post-index-change'],
  ] as const) {
    mkdirSync(join(project, folder));
    writeFileSync(join(project, folder, hook), readFileSync(program), { mode: 0o755 });
  }
  writeFileSync(join(project, 'more'), `[core]\nfsmonitor = ${program}`);
  plainConfigs = configs.map((file) => readFileSync(file, 'utf8'));
});
afterAll(() => rmSync(root, { recursive: true }));

const monitor = `[core]\nfsmonitor = ${program}`;
const textconv = `[diff "d"]\ntextconv = ${program}`;
const filter = `[filter "f"]\nclean = ${program}\nsmudge = cat`;
const ssh = `[core]\nsshCommand = ${program}\n[remote "origin"]\nurl = ssh://localhost/x`;
const gpg = `[gpg]\nprogram = ${program}\n[commit]\ngpgSign = true\n[user]\nsigningKey = x`;
/**
 * The object 1111... is absent, so reading it makes git fetch from origin, which starts sshCommand
 * in place of ssh.
 */
const partialClone = `[core]\nrepositoryFormatVersion = 1\n[extensions]\npartialClone = origin\n${ssh}`;
const lfs = 'clean = git-lfs clean -- %f\nsmudge = git-lfs smudge -- %f\nprocess = git-lfs filter-process';

// The last column holds settings of the submodule. Some rows turn on how git reads words: after a
// bare -- the two --no options are paths, so textconv still runs, and --recu is short for
// --recurse-submodules. Where an argument of `git status` holds a line break, judgeCall has to
// turn it into a blank, or the pattern that looks for -v would stop there.
test.each<[command: string, config: string, starts: boolean, subConfig?: string]>([
  ['git status', monitor, true],
  ['git status', '[core]\nfsmonitor = true', false],
  ['git status', '[include]\npath = ../more', true],
  ['git branch --contains :a.txt', monitor, true],
  ['git config --list', monitor, false],
  ['git status', '[core]\nhooksPath = .hooks', true],
  ['git status', '[core]\nhooksPath = .husky', false],
  ['git diff', `[diff]\nexternal = ${program}`, true],
  ['git diff', filter, true],
  ['git branch -a', filter, false],
  ['git log -p', `[filter "lfs"]\n${lfs}`, false],
  ['git log -p', textconv, true],
  ['git status --porcelain=v2', textconv, false],
  ["git status 'x\n' . -vv", textconv, true],
  ['git log --no-ext-diff --no-textconv -p', textconv, false],
  ['git log -p -- --no-ext-diff --no-textconv a.txt', textconv, true],
  ['git log -1', gpg, false],
  ['git log -1', `${gpg}\n[log]\nshowSignature = true`, true],
  ['git log -1 --format=%G?', gpg, true],
  ['git log --help', `[man]\nviewer = x\n[man "x"]\ncmd = ${program}`, true],
  ['git status', ssh, false],
  ['git remote -v', ssh, false],
  ['git ls-remote', ssh, true],
  [`git cat-file -p ${'1'.repeat(40)}`, partialClone, true],
  // Which repository it is.
  ['git -C ../worktree status', '', false],
  ['git -C ../worktree status', monitor, true],
  ['git status', '', true, monitor],
  ['git diff', '', true, filter],
  ['git ls-files --recu', '[submodule]\nactive = .', true, monitor],
  ['git grep a', '[submodule]\nactive = .\nrecurse = true', true, monitor],
  ['git -C sub log -p', '', true, textconv],
  ['ls; cd ./sub && git log -p', '', true, textconv],
  ['cd sub; cd ..; git log -p', '', false, ''],
  ['cd /; cd - && git status', monitor, true],
  ['cd $((0+1)); git status', monitor, true],
  [`git status > ${plans}/status`, monitor, true],
  [`bash -c 'git status > ${plans}/status'`, monitor, true],
])('%s with %j starts a program of the repository: %s', (command, config, starts, subConfig = '') => {
  for (const [index, more] of [config, subConfig].entries()) {
    // Starts from the saved text, so the settings of an earlier row can't decide this one.
    writeFileSync(configs[index] ?? '', plainConfigs[index] ?? '');
    appendFileSync(configs[index] ?? '', `${more}\n`);
  }
  const judge = (mode: 'safe' | 'ask') => {
    setPermissionMode(sessionId, mode, { changedBy: 'user' });
    return runPreToolUseChecks({
      toolName: 'Bash',
      input: { command },
      sessionId,
      permissionMode: mode,
      workspaceRootPath: root,
      workspaceId: 'w',
      plansFolderPath: plans,
      workingDirectory: project,
      activeSourceSlugs: [],
      allSourceSlugs: [],
      hasSourceActivation: false,
      permissionManager: new PermissionManager({ workspaceId: 'w', sessionId }),
      ports: createAbsentPorts(),
    });
  };
  expect(judge('safe')).toMatchObject(
    starts ? { type: 'block', reason: expect.stringMatching(/git start (?:a program|programs)/) } : { type: 'allow' },
  );
  expect(judge('ask').type).toBe(starts || command.includes('>') ? 'prompt' : 'allow');
  // Judging runs git in the same repository, so it must not start the program itself.
  expect(existsSync(mark)).toBe(false);

  // What the gate says is what happens.
  const env = { ...process.env };
  guardShellEnvironment(env);
  // The exit status is ignored, because the program exits with 1 and can make git fail; only the
  // mark counts.
  spawnSync('bash', ['-c', command], { cwd: project, env });
  expect(existsSync(mark)).toBe(starts);
  rmSync(mark, { force: true });
});
