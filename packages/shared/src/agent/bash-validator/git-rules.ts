import { findRefusedLong, type OptionTable, type ScannedArguments, scanArguments } from './options.ts';

/** Options that write a file or run a program, on whichever subcommand they work. */
const REFUSED_ANYWHERE = [
  '--output',
  '--ext-diff',
  '--textconv',
  '--filters',
  '--exec',
  '--upload-pack',
  '--receive-pack',
  '--open-files-in-pager',
];

/** Options of the commands that walk history or print a diff, as long as they only print. */
const HISTORY_OPTIONS: OptionTable = {
  flags: 'acghimprstuwzDEFPRW0',
  attached: 'BCMU',
  values: 'nlGILS',
  numbers: true,
  long: `patch no-patch unified= function-context no-function-context raw patch-with-raw patch-with-stat numstat shortstat
    dirstat? cumulative dirstat-by-file? check summary name-only name-status stat? stat-width= stat-name-width=
    stat-graph-width= stat-count= compact-summary no-compact-summary binary full-index no-full-index color? no-color
    ws-error-highlight= abbrev? no-abbrev src-prefix= dst-prefix= line-prefix= no-prefix default-prefix
    inter-hunk-context= break-rewrites? find-renames? irreversible-delete find-copies? find-copies-harder no-renames
    rename-empty no-rename-empty follow no-follow minimal no-minimal ignore-all-space ignore-space-change
    ignore-space-at-eol ignore-cr-at-eol ignore-blank-lines ignore-matching-lines= indent-heuristic no-indent-heuristic
    patience histogram diff-algorithm= anchored= word-diff? word-diff-regex= color-words? color-moved? no-color-moved
    color-moved-ws= relative? no-relative text no-text exit-code quiet no-ext-diff no-textconv ignore-submodules?
    submodule? pickaxe-all pickaxe-regex rotate-to= skip-to= find-object= diff-filter= cached staged merge-base no-index
    base ours theirs source use-mailmap no-use-mailmap mailmap no-mailmap decorate? no-decorate decorate-refs=
    decorate-refs-exclude= clear-decorations max-count= skip= since= after= until= before= since-as-filter= author=
    committer= grep= grep-reflog= all-match invert-grep regexp-ignore-case basic-regexp extended-regexp fixed-strings
    perl-regexp remove-empty merges no-merges min-parents= max-parents= no-min-parents no-max-parents first-parent not
    all branches? tags? remotes? glob= exclude= reflog ignore-missing cherry-mark cherry-pick left-only right-only cherry
    walk-reflogs merge boundary simplify-by-decoration show-pulls full-history dense sparse simplify-merges ancestry-path?
    date-order author-date-order topo-order reverse no-walk? do-walk pretty? format= abbrev-commit no-abbrev-commit
    oneline encoding= expand-tabs? no-expand-tabs notes? no-notes relative-date date= parents children left-right graph
    no-graph cc combined-all-paths no-diff-merges dd count timestamp numbered email
    include-untracked only-untracked no-include-untracked creation-factor= no-dual-color left-only right-only stdin
    objects disk-usage? root no-commit-id always help`.replace(/\s+/g, ' '),
};
const HISTORY_COMMANDS = new Set(
  'log show diff whatchanged shortlog reflog stash rev-list diff-tree diff-index diff-files range-diff'.split(' '),
);

/** Filters that show a list even when names follow; without one, a name after `git tag` creates that tag. */
const LIST_FILTERS = ['contains', 'no-contains', 'merged', 'no-merged', 'points-at'];
const LIST_OPTIONS = `list ${LIST_FILTERS.map((name) => `${name}=`).join(' ')} sort= format= column? no-column color?
  no-color ignore-case omit-empty help`.replace(/\s+/g, ' ');
const BRANCH_OPTIONS: OptionTable = {
  flags: 'larviqh',
  long: `${LIST_OPTIONS} all remotes verbose quiet show-current abbrev? no-abbrev`,
};
const BRANCH_MUTATING =
  '--delete --move --copy --force --track --set-upstream-to --unset-upstream --create-reflog --edit-description --recurse-submodules'.split(
    ' ',
  );
const TAG_OPTIONS: OptionTable = { flags: 'lvih', attached: 'n', long: `${LIST_OPTIONS} verify` };
const TAG_MUTATING =
  '--delete --annotate --sign --local-user --message --file --edit --force --trailer --create-reflog'.split(' ');

const GLOBAL_FLAGS = new Set(
  `-P --no-pager --no-optional-locks --no-replace-objects --no-lazy-fetch --no-advice --literal-pathspecs --glob-pathspecs
  --noglob-pathspecs --icase-pathspecs --bare -v --version -h --help --html-path --man-path --info-path`.split(/\s+/),
);

