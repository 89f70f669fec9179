/*
 * Checks which commands with an output redirect validateBashWriteCommand accepts and which it
 * refuses. Accepted ones must yield their exact target paths in order; refused ones must give one
 * exact reason and no paths, so rewording a message breaks these tests.
 */
import { beforeAll, expect, test } from 'vitest';
import { initBashParser } from './parser.ts';
import { validateBashWriteCommand } from './write.ts';

beforeAll(initBashParser);

/**
 * rm has no pattern here and is refused for that, while echo and cat pass without one. A match
 * alone isn't enough: `sed -i` matches and is still refused.
 */
const patterns = [{ regex: /^(?:sort|sed|ls)\s/, source: '' }];
/**
 * rest replaces all that follows the first line, terminator included, so a case can omit the
 * terminator or put commands after it. The quoted delimiter keeps $(id) in the body plain text.
 */
const heredoc = (target: string, rest = '$(id) text\nEOF\n') => `cat <<'EOF' > ${target}\n${rest}`;

// A quoted ~ is an ordinary name and comes back as ./~, while an unquoted one stays as it is.
// Input files and /dev/null are not listed as targets.
test.each([
  [heredoc('plans/p.md'), 'plans/p.md'],
  [heredoc('"my plans/p.md"', 'text\r\nEOF'), 'my plans/p.md'],
  [heredoc("'~/p.md'"), './~/p.md'],
  ['cat <<EOF > p.md\nplain text\nEOF', 'p.md'],
  ['echo a >> x.txt > y.txt', 'x.txt|y.txt'],
  ['cat < in.txt > ~/out.txt 2>/dev/null', '~/out.txt'],
  ['sort names.txt > sorted.txt', 'sorted.txt'],
  ["bash -lc 'echo hi > out.txt'", 'out.txt'],
])('names the targets of %j', (command, targets) => {
  expect(validateBashWriteCommand(command, patterns)).toEqual({ allowed: true, targetPaths: targets.split('|') });
});

// In the `sh -c` case shells disagree: bash reads $'\'; id; echo ' as one quoted string, but a
// shell without that kind of quoting runs id.
test.each([
  [heredoc('p.md', 'text\nEOF\nid'), 'Heredoc delimiter must terminate the command'],
  [heredoc('p.md', 'text'), 'Heredoc delimiter must terminate the command'],
  [heredoc('$HOME/p.md'), 'Heredoc target must be a static path'],
  [heredoc("plans/'..'/x"), 'Heredoc target must be a static path'],
  [heredoc('plans/{a,b}'), 'Heredoc target must be a static path'],
  // The quote goes on into the body, where commands follow it.
  [heredoc('"a\\"', '"; id\nx\nEOF'), 'Heredoc target must be a static path'],
  ['cat <<EOF > p.md\n$(id)\nEOF', 'Redirect target contains an unsafe expansion'],
  ['echo hi > /dev/null', 'No output redirect found'],
  ['echo hi >&2', 'Unsupported redirect operator: >&'],
  ['echo x > $HOME/f', 'Redirect target contains an unsafe expansion'],
  ['echo x > plans/*', 'Redirect target contains an unsafe expansion'],
  ['echo x >!!', 'Redirect target contains an unsafe expansion'],
  ['echo x > =ls', 'Redirect target contains an unsafe expansion'],
  ['cat < /dev/tcp/10.0.0.1/80 > f', 'Redirect opens a network connection'],
  ['sed -i s/a/b/ f > out', 'sed -i edits files in place'],
  ["printf -v 'a[$(id)]' x > f", 'printf -v can assign to a variable'],
  ['rm x > f', 'Write command base is not read-only'],
  ["bash -c 'echo hi' > out.txt", 'Shell wrapper must contain only one -c script'],
  ["bash -C 'echo hi > o'", 'Shell wrapper must contain only one -c script'],
  [`sh -c "echo \\$'\\\\'; id; echo '' > o"`, 'Shell wrapper must contain only one -c script'],
  ['ls > a && ls > b', 'Write exception requires one command'],
  ['FOO=1 echo x > f', 'Write command contains an unsafe expansion'],
  ['echo x > f &', 'Unsafe write command name or background execution'],
])('refuses %j', (command, reason) => {
  expect(validateBashWriteCommand(command, patterns)).toEqual({ allowed: false, targetPaths: [], reason });
});
