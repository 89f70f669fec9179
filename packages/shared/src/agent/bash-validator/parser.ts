import { createRequire } from 'node:module';
import { Language, type Node, Parser } from 'web-tree-sitter';
import { type BashExpansion, BashSyntaxError, isRedirect, lexBash, type Token, type WordToken } from './lexer.ts';

export type { BashExpansion } from './lexer.ts';

/** The whole command text. */
export interface BashScript {
  type: 'script';
  commands: BashNode[];
}

export type BashNode =
  BashSimpleCommand | BashLogicalExpression | BashPipeline | BashSubshell | BashCompoundList | BashUnsupported;

export interface BashSimpleCommand {
  type: 'command';
  /** Absent when the command holds only assignments or redirections. */
  name?: BashWord;
  /** What stands before the name, in order. */
  prefix: (BashAssignment | BashRedirect)[];
  /** What stands after the name, in order. */
  suffix: (BashWord | BashRedirect)[];
  /** Runs in the background, by its own `&` or by that of a list or group around it. */
  async: boolean;
}

/** Two sides of `&&` or `||`. */
export interface BashLogicalExpression {
  type: 'logical';
  left: BashNode;
  right: BashNode;
}

export interface BashPipeline {
  type: 'pipeline';
  commands: BashNode[];
}

/** `( ... )` */
export interface BashSubshell {
  type: 'subshell';
  list: BashCompoundList;
  redirects: BashRedirect[];
}

/** `{ ...; }`, or the body of a subshell. */
export interface BashCompoundList {
  type: 'compound';
  commands: BashNode[];
  redirects: BashRedirect[];
}

/** Loops, conditionals, functions and the like. */
export interface BashUnsupported {
  type: 'unsupported';
  /** The grammar's name for the construct, such as "for_statement". */
  kind: string;
}

export interface BashWord {
  type: 'word';
  /** The argument as the command receives it: quotes removed. Expansions stand in it as written (`$HOME/x`). */
  text: string;
  /** The argument as written, quotes included. */
  raw: string;
  /** Empty for a plain word. */
  expansions: BashExpansion[];
  /** Where in `text` the first unquoted `*`, `?` or `[...]` stands: file names may take this word's place. */
  wildcardAt?: number;
}

/** `NAME=value` before the command name. */
export interface BashAssignment {
  type: 'assignment';
  text: string;
}

export interface BashRedirect {
  type: 'redirect';
  /** The operator without the descriptor: ">", ">>", "<", ">&", "<<", "<<<", "&>", ... */
  op: string;
  /** The descriptor number written before the operator. */
  fd?: number;
  /** The target; of a here-document its delimiter, which carries the expansions of the body. */
  file?: BashWord;
}

let parser: Parser | undefined;
let starting: Promise<void> | undefined;

/** Loads the grammar. The host awaits it once at start-up; until then `parseBash` throws. */
export function initBashParser(): Promise<void> {
  starting ??= (async () => {
    await Parser.init();
    const grammar = createRequire(import.meta.url).resolve('tree-sitter-bash/tree-sitter-bash.wasm');
    parser = new Parser().setLanguage(await Language.load(grammar));
  })();
  return starting;
}

