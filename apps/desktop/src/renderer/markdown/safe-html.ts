import { isRecord } from '@orvik/shared/utils/records';
import type { ExtraProps } from 'react-markdown';

type Element = NonNullable<ExtraProps['node']>;
type Child = Element['children'][number];
type Properties = Element['properties'];

interface Tree {
  children: unknown[];
}

/** Their content is no text for the reader. */
const DROPPED_TAGS = new Set(
  'script style iframe frame frameset object embed applet form link meta base template noscript'.split(' '),
);

const KNOWN_TAGS = new Set(
  (
    'a abbr address article aside b bdi bdo big blockquote br caption center cite code col colgroup dd del details dfn ' +
    'div dl dt em figcaption figure font footer h1 h2 h3 h4 h5 h6 header hr i img input ins kbd li main mark nav ol p ' +
    'picture pre q rp rt ruby s samp section small span strike strong sub summary sup table tbody td tfoot th thead ' +
    'time tr tt u ul var wbr'
  ).split(' '),
);

const KNOWN_PROPERTIES = new Set(
  (
    'href src alt title width height align colSpan rowSpan start reversed value open checked lang dir dateTime cite ' +
    'ariaLabel ariaDescribedBy dataFootnoteRef dataFootnotes dataFootnoteBackref'
  ).split(' '),
);

/** Their marks and columns stand on the side where their text begins. */
const SIDED_TAGS = new Set(['blockquote', 'ol', 'table', 'ul']);

/** Other classes are the window's own, and could lay an answer over its controls. */
const KNOWN_CLASS =
  /^(?:language-.+|math-inline|math-display|contains-task-list|task-list-item|footnotes|data-footnote-backref|sr-only)$/;
const KNOWN_ID = /^(?:user-content-.+|footnote-label)$/;

/**
 * Tags that swallow what follows, or vanish, when a sentence only mentions them: "put a <script> into the <head>".
 * Where nothing closes them, they are text.
 */
export function showMentionedTags() {
  return (tree: Tree): void => {
    changeRaw(tree.children, (html) =>
      html.replace(GREEDY_TAG, (mark, name: string) =>
        html.toLowerCase().includes(`</${name.toLowerCase()}`) ? mark : '&lt;',
      ),
    );
  };
}

const GREEDY_TAG =
  /<(?=(script|style|title|textarea|xmp|iframe|noembed|noframes|noscript|plaintext|template|select|html|head|body|frameset|form)[\s/>])/gi;

/** Makes all tags text, but for those that stand for Markdown's own marks. */
export function showAllTags() {
  return (tree: Tree): void => {
    changeRaw(tree.children, (html) => html.replaceAll('&', '&amp;').replace(/<(?!\/?strong>)/g, '&lt;'));
    tree.children = tree.children.map((node) =>
      isRaw(node) ? { type: 'element', tagName: 'p', properties: {}, children: [node] } : node,
    );
  };
}

function changeRaw(nodes: readonly unknown[], change: (html: string) => string): void {
  for (const node of nodes) {
    if (isRaw(node)) node.value = change(node.value);
    if (isRecord(node) && Array.isArray(node.children)) changeRaw(node.children, change);
  }
}

function isRaw(node: unknown): node is { type: 'raw'; value: string } {
  return isRecord(node) && node.type === 'raw' && typeof node.value === 'string';
}

/**
 * Leaves of an answer's HTML what formats text. Nothing in it runs, loads pages, or takes the window's styles. Tags that
 * HTML does not know stay visible as they were written, around their content.
 */
export function keepSafeHtml() {
  return (tree: Tree, file: unknown): void => {
    tree.children = cleanChildren(tree.children as Child[], String(file));
  };
}

function cleanChildren(children: readonly Child[], source: string): Child[] {
  return children.flatMap((child): Child[] => {
    if (child.type !== 'element') return [child];
    if (DROPPED_TAGS.has(child.tagName)) return [];
    const inner = cleanChildren(child.children, source);
    if (!KNOWN_TAGS.has(child.tagName)) {
      const { open, close } = readTags(child, source);
      return [tagText(open), ...inner, ...(close ? [tagText(close)] : [])];
    }
    return [{ ...child, properties: cleanProperties(child), children: inner }];
  });
}

function cleanProperties({ tagName, properties }: Element): Properties {
  const { className, id } = properties;
  const names = Array.isArray(className) ? className.map(String).filter((name) => KNOWN_CLASS.test(name)) : [];
  // Or the step that typesets formulas in a line takes the ones that are blocks as well.
  const isFormulaBlock = names.includes('language-math') && !names.includes('math-inline');
  const classes = isFormulaBlock ? ['language-latex'] : names;
  return {
    ...(SIDED_TAGS.has(tagName) && { dir: 'auto' }),
    ...Object.fromEntries(Object.entries(properties).filter(([name]) => KNOWN_PROPERTIES.has(name))),
    ...(classes.length > 0 && { className: classes }),
    ...(typeof id === 'string' && KNOWN_ID.test(id) && { id }),
    // Only the boxes of task lists.
    ...(tagName === 'input' && { type: 'checkbox', disabled: true }),
  };
}

function readTags({ tagName, position }: Element, source: string): { open: string; close: string | undefined } {
  const written = source.slice(position?.start.offset, position?.end.offset);
  const open = new RegExp(`^<${tagName}(?:\\s[^>]*)?>`, 'i').exec(written)?.[0] ?? `<${tagName}>`;
  const close = new RegExp(`</${tagName}\\s*>$`, 'i').exec(written)?.[0];
  return { open, close };
}

function tagText(value: string): Element {
  return {
    type: 'element',
    tagName: 'span',
    properties: { className: ['unknown-tag'] },
    children: [{ type: 'text', value }],
  };
}
