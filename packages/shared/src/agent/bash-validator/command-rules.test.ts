/*
 * Runs whole command lines through validateBashCommand and checks which come back allowed, which
 * refused, and for the refused ones why. The allow pattern matches any command, so a row of the
 * first table fails when a rule is too strict, and a row of the second when a rule lets something
 * through or answers with another reason. Both tables go through refusalOf, which reduces a result
 * to one text or nothing. The parser has to be initialised before the first command is validated.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { initBashParser } from './parser.ts';
import { validateBashCommand } from './read-only.ts';

// The tables below are plain strings, built while vitest collects the tests, which is before this
// hook runs. Nothing may therefore be parsed while a table is being built: calls of the validator
// belong in the test bodies. If the function returns a promise, vitest waits for it before the
// first case.
beforeAll(initBashParser);

/** Rule files may be as broad as this: what a rule refuses stays refused. */
const EVERYTHING = [{ regex: /./, source: '.' }];

/**
 * Gives undefined for an allowed command and the text of the refusal otherwise. The first table
 * can so compare with undefined, and the second can look for a part of the text.
 */
function refusalOf(command: string): string | undefined {
  const result = validateBashCommand(command, EVERYTHING);
  // Object.values follows the order in which named properties were added, so this takes the last
  // one of the reason. The explaining text must stay in that last place: a property added after it
  // would be compared instead, and rows of the second table would fail although the command is
  // still refused.
  return result.allowed ? undefined : Object.values(result.reason).at(-1);
}

// Several rows sit right beside a refusal. In `sort -to x` the "o" is the separator given to -t,
// not the option -o, and in `bat file cache` the word "cache" is a file because it is not the
// first operand.
describe('daily reading commands pass', () => {
  // The awk row with `$3 > 10` and the string "system(" shows what must not trigger: the ">" comes
  // before any print, so it compares, and "system" inside quotes is a string token, not a word. In
  // the row that prints `(a[k] > 1)`, the ">" lies one parenthesis deeper than its print, so it is
  // no redirection either.
  test.each([
    `find . -name '*.ts' -not -path '*/node_modules/*' -mtime -7`,
    'find src -maxdepth 2 \\( -name a -o -name b \\) -print0',
    'find . -name *.ts -size +10k',
    "find . -perm -644 -printf '%s %p\\n'",
    "rg -n -C 3 -g '*.ts' --type ts 'foo|bar$' src",
    'rg -nA2 --no-heading -e a -e -b',
    'rg -- --pre x',
    "grep -rn --include=*.ts -E 'a|b' src",
    'grep -c foo *.ts',
    'fd -H -e ts . src',
    'bat --theme cache file',
    'bat file cache',
    'less +G file',
    'man 3 printf',
    'sort -t, -k1,1 -rn f',
    'sort -to x',
    "sed -n '1,5p' f",
    "sed -n '/x/,/y/{p;q}' f",
    "sed ':a;N;$!ba;s/\\n/ /g' f",
    "sed ':a;/,$/{N;ba};p' f",
    "sed -E -e 's#([a-z]+)/.*#\\1#gI' -e '/^$/d' f",
    "awk '{print $1}' f",
    `awk -F, 'NR>1 && $3 > 10 {sum+=$3/2} END {print "system(" sum/NR}' f`,
    "awk '{a[$1]++} END {for (k in a) print k, (a[k] > 1)}' f",
    'awk \'/a|b/ {printf "%s\\n", $NF}\' f',
    "awk '/inet / {n += $2} END {n /= 2; print n}' f",
    `awk 'BEGIN {while ((getline line < "a.txt") > 0) n++; print n}'`,
    "git log --oneline -5 --since='2 weeks ago' --format='%h %s' -- src",
    'git -C repo --no-pager diff HEAD~1 --stat -w',
    'git show HEAD:src/a.ts',
    'git branch -vv --contains HEAD',
    "git branch --list 'f*'",
    "git tag --contains HEAD 'beta*'",
    'git remote show origin',
    'git remote prune -n origin',
    'git reflog -10',
    'git stash show -p stash@{0}',
    'git blame -L 1,10 a.ts',
    'gh pr list --state open',
    'gh run list -w ci.yml -R o/r',
    'gh pr view https://github.com/o/r/pull/3',
    "gh api repos/o/r/issues --paginate -q '.[].title'",
    'gh api --method GET repos/o/r -f a=b',
    "gh api graphql -f query='query { viewer { login } }'",
    'test -f x && [ 1 -eq 1 ]',
    "printf '%s: %d\\n' a 5",
    "printf '%s\\n' *.ts",
  ])('%s', (command) => {
    // Comparing the text, not a boolean, makes a failing row show which rule objected.
    expect(refusalOf(command)).toBeUndefined();
  });
});