/** Throws a `BashSyntaxError` for text that is no bash, or that two readings take differently. */
export function parseBash(command: string): BashScript {
  const known = new Map<number, { end: number; expansion: BashExpansion }>();
  if (/[$`]|[<>=]\(/.test(command)) withTree(command, (root) => collectExpansions(root, known));
  const { tokens, withoutHeredocs } = lexBash(command, known);
  return withTree(withoutHeredocs, (root) => {
    if (root.hasError) throw new BashSyntaxError(describeError(root));
    const reader = new TreeReader(tokens);
    const commands = reader.statements(root);
    reader.checkAllRead();
    return { type: 'script', commands };
  });
}

function withTree<T>(source: string, read: (root: Node) => T): T {
  if (!parser) throw new Error('The bash parser has not been started');
  const tree = parser.parse(source);
  if (!tree) throw new BashSyntaxError('the parser gave no tree');
  try {
    return read(tree.rootNode);
  } finally {
    tree.delete();
  }
}

function describeError(root: Node): string {
  let node = root;
  while (!node.isError) {
    const next = node.children.find((child) => child.hasError);
    if (!next) return 'syntax error';
    node = next;
  }
  return `syntax error near "${node.text.slice(0, 40)}"`;
}

const EXPANSION_KINDS: Record<string, BashExpansion['kind']> = {
  command_substitution: 'command',
  process_substitution: 'process',
  simple_expansion: 'parameter',
  expansion: 'parameter',
  arithmetic_expansion: 'arithmetic',
  array: 'parameter',
};

function collectExpansions(node: Node, known: Map<number, { end: number; expansion: BashExpansion }>): void {
  const kind = EXPANSION_KINDS[node.type];
  if (!kind) {
    for (const child of node.namedChildren) collectExpansions(child, known);
    return;
  }
  const name = /^\$(?:(\w+)|\{(\w+)\})$/.exec(node.text);
  known.set(node.startIndex, {
    end: node.endIndex,
    expansion: {
      kind: kind === 'arithmetic' ? arithmeticKind(node) : kind,
      ...(name && { name: name[1] ?? name[2] ?? '' }),
    },
  });
}

/** Arithmetic evaluates the values of variables, and subscripts in them may run commands: only plain sums are inert. */
function arithmeticKind(node: Node): BashExpansion['kind'] {
  if (/^\$\(\([\d +*/%-]+\)\)$/.test(node.text)) return 'arithmetic';
  return node.descendantsOfType('command_substitution').length > 0 ? 'command' : 'parameter';
}

const SIMPLE_COMMANDS = new Set([
  'command',
  'variable_assignment',
  'variable_assignments',
  'declaration_command',
  'unset_command',
]);
const RESERVED_WORDS = new Set(
  'if then else elif fi for while until do done case esac in function select time coproc [[ ]] { } !'.split(' '),
);

/** Builds the commands of a tree out of the tokens that lie in its nodes. */
class TreeReader {
  private readonly tokens: Token[];
  private readonly read = new Set<Token>();
  /** First tokens of simple commands: each must stand where a command may begin. */
  private readonly starts = new Set<Token>();

  constructor(tokens: Token[]) {
    this.tokens = tokens;
  }

  statements(parent: Node): BashNode[] {
    const commands: BashNode[] = [];
    for (const child of parent.children) {
      const last = commands.at(-1);
      if (child.type === '&' && last) runInBackground(last);
      else if (child.isNamed && child.type !== 'comment') commands.push(this.statement(child));
    }
    return commands;
  }

  private statement(node: Node): BashNode {
    const isTest = node.type === 'test_command' && !node.text.startsWith('[[');
    if (SIMPLE_COMMANDS.has(node.type) || isTest) return this.simpleCommand(node);
    const children = node.namedChildren.filter((child) => child.type !== 'comment');
    const [first, second] = children;
    switch (node.type) {
      case 'redirected_statement':
        return this.redirected(node);
      case 'pipeline':
        return { type: 'pipeline', commands: children.map((child) => this.statement(child)) };
      case 'list':
        if (!first || !second || children.length !== 2) break;
        return { type: 'logical', left: this.statement(first), right: this.statement(second) };
      case 'negated_command':
        if (!first || children.length !== 1) break;
        return this.statement(first);
      case 'subshell':
        return {
          type: 'subshell',
          list: { type: 'compound', commands: this.statements(node), redirects: [] },
          redirects: [],
        };
      case 'compound_statement':
        if (node.text.startsWith('((')) break;
        return { type: 'compound', commands: this.statements(node), redirects: [] };
    }
    for (const token of this.tokensIn(node.startIndex, node.endIndex)) this.read.add(token);
    return { type: 'unsupported', kind: node.type };
  }

  private simpleCommand(node: Node): BashNode {
    return this.commandOf(this.tokensIn(node.startIndex, node.endIndex));
  }

  private commandOf(tokens: Token[]): BashNode {
    const [first] = tokens;
    if (first) this.starts.add(first);
    const command: BashSimpleCommand = { type: 'command', prefix: [], suffix: [], async: false };
    for (const item of this.items(tokens)) {
      if (item.type === 'redirect') {
        if (command.name) command.suffix.push(item);
        else command.prefix.push(item);
      } else if (command.name) {
        command.suffix.push(toWord(item));
      } else if (/^[A-Za-z_]\w*(?:\[[^\]]*\])?\+?=/.test(item.raw)) {
        command.prefix.push({ type: 'assignment', text: item.text });
      } else if (RESERVED_WORDS.has(item.raw)) {
        return { type: 'unsupported', kind: item.raw };
      } else {
        command.name = toWord(item);
      }
    }
    return command;
  }

  /** The grammar hangs the redirections of a pipeline's or list's last command on the whole; the shell does not. */
  private redirected(node: Node): BashNode {
    const body = node.childForFieldName('body');
    if (!body) return this.simpleCommand(node);
    if (SIMPLE_COMMANDS.has(body.type) || body.type === 'test_command') {
      return body.text.startsWith('[[') ? this.unsupported(node, body.type) : this.simpleCommand(node);
    }
    const statement = this.statement(body);
    const trailing = this.items(this.tokensIn(body.endIndex, node.endIndex));
    const target = lastCommand(statement);
    for (const item of trailing) {
      if (target.type === 'unsupported') continue;
      if (target.type === 'command') target.suffix.push(item.type === 'redirect' ? item : toWord(item));
      else if (item.type === 'redirect') target.redirects.push(item);
      else throw new BashSyntaxError(`unexpected word "${item.raw}" after a group`);
    }
    return statement;
  }

  private unsupported(node: Node, kind: string): BashUnsupported {
    for (const token of this.tokensIn(node.startIndex, node.endIndex)) this.read.add(token);
    return { type: 'unsupported', kind };
  }

  /** Words and redirections of one command, each redirection with the word after it. */
  private items(tokens: Token[]): (WordToken | BashRedirect)[] {
    const items: (WordToken | BashRedirect)[] = [];
    for (let index = 0; index < tokens.length; index += 1) {
      const token = tokens[index];
      if (!token) break;
      this.read.add(token);
      if (token.type === 'word') {
        items.push(token);
      } else if (isRedirect(token)) {
        const target = tokens[index + 1];
        if (target?.type !== 'word') throw new BashSyntaxError(`"${token.text}" has no target`);
        this.read.add(target);
        index += 1;
        items.push({
          type: 'redirect',
          op: token.text,
          ...(token.fd !== undefined && { fd: token.fd }),
          file: toWord(target),
        });
      } else {
        throw new BashSyntaxError(`unexpected "${token.text}" in a command`);
      }
    }
    return items;
  }

  private tokensIn(start: number, end: number): Token[] {
    const tokens = this.tokens.slice(this.firstTokenFrom(start), this.firstTokenFrom(end));
    const last = tokens.at(-1);
    return last && last.end > end ? tokens.slice(0, -1) : tokens;
  }

  /** Place of the first token that starts at an offset or after it. */
  private firstTokenFrom(offset: number): number {
    let low = 0;
    let high = this.tokens.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((this.tokens[middle]?.start ?? 0) < offset) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  /** Both readings agree when every word belongs to one command and every command follows a separator. */
  checkAllRead(): void {
    let mayBegin = true;
    for (const token of this.tokens) {
      if (this.starts.has(token) && !mayBegin) throw new BashSyntaxError(`unclear command boundary at ${token.start}`);
      if (this.read.has(token)) {
        mayBegin = false;
        continue;
      }
      const separates = token.type === 'word' ? mayBegin && ['{', '}', '!'].includes(token.raw) : !isRedirect(token);
      if (!separates) throw new BashSyntaxError(`unclear syntax at offset ${token.start}`);
      mayBegin = true;
    }
  }
}

function toWord(token: WordToken): BashWord {
  const { text, raw, expansions, wildcardAt } = token;
  return { type: 'word', text, raw, expansions, ...(wildcardAt !== undefined && { wildcardAt }) };
}

function lastCommand(node: BashNode): BashSimpleCommand | BashSubshell | BashCompoundList | BashUnsupported {
  if (node.type === 'logical') return lastCommand(node.right);
  if (node.type !== 'pipeline') return node;
  const last = node.commands.at(-1);
  return last ? lastCommand(last) : { type: 'unsupported', kind: 'pipeline' };
}

function runInBackground(node: BashNode): void {
  switch (node.type) {
    case 'command':
      node.async = true;
      break;
    case 'logical':
      runInBackground(node.left);
      runInBackground(node.right);
      break;
    case 'pipeline':
    case 'compound':
      node.commands.forEach(runInBackground);
      break;
    case 'subshell':
      runInBackground(node.list);
      break;
  }
}
