/*
 * Looks up a command by its base name and lets the rule found there read the words, giving back a
 * reason to refuse or undefined. getUnsafeCommandReason is the way in: the rule speaks first, and
 * only if it has no objection are the unquoted wildcards checked over the same words. The rules in
 * this module hand their words to scanArguments with an option table, except those for find, test
 * and printf, which read the words themselves. The tables and sets are constants, so no state
 * passes from one command to the next.
 */
import { getDangerousAwkReason, readAwkArguments } from './awk-rules.ts';
import { getDangerousGhReason } from './gh-rules.ts';
import { findGitSubcommand, getDangerousGitReason } from './git-rules.ts';
import { type OptionTable, scanArguments } from './options.ts';
import type { BashWord } from './parser.ts';
import { getDangerousSedReason, readSedArguments } from './sed-rules.ts';

/** Takes a command's words, name first, and says why it may do more than read. It never allows anything by itself. */
type CommandRule = (words: readonly string[]) => string | undefined;

/** By base name. Checked before the patterns of the rule files, so it holds however broad those are. */
const ARGUMENT_INSPECTORS = new Map<string, CommandRule>([
  ['find', getDangerousFindReason],
  ...['awk', 'gawk', 'mawk', 'nawk'].map((name) => [name, getDangerousAwkReason] as const),
  ...['sed', 'gsed'].map((name) => [name, getDangerousSedReason] as const),
  ...['sort', 'gsort'].map((name) => [name, getDangerousSortReason] as const),
  ['gh', getDangerousGhReason],
  ['rg', getDangerousRipgrepReason],
  ...['fd', 'fdfind'].map((name) => [name, getDangerousFdReason] as const),
  ['fzf', getDangerousFzfReason],
  ...['bat', 'batcat'].map((name) => [name, getDangerousBatReason] as const),
  ['less', getDangerousLessReason],
  ['man', getDangerousManReason],
  ['git', getDangerousGitReason],
  ...['grep', 'egrep', 'fgrep'].map((name) => [name, getDangerousGrepReason] as const),
  ...['test', '['].map((name) => [name, getDangerousTestReason] as const),
  ['printf', getDangerousPrintfReason],
]);

/** None of their options writes or runs anything, so a file name that looks like an option does no harm. */
const HARMLESS_OPTIONS = new Set(['grep', 'egrep', 'fgrep', 'printf']);

/**
 * Makes the key for the rule lookup, whose names are all in lower case: `/usr/bin/GIT` becomes
 * `git`. Backslashes count as separators too. An empty name stays empty and finds no rule.
 */
export function getCommandBasename(name: string): string {
  return name.replaceAll('\\', '/').toLowerCase().split('/').at(-1) ?? '';
}

/** Why a command's arguments may do more than read, whatever the patterns say; nothing for a command without a rule. */
export function getUnsafeCommandReason(words: readonly BashWord[]): string | undefined {
  const command = getCommandBasename(words[0]?.text ?? '');
  // Without a rule the result is undefined at once, and the wildcards are not looked at either.
  const rule = ARGUMENT_INSPECTORS.get(command);
  // The order matters: findCodeEnd reads the awk arguments again and ignores a refusal, which it
  // may do because the awk rule has already returned any refusal before this point.
  return rule && (rule(words.map((word) => word.text)) ?? getWildcardReason(command, words));
}

/**
 * Files may be named like options, `-delete` or `--pre=x`, or hold a program in their names: a wildcard must not be able
 * to become either. It may also become several words, so that what followed it moves on.
 */
function getWildcardReason(command: string, words: readonly BashWord[]): string | undefined {
  const texts = words.map((word) => word.text);
  // Up to this place a wildcard is refused whatever it looks like; behind it, only when it may
  // turn into an option.
  const codeEnd = findCodeEnd(command, texts);
  for (const [place, { text, wildcardAt }] of words.entries()) {
    // Only words with an unquoted wildcard matter, and the command name itself is left out. A
    // codeEnd of 0 therefore refuses nothing.
    if (place === 0 || wildcardAt === undefined) continue;
    // In `--include=*.ts` the "=" is at 9 and the wildcard at 10. File names that match begin with
    // the same `--include=`, so the option stays the same and only its value changes.
    const isOptionValue = /^--[\w-]+=/.test(text) && text.indexOf('=') < wildcardAt;
    // No action of find holds a dot, so names such as *.ts cannot become one.
    const isFileName = command === 'find' && /\.\w+$/.test(text);
    const mayBeOption =
      !HARMLESS_OPTIONS.has(command) &&
      !texts.slice(0, place).includes('--') &&
      !isOptionValue &&
      !isFileName &&
      (wildcardAt === 0 || text.startsWith('-'));
    // The first condition holds even for commands in HARMLESS_OPTIONS and after `--`, because
    // there the danger is a program or format that changes, not an option.
    if (place <= codeEnd || mayBeOption) {
      return `${text} is unquoted: a file name taking its place could act as an option of ${command}. Quote it, or write ./${text} for files`;
    }
  }
  return undefined;
}