// Wildcards have their counterparts above: `printf '%s\n' *.ts` passes because its arguments are
// only printed, while `printf %d b*` is refused because a numeric conversion may evaluate what the
// file name holds.
describe('what writes or runs something is refused', () => {
  // Each row is a command and a part of the expected reason. The part tells which check has to
  // answer: "could act as an option" and "a file name taking its place" both come from the one
  // sentence of the wildcard check, so rewording that sentence touches the rows of both kinds.
  test.each([
    ['find . -delete', '"-delete" allows arbitrary command execution or file modification within "find"'],
    // The find of the agent's own shell has this one.
    ['find . -rm', '"-rm" allows arbitrary'],
    ['find . -name *', 'could act as an option'],
    ['rg --pre=cat x', 'rg --pre executes an external preprocessor'],
    ['rg x *', 'could act as an option'],
    ['rg x ^y', 'could act as an option'],
    ["grep --filter='*:id' x", 'not on the list'],
    ['fd -tx foo', 'fd -x/-X executes an external command'],
    ['fd --exec-batch=rm x', 'fd --exec-batch executes an external command'],
    ["fzf --bind 'start:execute(id)'", 'fzf --bind can execute'],
    ['bat -p CACHE', 'bat cache can create, replace, or delete cache files'],
    ['bat file --pager=id', 'bat --pager executes an arbitrary pager command'],
    ['less +!ls', 'less startup command'],
    ['less -Ofile', 'less -o/-O writes input to an arbitrary file'],
    ["less '-x4$-oout' f", 'less option values'],
    ['man -P id ls', 'man -P/-H can execute'],
    ['sort -k2 -o x', 'sort -o writes to a file'],
    ['sort --outp=f a', 'sort --output writes to a file'],
    ['sort -k -- -o x', 'not on the list'],
    ['sed -ni p f', 'sed -i edits files in place'],
    ['sed --in-pl p f', 'sed --in-place edits files'],
    ["sed -e p -e 's/a/b/w out'", 'sed s///w writes to a file'],
    ["sed 's/a/b/e'", 'sed s///e executes the pattern space as a shell command'],
    ["sed '1r /etc/passwd'", 'only print-style commands are allowed'],
    ["sed '/s;a;/w out\n;p;#/ x'", 'only print-style commands are allowed'],
    ["sed 's/[/]/w out/'", 'only print-style commands are allowed'],
    ["sed 'b#w out'", 'only print-style commands are allowed'],
    ["sed 'tx}#w out'", 'only print-style commands are allowed'],
    // Versions differ on where these end: the brackets, and a comment with a carriage return.
    ["sed 's/[[:x]/:]]/;s/w out/x/'", 'only print-style commands are allowed'],
    ["sed '#\rw out'", 'only print-style commands are allowed'],
    ["sed 'ba}t xwout'", 'only print-style commands are allowed'],
    ['sed -n /x*/p f', 'could act as an option'],
    [`awk '{print $1 > "out"}'`, 'awk print redirection writes to an arbitrary file'],
    [`awk 'BEGIN{print 1,\n2 > "out"}'`, 'awk print redirection writes to an arbitrary file'],
    [`awk '{printf "x" | "id"}'`, 'awk printf pipe executes an external command'],
    [`awk 'BEGIN{"date" | getline d}'`, 'awk command pipes to getline execute external commands'],
    [`awk 'BEGIN{print /"/; system("id"); print /"/}'`, 'awk system() executes arbitrary shell commands'],
    [`awk 'BEGIN{if (1) /"/; system("id"); /"/}'`, 'awk system() executes arbitrary shell commands'],
    [`awk 'BEGIN{print length /"/; system("id"); print /"/}'`, 'could be read in two ways'],
    [`awk '# a\\\nBEGIN{system("id")}'`, 'awk system() executes arbitrary shell commands'],
    [`awk 'BEGIN{f="system"; @f("id")}'`, 'awk @ calls a function'],
    [`awk 'BEGIN{1/2/=$NF# x!~/;system("id")}'`, 'could be read in two ways'],
    // A file may be named like a program.
    ['awk -F a* 1 f', 'a file name taking its place'],
    [`gawk 'BEGIN{getline < ("/in" "et/tcp/0/h/80")}'`, 'others may be network connections'],
    [`gawk 'BEGIN{ARGV[1] = "/in" "et/tcp/0/h/80"}'`, 'others may be network connections'],
    ['gawk 1 /inet/tcp/0/h/80', 'others may be network connections'],
    ['awk -f prog.awk', '-f loads AWK source'],
    ['mawk -W exec x', 'mawk -W exec loads an external AWK program'],
    ['git -c x=y log', 'git -c can inject executable helpers through configuration'],
    ['/usr/bin/GIT --exec-path=x log', 'git --exec-path changes where'],
    // With folders "r" and "rm" this is `git rm status`.
    ['git -C r* status', 'a file name taking its place'],
    ['git remote show git@h:x', 'connects to whatever address'],
    ['git log --outp=x', 'git log --output writes a file or executes an external diff helper'],
    ['git log --author -- --output=x', 'not on the list'],
    ['git stash show --output=f', 'git stash --output writes a file'],
    ['git blame -- --output=f', 'git blame --output writes a file'],
    ['git grep -nO foo', 'git grep -O opens files in a program'],
    ['git branch --del x', 'git branch --delete modifies branch state'],
    ['git branch --list --no-list x', 'not on the list'],
    ['git branch --abbrev foo', 'git branch with a branch name creates a branch'],
    ['git branch --contains HEAD foo', 'git branch with a branch name creates a branch'],
    ['git tag --format=x beta', 'git tag with a tag name creates a tag'],
    ['git remote prune -n --no-dry-run origin', 'git remote prune may modify'],
    ['git stash --no-patch', 'git stash --no-patch changes the working tree or the stash'],
    ['git reflog expire', 'git reflog expire modifies reflog state'],
    ['git history', 'git history is an external git subcommand, not a read-only builtin'],
    ['gh pr list -sopen --web', 'opens a browser'],
    ['gh pr view -cw 1', 'opens a browser'],
    ['gh api http://h/x', 'sends its token along'],
    ['gh api --hostname h x', 'sends its token along'],
    ['gh repo view h/o/r', 'sends its token along'],
    ['gh pr view 1 -cR h/o/r', 'sends its token along'],
    ['gh api -XPOST repos/o/r', 'gh api -X POST changes remote state'],
    ['gh api repos/o/r -f a=b', 'gh api sends a POST request'],
    ["gh api -H 'X-HTTP-Method-Override: DELETE' x", 'gh api method-override header'],
    ["gh api graphql -f query='mutation { x }'", 'gh api graphql mutation changes remote state'],
    ["test -v 'a[$(id)]'", 'test -v evaluates array subscripts'],
    ["[ 'a[$(id)]' -eq 1 ]", 'only numbers are read-only'],
    ["printf -v 'a[$(id)]' x", 'can assign to a variable'],
    ['printf b*', 'a file name taking its place'],
    ['printf %d b*', 'a file name taking its place'],
  ])('%s', (command, reason) => {
    // An allowed command gives undefined here, and toContain fails on that too, so no separate
    // check is needed that the command was refused at all.
    expect(refusalOf(command)).toContain(reason);
  });
});