export function getDangerousGitReason(words: readonly string[]): string | undefined {
  const invocation = parseGitInvocation(words.slice(1));
  if (!invocation || 'refusal' in invocation) return invocation?.refusal;
  const { subcommand, args } = invocation;
  const refused = REFUSED_ANYWHERE.map((option) => [
    option,
    `git ${subcommand} ${option} writes a file or executes an external diff helper`,
  ]);
  switch (subcommand) {
    case 'history':
      return 'git history is an external git subcommand, not a read-only builtin';
    case 'branch':
      return getDangerousGitBranchReason(args);
    case 'tag':
      return getDangerousGitTagReason(args);
    case 'remote':
      return getDangerousGitRemoteReason(args);
    case 'stash':
      if (args[0] === 'list' || args[0] === 'show') break;
      return `git stash ${args[0] ?? 'push'} changes the working tree or the stash`;
    case 'reflog': {
      const action = args.find((arg) => !arg.startsWith('-'));
      if (action && /^(?:write|delete|drop|expire)$/.test(action)) return `git reflog ${action} modifies reflog state`;
    }
  }
  if (HISTORY_COMMANDS.has(subcommand)) {
    return scanArguments(`git ${subcommand}`, args, { ...HISTORY_OPTIONS, refused: Object.fromEntries(refused) })
      .refusal;
  }
  if (subcommand === 'grep' && args.some((arg) => /^-[^-]*O/.test(arg))) return 'git grep -O opens files in a program';
  // Everywhere, even after "--": an option before it may have taken that word as its value.
  return args.map((arg) => findRefusedLong(Object.fromEntries(refused), arg)).find((reason) => reason !== undefined);
}

/** Place of the subcommand among the words; 0 without one. */
export function findGitSubcommand(words: readonly string[]): number {
  const invocation = parseGitInvocation(words.slice(1));
  return invocation && 'args' in invocation ? words.length - invocation.args.length - 1 : 0;
}

type GitInvocation = { subcommand: string; args: readonly string[] } | { refusal: string };

/** Reads the options before the subcommand; nothing when there is no subcommand. */
function parseGitInvocation(args: readonly string[]): GitInvocation | undefined {
  for (let index = 0; index < args.length; index += 1) {
    const arg = args[index] ?? '';
    if (!arg.startsWith('-')) return { subcommand: arg, args: args.slice(index + 1) };
    const name = arg.replace(/=.*/s, '');
    if (/^-c/.test(arg)) return { refusal: 'git -c can inject executable helpers through configuration' };
    if (name === '--config-env') {
      return { refusal: 'git --config-env can inject executable helpers through configuration' };
    }
    if (name === '--exec-path') {
      return { refusal: 'git --exec-path changes where executable git subcommands are loaded from' };
    }
    if (arg === '-p' || arg === '--paginate') {
      return { refusal: 'git pagination can execute a configured pager command' };
    }
    if (['-C', '--git-dir', '--work-tree', '--namespace'].includes(arg)) index += 1;
    else if (!/^(?:--git-dir|--work-tree|--namespace)$/.test(name) && !GLOBAL_FLAGS.has(arg)) {
      return { refusal: `git ${name} is not on the list of options that only read` };
    }
  }
  return undefined;
}

function explainMutating(command: string, what: string, long: string[], short: string): Record<string, string> {
  const options = [...long, ...Array.from(short, (letter) => `-${letter}`)];
  return Object.fromEntries(options.map((option) => [option, `git ${command} ${option} modifies ${what} state`]));
}

function getDangerousGitBranchReason(args: readonly string[]): string | undefined {
  const refused = explainMutating('branch', 'branch', BRANCH_MUTATING, 'dDmMcCftu');
  const scanned = scanArguments('git branch', args, { ...BRANCH_OPTIONS, refused });
  if (scanned.refusal) return scanned.refusal;
  return scanned.operands.length > 0 && !hasOption(scanned, '--list', '-l')
    ? 'git branch with a branch name creates a branch'
    : undefined;
}

function getDangerousGitTagReason(args: readonly string[]): string | undefined {
  const refused = explainMutating('tag', 'tag', TAG_MUTATING, 'dasumFef');
  const scanned = scanArguments('git tag', args, { ...TAG_OPTIONS, refused });
  if (scanned.refusal) return scanned.refusal;
  const reads = hasOption(scanned, '--list', '-l', '--verify', '-v', '-n', ...LIST_FILTERS.map((name) => `--${name}`));
  return scanned.operands.length > 0 && !reads ? 'git tag with a tag name creates a tag' : undefined;
}

function hasOption({ options }: ScannedArguments, ...names: string[]): boolean {
  return options.some(({ name }) => names.includes(name));
}

function getDangerousGitRemoteReason(args: readonly string[]): string | undefined {
  const start = args.findIndex((arg) => arg !== '-v' && arg !== '--verbose');
  const [action, ...rest] = start < 0 ? [] : args.slice(start);
  if (rest.some((arg) => arg.includes(':'))) return 'git remote connects to whatever address stands in place of a name';
  if (action === undefined || action === 'get-url' || action === 'show') return undefined;
  const isDryRun = rest.includes('-n') || rest.includes('--dry-run');
  const isPlain = rest.every((arg) => !arg.startsWith('-') || arg === '-n' || arg === '--dry-run');
  if (action === 'prune' && isDryRun && isPlain) return undefined;
  return `git remote ${action} may modify remote configuration or references`;
}
