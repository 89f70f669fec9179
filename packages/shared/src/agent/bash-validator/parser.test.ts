/*
 * Checks that `parseBash` turns command text into the expected tree and throws on text it can't
 * read in one way. The first table runs each command through `outline`, which flattens the tree
 * into one line, so that nesting, quote removal, redirections and expansions can all be compared
 * as a plain string. The second table holds commands that must throw.
 */
import { beforeAll, expect, test } from 'vitest';
import { type BashNode, initBashParser, parseBash } from './parser.ts';

// `parseBash` throws until the grammar has loaded; vitest awaits the returned promise before it
// runs a test.
beforeAll(initBashParser);

/** The commands as short text: words in `|`, expansions in `<>`. */
function outline(node: BashNode): string {
  switch (node.type) {
    case 'command': {
      const items = [...node.prefix, ...(node.name ? [node.name] : []), ...node.suffix];
      const texts = items.map((item) => {
        // The descriptor is printed only when one was written, so `2>&1` reads `2>&:1` while `> f`
        // reads `>:f`.
        if (item.type === 'redirect') return `${item.fd ?? ''}${item.op}:${item.file?.text}${expansions(item.file)}`;
        return item.type === 'word' ? item.text + expansions(item) : `set ${item.text}`;
      });
      return texts.join('|') + (node.async ? ' &' : '');
    }
    case 'logical':
      return `logical(${outline(node.left)}, ${outline(node.right)})`;
    case 'pipeline':
      return `pipeline(${node.commands.map(outline).join(', ')})`;
    case 'subshell':
      // Redirections of the group itself leave out the descriptor here: `2>/dev/null` shows as
      // `>/dev/null`.
      return `subshell(${node.list.commands.map(outline).join(', ')})${node.redirects.map((r) => r.op + r.file?.text)}`;
    case 'compound':
      return `compound(${node.commands.map(outline).join(', ')})${node.redirects.map((r) => r.op + r.file?.text)}`;
    case 'unsupported':
      return `unsupported ${node.kind}`;
  }
}
/**
 * A name appears only for plain `$HOME` or `${HOME}`. `$((x))` counts as a parameter too, since
 * its value depends on a variable, but prints without a name.
 */
function expansions(word: { expansions: { kind: string; name?: string }[] } | undefined): string {
  return (word?.expansions ?? []).map(({ kind, name }) => `<${kind}${name ? ` ${name}` : ''}>`).join('');
}

// Some rows pin who owns what: in `ls | head > f && pwd` the redirection belongs to `head` alone,
// and in `ls | head & pwd` both `ls` and `head` are marked as background.
test.each([
  ['', ''],
  ['ls -l; pwd # note', 'ls|-l; pwd'],
  [`grep 'a b' "c \\"d" e\\ f 'g'"h"`, 'grep|a b|c "d|e f|gh'],
  ['rg "a|b|$|c" "foo$"', 'rg|a|b|$|c|foo$'],
  ['ls \\\n  -l', 'ls|-l'],
  ['ls && pwd || id', 'logical(logical(ls, pwd), id)'],
  ['ls | head > f && pwd', 'logical(pipeline(ls, head|>:f), pwd)'],
  ['ls | head & pwd', 'pipeline(ls &, head &); pwd'],
  ['(cd src && ls) 2>/dev/null', 'subshell(logical(cd|src, ls))>/dev/null'],
  ['{ echo hi; } > f', 'compound(echo|hi)>f'],
  ['cat < a > b c 2>&1', 'cat|<:a|>:b|c|2>&:1'],
  ['A=1 ls', 'set A=1|ls'],
  ['cat "$HOME/x.md" $(id) <(ls)', 'cat|$HOME/x.md<parameter HOME>|$(id)<command>|<(ls)<process>'],
  ['echo $((1+2)) $((x)) $(( $(id) ))', 'echo|$((1+2))<arithmetic>|$((x))<parameter>|$(( $(id) ))<command>'],
  ['find . {-delete,-print} {}', 'find|.|{-delete,-print}<braces>|{}'],
  ['git show HEAD^{tree} stash@{0} @{u}..HEAD', 'git|show|HEAD^{tree}|stash@{0}|@{u}..HEAD'],
  ['cat <<EOF | wc\n$(id)\nEOF\npwd', 'pipeline(cat|<<:EOF<command>, wc); pwd'],
  ["cat <<'EOF' > f\n$(id)\nEOF", 'cat|<<:EOF|>:f'],
  ['for i in a; do ls; done', 'unsupported for_statement'],
  ['time rm x', 'unsupported time'],
])('reads %j', (command, expected) => {
  expect(parseBash(command).commands.map(outline).join('; ')).toBe(expected);
});

test.each([
  ['an unclosed quote', 'echo "a'],
  ['a glob qualifier of zsh', "ls *(e:'id':)"],
  ['a redirection that sets a variable', 'ls {PATH}>/dev/null'],
  ['a carriage return, which bash takes as part of the word', 'ls\r\nls'],
  ['a substitution split by a line continuation', 'echo "$\\\n(id)"'],
  ['a closed descriptor, which the next word does not belong to', 'find . <& --delete'],
  ['an expansion that only zsh knows', 'echo "$=PATH"'],
  ['a second command that only zsh finds', 'ls a}\\\n id'],
  ['a delimiter joined from two lines', 'cat <<EOF\nEO\\\nF\nid\nEOF'],
])('refuses %s', (_what, command) => {
  expect(() => parseBash(command)).toThrow();
});
