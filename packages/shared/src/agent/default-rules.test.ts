/*
 * Pins down which shell commands the default permissions let through in Explore mode and which
 * they refuse. The commands are handed over as plain strings, and a test looks only at whether a
 * rejection reason comes back. One setup serves both tables, so the verdicts depend on the
 * commands alone.
 */
import { beforeAll, expect, test } from 'vitest';
import { initBashParser } from './bash-validator/parser.ts';
import { installDefaultPermissions } from './permissions-config.ts';
import { permissionsConfigCache } from './permissions-merge.ts';
import { getBashRejectionReason } from './rejection-guidance.ts';

// The parser loads asynchronously and has to be awaited; both steps are done before the first
// command is judged.
beforeAll(async () => {
  await initBashParser();
  installDefaultPermissions();
});

function isReadOnly(command: string): boolean {
  // No reason for a rejection means that the command may run. The workspace root is the same for
  // all cases.
  return !getBashRejectionReason(command, permissionsConfigCache.getMergedConfig({ workspaceRootPath: '/none' }));
}

// Pipes, `&&`, `;` and line breaks are covered on purpose of the whole: a compound command passes
// only as one string. The row that starts with `#` holds a comment, an `ls` continued over two
// lines, and a `git status`.
test.each([
  'cd packages && ls -la | head -20',
  "find . -name '*.ts' -not -path './node_modules/*' | wc -l",
  'rg -n "TODO" --glob "*.ts" src | sort | uniq -c | sort -rn',
  'grep -rn "function foo(" src/ 2>/dev/null',
  "sed -n '10,40p' src/index.ts",
  "awk -F: '{print $1}' /etc/passwd",
  'git status --short && git --no-pager log --oneline -20',
  'git -C packages/app diff HEAD~1 --stat',
  'git show HEAD:src/index.ts',
  'git branch -a',
  'git branch --contains HEAD',
  "git tag --list 'v1.*'",
  'git remote -v',
  'git blame -L 10,20 README.md',
  'git stash list',
  'git config --get remote.origin.url',
  'git config user.email',
  'git diff-tree --no-commit-id --name-only -r HEAD',
  "git log --graph --format='%h %s' main..HEAD -- src | cat",
  "git grep -n 'import x' -- '*.ts'",
  'gh pr view 12 --comments',
  'gh api repos/o/r/pulls',
  'jq .scripts package.json',
  'docker ps -a',
  'npm ls --depth=0',
  'npm view @scope/pkg@latest version',
  'pip list --outdated',
  'test -f package.json && cat package.json',
  '[ -d src ] && du -sh src',
  'tree -L 2 -I node_modules',
  'file bin/run && stat bin/run',
  "date '+%Y-%m-%d %H:%M'",
  'node --version; python3 --version',
  'ps aux | grep node',
  'lsof -nP -iTCP:3000 -sTCP:LISTEN',
  'lsof -ti:3000',
  '# what is there\nls -la \\\n  src\ngit status',
  'tar -tzf release.tgz',
  'unzip -l release.zip',
  "printf '%s\\n' done",
])('Explore runs: %s', (command) => {
  expect(isReadOnly(command)).toBe(true);
});

// Many rows differ from an accepted one by a single option or argument: `git config user.email`
// reads a value, while `git config user.name x` sets one. The position of an option must not
// matter, as in `date +%F -s 2020-01-01`, nor its short form: git takes `--outp` for `--output`.
// Rows such as `dig` write no file but reach out to the network, so a rule that looks only for
// writes is not enough.
test.each([
  'uniq in.txt out.txt',
  'uniq *',
  'xxd in.bin out.txt',
  'date -s 2020-01-01',
  'date -d now -s 2020-01-01',
  'date +%F -s 2020-01-01',
  "yq -i '.a = 1' f.yaml",
  "yq '.a' -i f.yaml",
  'tree -o out.txt',
  'tree -R -H . -L 1',
  'file -C -m magic',
  'git grep -O./run x',
  'git grep -e -- -O./run x',
  'git archive -o x.zip HEAD',
  'git log --output=x',
  'git rev-list --output=x HEAD',
  'git shortlog --outp=x',
  'git stash list --output=x',
  'git branch new',
  'git branch --list --no-list new',
  'git branch --contains HEAD new',
  'git tag v2',
  'git remote add x y',
  'git config user.name x',
  'git show --remerge-diff HEAD',
  'git config --get --unset user.name',
  'git reflog expire --all',
  'git ls-remote --upload-pack=./run .',
  'env ls',
  'ls | xargs rm',
  'ls | tee out.txt',
  "printf -v 'a[$(id)]' x",
  "test -v 'a[$(id)]'",
  'base64 -i in -o out',
  'hostname other',
  'sysctl kern.x=1',
  'tar -xzf release.tgz',
  'tar -tf x.tar --to-command=sh',
  'npm install',
  // Without a name it is that of the project, which may be an address to be opened with a program of the project.
  'npm view',
  'npm view --workspaces',
  'npm view --git=./run github:a/b',
  'npm view a/b',
  'yarn list',
  "echo 'touch x' | bash -v",
  "echo 'print(1)' | python3 -v",
  'python3 -c pass',
  'man ./page.1',
  'ss -K dst 10.0.0.1',
  'ip link set eth0 down',
  'dig secret.example.com',
  'git ls-remote https://example.com/secret',
  'touch x',
  // No comment for bash: the first character is part of a command's name.
  '\u00a0# note; touch x',
  'cat < /dev/tcp/10.0.0.1/80',
])('Explore refuses: %s', (command) => {
  expect(isReadOnly(command)).toBe(false);
});
