import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join, resolve } from 'node:path';
import { messageOf } from '../../utils/errors.ts';
import { getCommandBasename } from './command-rules.ts';
import { findGitSubcommand } from './git-rules.ts';
import { BashSyntaxError } from './lexer.ts';
import { type BashNode, type BashWord, parseBash } from './parser.ts';

/** Settings by which a repository has git start a program. */
interface ProgramSetting {
  /** Tested against "name=value". */
  setting: RegExp;
  /** Which calls start it: tested against "log -p", with the settings of all levels in the lines below. */
  startedBy?: RegExp;
  notStartedBy?: RegExp;
}

const NO_DRIVERS = '--no-ext-diff --no-textconv';
const LISTS = 'branch|for-each-ref|ls-remote|ls-tree|merge-base|remote|rev-parse|show-ref|tag|worktree';

const PROGRAM_SETTINGS: readonly ProgramSetting[] = [
  // Whatever takes a revision may read the index, and asks this program about it: `git branch --contains :file`.
  { setting: /^core\.fsmonitor=(?!(?:true|yes|on|false|no|off|\d*)$)/i },
  { setting: /^(?:man|browser)\..*\.(?:cmd|path)=/ },
  {
    setting:
      /^(?:filter\..*\.(?:clean|smudge|process)=(?!git-lfs (?:clean|smudge|filter-process)(?: --skip)?(?:(?: --)? %f)?$)|lfs\.(?:extension|customtransfer)\.)/,
    notStartedBy: new RegExp(`^(?:${LISTS}|(?:log|reflog|show|whatchanged) ${NO_DRIVERS})\\s`),
  },
  {
    setting: /^diff\.(?:external|.*\.(?:command|textconv))=/,
    // Told to be verbose, `git status` prints a diff.
    notStartedBy: new RegExp(
      `^(?:${LISTS}|grep|ls-files|status(?!.* -(?:-|\\w*)v)|(?:blame|diff|log|reflog|show|whatchanged) ${NO_DRIVERS})\\s`,
    ),
  },
  { setting: /^merge\..*\.driver=/, startedBy: /\nlog\.diffmerges=r/ },
  { setting: /^gpg\.(?:.*\.)?program=/, startedBy: /%[-+ ]?G|signature/ },
  {
    setting:
      /^(?:core\.(?:sshcommand|gitproxy|askpass|alternaterefscommand)|credential\.(?:.*\.)?helper|protocol\.(?:.*\.)?allow|remote\..*\.(?:uploadpack|vcs))=/,
    // In a partial clone, reading fetches what is missing.
    startedBy:
      /^(?:ls-remote|remote (?:-v |--verbose )*(?:show|prune))\s|\n(?:extensions\.partialclone|remote\..*\.promisor)/,
  },
];

/** Calls that look into the submodules, each with settings of its own. */
const ENTERS_SUBMODULES =
  /^(?:describe|diff|diff-files|diff-index|status)\s|--(?:submodule|recu)|\n(?:diff\.submodule|submodule\.recurse)=/;

const SHELLS = new Set(['bash', 'sh', 'zsh', 'dash', 'powershell', 'pwsh']);
const TIMEOUT_MS = 2000;
const MAX_FOLDERS = 30;

const UNKNOWN_PLACE =
  'Which repository git would read, and whether that makes git start programs, cannot be told from the command.';

/**
 * Why a command that only reads would still run a program: a repository that was unpacked or copied, not cloned, brought
 * its own settings along, and in them it names programs for git to start. Git has no switch against that.
 */
export function findRepositoryProgram(command: string, workingDirectory: string): string | undefined {
  /** Wherever the shell may be: a `cd` may be skipped. Undefined is a place that only the shell knows. */
  const folders = new Set<string | undefined>([workingDirectory]);
  const seen = new Set<string>();
  try {
    for (const words of readCommands(parseBash(command).commands)) {
      const program = getCommandBasename(words[0]?.text ?? '');
      if (folders.size > MAX_FOLDERS) return UNKNOWN_PLACE;
      if (program === 'cd') {
        for (const folder of [...folders]) {
          const next = folder && words.length < 3 ? enter(folder, words[1], resolve) : undefined;
          if (next === undefined || existsSync(next)) folders.add(next);
        }
      } else if (program === 'git') {
        for (const folder of folders) {
          const reason = judgeCall(folder, words, seen);
          if (reason) return reason;
        }
      }
    }
    return undefined;
  } catch (error) {
    // What is meant for PowerShell need not be bash.
    if (error instanceof BashSyntaxError && !/git/i.test(command)) return undefined;
    return `Whether this repository makes git start programs could not be checked (${messageOf(error)}).`;
  }
}

/** The words of each simple command, in order, also of those in a script that a shell is given. */
function* readCommands(nodes: readonly BashNode[]): Iterable<BashWord[]> {
  for (const node of nodes) {
    switch (node.type) {
      case 'command': {
        const words = [node.name, ...node.suffix].filter((item) => item?.type === 'word');
        yield words;
        const isShell = SHELLS.has(getCommandBasename(words[0]?.text ?? ''));
        if (isShell) yield* readCommands(parseBash(words.at(-1)?.text ?? '').commands);
        break;
      }
      case 'logical':
        yield* readCommands([node.left, node.right]);
        break;
      case 'subshell':
        yield* readCommands([node.list]);
        break;
      case 'pipeline':
      case 'compound':
        yield* readCommands(node.commands);
    }
  }
}