/** Place of the last word that the command takes as a program, a format or a subcommand. */
function findCodeEnd(command: string, words: readonly string[]): number {
  // The index counts arguments without the command name, hence the 1 added. For `awk -F a* 1 f`
  // the program "1" has index 2, so the end is 3, and the wildcard at place 2 is refused. With
  // several `-e` programs the last one counts. No program gives -1 + 1, which is 0.
  if (/awk$/.test(command)) return (readAwkArguments(words).programs.at(-1)?.index ?? -1) + 1;
  if (/sed$/.test(command)) return (readSedArguments(words).scripts.at(-1)?.index ?? -1) + 1;
  if (command === 'git') return findGitSubcommand(words);
  // For the other commands the end is 0, which leaves only the check for options.
  if (command !== 'printf') return 0;
  const place = words[1] === '--' ? 2 : 1;
  // With a numeric conversion the arguments may be evaluated as well, so the end lies past the
  // last word: `printf %d b*` gives 3 and its wildcard at place 2 is refused. For `printf '%s\n'
  // *.ts` the end is 1, so the wildcard at place 2 passes.
  return hasNumericConversion(words[place] ?? '') ? words.length : place;
}

const FIND_DANGEROUS_ARGS = new Set('-exec -execdir -ok -okdir -delete -rm -fprint -fprint0 -fprintf -fls'.split(' '));
/**
 * Expressions that stand alone. One that takes a value belongs in FIND_VALUE_WORDS: listed here,
 * its value would be checked as an expression of its own. The opposite mistake is worse, as the
 * word after it would then be skipped unchecked.
 */
const FIND_WORDS = new Set(
  `-H -L -P -E -a -and -o -or -not -daystart -depth -follow -mount -noleaf -xdev -ignore_readdir_race
  -noignore_readdir_race -warn -nowarn -empty -executable -readable -writable -true -false -nouser -nogroup -ls -print
  -print0 -prune -quit -help --help -version --version`.split(/\s+/),
);
const FIND_VALUE_WORDS = new Set(
  `-maxdepth -mindepth -regextype -amin -atime -cmin -ctime -mmin -mtime -Bmin -Btime -anewer -cnewer -newer -fstype -gid
  -group -uid -user -ilname -lname -iname -name -inum -links -ipath -path -iwholename -wholename -iregex -regex -perm
  -samefile -size -type -xtype -used -printf`.split(/\s+/),
);

/** Also for the finds of other makers, one of which the agent's shell puts in the place of the system's. */
function getDangerousFindReason(words: readonly string[]): string | undefined {
  const args = words.slice(1);
  // Looks at each argument, even one that is only the value of another, so `find . -name -delete`
  // is refused too. Because this comes first, the skipping of values below cannot hide one of
  // these words.
  const dangerous = args.find((arg) => FIND_DANGEROUS_ARGS.has(arg));
  if (dangerous) return `"${dangerous}" allows arbitrary command execution or file modification within "find"`;
  for (let index = 0; index < args.length; index += 1) {
    const arg = args[index] ?? '';
    // Steps over the value: in `find . -mtime -7` the "-7" would otherwise be refused as an
    // unknown expression. A word that lacks its value at the end just ends the loop.
    if (FIND_VALUE_WORDS.has(arg) || /^-newer[aBcm][aBcmt]$/.test(arg)) index += 1;
    else if (/^-./.test(arg) && !FIND_WORDS.has(arg)) {
      // Whatever begins with "-" must be listed, so an expression that only some find knows is
      // refused until someone adds it. Paths, parentheses, "!" and a lone "-" do not match the
      // pattern and pass.
      return `"${arg}" is not on the list of "find" expressions that only read`;
    }
  }
  return undefined;
}

/**
 * Names ending in "=" take a value. The replace turns the wrapped list into one line with single
 * spaces. An option in `dashValues` may have a value that begins with "-", as in `rg -e a -e -b`.
 */
const RIPGREP_OPTIONS: OptionTable = {
  flags: 'sFivxUPSawL.ubhnN0opqHIclV',
  values: 'efEmjgdtTABCMr',
  long: `regexp= file= case-sensitive crlf dfa-size-limit= encoding= engine= fixed-strings ignore-case invert-match
    line-regexp max-count= mmap multiline multiline-dotall null-data pcre2 regex-size-limit= smart-case stop-on-nonmatch
    text threads= word-regexp auto-hybrid-regex binary follow glob= glob-case-insensitive hidden iglob= ignore-file=
    ignore-file-case-insensitive max-depth= maxdepth= max-filesize= one-file-system type= type-not= type-add= type-clear=
    unrestricted after-context= before-context= block-buffered byte-offset color= colors= column context=
    context-separator= field-context-separator= field-match-separator= heading help hyperlink-format= include-zero
    line-buffered line-number null max-columns= max-columns-preview only-matching path-separator= passthru passthrough
    pretty quiet replace= sort= sortr= trim vimgrep with-filename sort-files count count-matches files-with-matches
    files-without-match json debug stats trace files generate= pcre2-version type-list version no-ignore no-ignore-dot
    no-ignore-exclude no-ignore-files no-ignore-global no-ignore-parent no-ignore-vcs no-require-git no-unicode no-config
    no-messages no-ignore-messages no-heading no-filename no-line-number no-column no-mmap no-hidden no-follow
    no-context-separator no-pcre2-unicode`.replace(/\s+/g, ' '),
  refused: {
    '--pre': 'rg --pre executes an external preprocessor',
    '--hostname-bin': 'rg --hostname-bin executes an external program',
  },
  dashValues: ['-e', '--regexp', '-r', '--replace'],
};

function getDangerousRipgrepReason(words: readonly string[]): string | undefined {
  return scanArguments('rg', words.slice(1), RIPGREP_OPTIONS).refusal;
}

/**
 * There is no list of refused options: one that is not named here, such as `--filter`, is refused
 * for that alone. `numbers` is there for the short form `-5`, which grep takes as lines of
 * context.
 */
const GREP_OPTIONS: OptionTable = {
  flags: 'EFGPiyvwxcLloqsbHhnTZUzarRI',
  values: 'efmABCdD',
  numbers: true,
  long: `regexp= file= extended-regexp fixed-strings basic-regexp perl-regexp ignore-case no-ignore-case invert-match
    word-regexp line-regexp count color? colour? files-without-match files-with-matches max-count= only-matching quiet
    silent no-messages byte-offset with-filename no-filename label= line-number initial-tab null after-context=
    before-context= context= group-separator= no-group-separator text binary-files= devices= directories= exclude=
    exclude-from= exclude-dir= include= recursive dereference-recursive line-buffered binary null-data help
    version`.replace(/\s+/g, ' '),
  dashValues: ['-e', '--regexp'],
};

/** The agent's shell has a grep of its own, with filters and viewers that the system's lacks. */
function getDangerousGrepReason(words: readonly string[]): string | undefined {
  return scanArguments('grep', words.slice(1), GREP_OPTIONS).refusal;
}

const FD_EXEC = 'fd -x/-X executes an external command';
const FD_OPTIONS: OptionTable = {
  flags: 'HIusigFaLp01lqhV',
  values: 'dEtecSoj',
  long: `hidden no-hidden no-ignore ignore no-ignore-vcs ignore-vcs no-ignore-parent no-require-git unrestricted
    case-sensitive ignore-case glob regex fixed-strings and= absolute-path relative-path list-details follow no-follow
    full-path print0 max-depth= min-depth= exact-depth= exclude= prune type= extension= size= changed-within=
    changed-before= newer= older= owner= format= color= threads= max-results= quiet show-errors base-directory=
    path-separator= search-path= one-file-system ignore-file= help version`.replace(/\s+/g, ' '),
  refused: {
    '-x': FD_EXEC,
    '-X': FD_EXEC,
    '--exec': 'fd --exec executes an external command',
    '--exec-batch': 'fd --exec-batch executes an external command',
  },
};

/**
 * Refuses a short-option word with an x anywhere in it before the table is asked. In `-tx` the
 * table would take "x" for the value of -t and see nothing wrong.
 */
function getDangerousFdReason(words: readonly string[]): string | undefined {
  const args = words.slice(1);
  const end = args.indexOf('--');
  // A missing `--` gives -1, which slice would take as "all but the last", hence the undefined.
  // Long options such as `--exclude` do not match, because their second character is a "-".
  if (args.slice(0, end < 0 ? undefined : end).some((arg) => /^-[^-]*[xX]/.test(arg))) return FD_EXEC;
  return scanArguments('fd', args, FD_OPTIONS).refusal;
}

/**
 * The entries under `refused` give a reason of their own; other options that are not listed are
 * refused with a general one.
 */