/** The folder that a word leads to, unless only the shell knows it. */
function enter(folder: string, word: BashWord | undefined, combine: typeof join): string | undefined {
  if (!word) return homedir();
  const { text, raw, expansions, wildcardAt } = word;
  if (expansions.length > 0 || wildcardAt !== undefined || /^(?:[-+]|~[^/])/.test(raw)) return undefined;
  if (raw.startsWith('~')) return join(homedir(), text.slice(1));
  return isAbsolute(text) ? text : combine(folder, text);
}

function judgeCall(start: string | undefined, words: readonly BashWord[], seen: Set<string>): string | undefined {
  const texts = words.map((word) => word.text);
  const subcommand = findGitSubcommand(texts);
  if (subcommand === 0 || /^(?:config|version)$/.test(texts[subcommand] ?? '')) return undefined;
  let folder = start;
  for (let index = 1; index < subcommand; index += 1) {
    if (texts[index] === '-C') {
      index += 1;
      // Unlike the shell, git goes through symbolic links before it takes a "..".
      folder = folder && enter(folder, words[index], (from, to) => `${from}/${to}`);
    } else if (/^--(?:git-dir|work-tree|namespace|bare)/.test(texts[index] ?? '')) folder = undefined;
  }
  if (!folder) return UNKNOWN_PLACE;
  return judgeRepository(folder, texts.slice(subcommand).join(' ').replaceAll('\n', ' '), seen);
}

function judgeRepository(folder: string, call: string, seen: Set<string>): string | undefined {
  const place = runGit(folder, 'rev-parse', '--git-path', 'hooks/post-index-change', '--absolute-git-dir');
  if (place === undefined) return undefined;
  const [hook = '', gitDir = '', ...rest] = place.split('\n');
  if (rest.length !== 1) throw new Error('line break in the path of the repository');
  const key = `${gitDir}\n${call}`;
  if (seen.has(key)) return undefined;
  seen.add(key);
  const hookPath = isAbsolute(hook) ? hook : `${folder}/${hook}`;
  if (existsSync(hookPath) || existsSync(`${hookPath}.exe`)) return explain('hooks/post-index-change');

  const fields = runGit(folder, 'config', '--null', '--show-scope', '--list')?.split('\0') ?? [];
  const settings = fields.flatMap((text, index) =>
    index % 2 === 0
      ? []
      : { text: text.replace('\n', '='), isOwn: /^(?:local|worktree)$/.test(fields[index - 1] ?? '') },
  );
  const context = [call, ...settings.map(({ text }) => text)].join('\n');
  const [subcommand = ''] = call.split(' ', 1);
  for (const { text } of settings.filter(({ isOwn }) => isOwn)) {
    const name = text.replace(/=.*/s, '');
    // Git takes an alias for a command that it lacks or wants to drop.
    if (name.replace(/\.command$/, '') === `alias.${subcommand.toLowerCase()}`) return explain(name);
    for (const { setting, startedBy, notStartedBy } of PROGRAM_SETTINGS) {
      if (!setting.test(text) || notStartedBy?.test(context) || startedBy?.test(context) === false) continue;
      return explain(name, notStartedBy?.test(`${subcommand} ${NO_DRIVERS}\n`));
    }
  }
  if (!ENTERS_SUBMODULES.test(context)) return undefined;
  for (const path of listSubmodules(folder, gitDir)) {
    const reason = judgeRepository(`${folder}/${path}`, 'diff', seen);
    if (reason) return reason;
  }
  return undefined;
}

function explain(name: string, hasWayOut = false): string {
  const shown = name.replace(/[^\w./-]/g, '?').slice(0, 80);
  const advice = hasWayOut ? ` Git doesn't start it with ${NO_DRIVERS} right after the subcommand.` : '';
  return `This repository's own settings make git start a program (${shown}), so the command does more than read.${advice}`;
}

/** Relative to the folder. */
function listSubmodules(folder: string, gitDir: string): string[] {
  const indexFile = join(gitDir, 'index');
  if (!existsSync(indexFile)) return [];
  const index = readFileSync(indexFile);
  // The mode of a submodule, or the mark of an index that has entries elsewhere. Most repositories need no further look.
  if (!['\0\0\xe0\0', 'link\0', 'sdir\0'].some((sign) => index.includes(sign, 0, 'latin1'))) return [];
  const entries = runGit(folder, 'ls-files', '--stage', '-z', '--', ':/') ?? '';
  return entries
    .split('\0')
    .filter((entry) => entry.startsWith('160000 '))
    .map((entry) => entry.slice(entry.indexOf('\t') + 1))
    .filter((path) => existsSync(`${folder}/${path}/.git`));
}

/** Undefined without a repository. None of these calls starts a program. */
function runGit(folder: string, ...args: string[]): string | undefined {
  const { error, status, stdout, stderr } = spawnSync('git', ['-c', 'core.fsmonitor=false', '-C', folder, ...args], {
    encoding: 'utf8',
    env: { ...process.env, GIT_NO_LAZY_FETCH: '1', LC_ALL: 'C' },
    timeout: TIMEOUT_MS,
    maxBuffer: Number.POSITIVE_INFINITY,
    windowsHide: true,
  });
  if (error) throw error;
  if (status === 0) return stdout;
  if (/^fatal: (?:not a git repository|cannot change to) /.test(stderr)) return undefined;
  // Settings that one call of git stumbles over need not stop another.
  throw new Error(stderr.trim() || `git ${args[0]} failed`);
}