const FZF_OPTIONS: OptionTable = {
  flags: 'eixs10',
  values: 'fqdn',
  long: `filter= query= exact extended no-extended ignore-case no-ignore-case smart-case literal scheme= algo= no-sort tac
    nth= with-nth= delimiter= multi? no-multi select-1 exit-0 print-query read0 print0 ansi height= layout= reverse
    prompt= header= help version`.replace(/\s+/g, ' '),
  refused: {
    '--bind': 'fzf --bind can execute, reload, or replace the current process',
    '--preview': 'fzf --preview executes an arbitrary preview command',
    '--history': 'fzf --history writes query history to an arbitrary file',
    '--listen': 'fzf --listen exposes a command-action control endpoint',
    '--man': 'fzf --man launches an external manual-page viewer',
  },
};

function getDangerousFzfReason(words: readonly string[]): string | undefined {
  return scanArguments('fzf', words.slice(1), FZF_OPTIONS).refusal;
}

const BAT_OPTIONS: OptionTable = {
  flags: 'ApdnSsfPuhVLE',
  values: 'lHmr',
  long: `show-all plain language= highlight-line= file-name= diff diff-context= tabs= wrap= chop-long-lines
    terminal-width= number color= italic-text= decorations= force-colorization paging= map-syntax= ignored-suffix= theme=
    theme-dark= theme-light= list-themes squeeze-blank squeeze-limit= strip-ansi= sanitize= style= line-range=
    list-languages unbuffered binary= nonprintable-notation= no-config no-paging no-lessopen completion= config-file
    config-dir cache-dir diagnostic help version`.replace(/\s+/g, ' '),
  refused: {
    '--pager': 'bat --pager executes an arbitrary pager command',
    '--lessopen': 'bat --lessopen can execute an external input preprocessor',
    '--generate-config-file': 'bat --generate-config-file writes a configuration file',
  },
};

function getDangerousBatReason(words: readonly string[]): string | undefined {
  const { refusal, operands } = scanArguments('bat', words.slice(1), BAT_OPTIONS);
  if (refusal) return refusal;
  // Only the first operand can be the subcommand, and options before it do not hide it: `bat -p
  // CACHE` is refused, `bat file cache` is not. The comparison ignores case, which can only refuse
  // more.
  return operands[0]?.text.toLowerCase() === 'cache'
    ? 'bat cache can create, replace, or delete cache files'
    : undefined;
}

const LESS_LOG = 'less -o/-O writes input to an arbitrary file';
const LESS_LOG_FILE = 'less log-file options write input to an arbitrary file';
/**
 * The letters under `attached` have their value in the same word, as in `-x4`.
 */
const LESS_OPTIONS: OptionTable = {
  flags: 'aABcdeEfFgGiIJKLmMnNqQrRsSuUwWX~',
  attached: 'bhjxyz',
  long: `quit-at-eof QUIT-AT-EOF force quit-if-one-screen ignore-case IGNORE-CASE no-lessopen long-prompt LONG-PROMPT
    line-numbers LINE-NUMBERS quiet silent raw-control-chars RAW-CONTROL-CHARS squeeze-blank-lines chop-long-lines
    no-init help version`.replace(/\s+/g, ' '),
  numbers: true,
  refused: { '-o': LESS_LOG, '-O': LESS_LOG, '--log-file': LESS_LOG_FILE, '--LOG-FILE': LESS_LOG_FILE },
};

function getDangerousLessReason(words: readonly string[]): string | undefined {
  const { refusal, options, operands } = scanArguments('less', words.slice(1), LESS_OPTIONS);
  if (refusal) return refusal;
  // Digits, dots and commas cover values such as `-x4,8`. In `-x4$-oout` the "$" would end the
  // value and the rest would be read as -o with a log file, so other characters are refused.
  if (options.some(({ text }) => !/^[\d.,]*$/.test(text))) return 'less option values other than numbers may end early';
  // Keys that move or search, without a line break that would begin another command.
  const startup = operands.find(({ text }) => text.startsWith('+') && !/^\+\+?(?:\d*[gG]?|\/[^\n\r^]*)$/.test(text));
  // `+G`, `+10g` and `+/word` match the pattern and pass; `+!ls` does not, and is refused.
  return startup && 'less startup command can execute a process, pipe data, or save a file';
}

const MAN_RUN = 'man -P/-H can execute an arbitrary pager or browser command';
const MAN_OPTIONS: OptionTable = {
  flags: 'fkKwaiI7hV',
  values: 'sS',
  long: `whatis apropos global-apropos where path location all ignore-case match-case regex wildcard names-only sections=
    no-hyphenation no-justification help usage version`.replace(/\s+/g, ' '),
  refused: {
    '-P': MAN_RUN,
    '-H': MAN_RUN,
    '--pager': 'man --pager executes an arbitrary pager command',
    '--html': 'man --html can execute an arbitrary browser command',
  },
};

/**
 * Operands are not examined: they name sections and pages, as in `man 3 printf`.
 */
function getDangerousManReason(words: readonly string[]): string | undefined {
  return scanArguments('man', words.slice(1), MAN_OPTIONS).refusal;
}

/**
 * Which letters take a value decides how a word is read: in `-to` the "o" belongs to -t, while as
 * a word of its own `-o` names the output file. A letter moved between `flags` and `values`
 * changes what is refused.
 */
const SORT_OPTIONS: OptionTable = {
  flags: 'bdfgiMhnRrVcCmsuz',
  values: 'ktST',
  long: `ignore-leading-blanks dictionary-order ignore-case general-numeric-sort ignore-nonprinting month-sort
    human-numeric-sort numeric-sort random-sort random-source= reverse sort= version-sort batch-size= check? debug
    files0-from= key= merge stable buffer-size= field-separator= temporary-directory= parallel= unique zero-terminated
    help version`.replace(/\s+/g, ' '),
  refused: {
    '-o': 'sort -o writes to a file',
    '--output': 'sort --output writes to a file',
    '--compress-program': 'sort --compress-program runs an external program',
  },
};

function getDangerousSortReason(words: readonly string[]): string | undefined {
  return scanArguments('sort', words.slice(1), SORT_OPTIONS).refusal;
}

/** Some tests evaluate array subscripts, and a subscript may hold a command substitution. */
function getDangerousTestReason(words: readonly string[]): string | undefined {
  const args = words.slice(1);
  // Found at any place, even where the word is only an operand, so this errs towards refusing.
  const evaluates = args.find((arg) => /^-[vR]$/.test(arg));
  if (evaluates) return `test ${evaluates} evaluates array subscripts, which can execute commands`;
  for (const [index, arg] of args.entries()) {
    if (!/^-(?:eq|ne|lt|le|gt|ge)$/.test(arg)) continue;
    // Both neighbours must be plain whole numbers, with a sign or blanks at most: `1 -eq 1`
    // passes, `'a[$(id)]' -eq 1` does not. A missing neighbour becomes an empty text, which has no
    // digit and is refused.
    if (![args[index - 1], args[index + 1]].every((operand) => /^\s*[+-]?\d+\s*$/.test(operand ?? ''))) {
      return `test ${arg} evaluates its operands as arithmetic: only numbers are read-only`;
    }
  }
  return undefined;
}

/** `-v` and `%n` assign to a variable and evaluate its subscript; some shells evaluate numbers as arithmetic. */
function getDangerousPrintfReason(words: readonly string[]): string | undefined {
  const args = words.slice(1);
  const format = (args[0] === '--' ? args[1] : args[0]) ?? '';
  // Without a `--` before it, a first word that begins with "-" is read as an option. After `--`
  // it is the format, and the checks below still apply.
  if (args[0] !== '--' && format.startsWith('-')) return `printf ${format} can assign to a variable`;
  if (getConversions(format).some((conversion) => conversion.endsWith('n'))) return 'printf %n assigns to a variable';
  // Searches what follows the first "[". For `a[$(id)]` that is at 1, so the slice from 2 is
  // `$(id)]` and the "$" is found. Without a bracket, -1 + 1 gives 0, so the length is used, the
  // slice is empty and the argument passes.
  return hasNumericConversion(format) && args.some((arg) => /[$`]/.test(arg.slice(arg.indexOf('[') + 1 || arg.length)))
    ? 'printf may evaluate an array subscript, which can execute commands'
    : undefined;
}

function getConversions(format: string): string[] {
  // `%%` prints a percent sign and is removed first: `%%d` leaves "d", which is no conversion, and
  // `%%%d` leaves `%d`. A match runs from "%" to its letter, as in `%-5.2f`, with room for a date
  // form in parentheses. No match gives null, hence the empty list.
  return format.replaceAll('%%', '').match(/%[^a-zA-Z(%]*(?:\([^)]*\))?[a-zA-Z]/g) ?? [];
}

/**
 * Tells whether an argument may be read as a number. This holds for letters other than s, b, c and
 * q, and for a "*", since `%*s` takes its width from an argument.
 */
function hasNumericConversion(format: string): boolean {
  return getConversions(format).some((conversion) => /[^sbcq]$|\*/.test(conversion));
}
