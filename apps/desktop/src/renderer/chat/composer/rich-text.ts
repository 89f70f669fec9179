import type { MentionToken } from '@orvik/shared/agent/mentions';

/** Stands beside a badge: without a character there the caret can't be placed. No part of the text. */
const SEPARATOR = '\u200B';

/** A mention as it stands in the field; what it shows is drawn into the element. */
export interface MentionBadge {
  element: HTMLElement;
  token: MentionToken;
}

/** Shows the text in the editable element, with a badge in the place of each mention. */
export function renderComposerText(root: HTMLElement, text: string, tokens: readonly MentionToken[]): MentionBadge[] {
  const badges: MentionBadge[] = [];
  const nodes: (Node | string)[] = tokens[0]?.startIndex === 0 ? [SEPARATOR] : [];
  let position = 0;
  for (const token of tokens) {
    const element = createBadgeElement(token);
    badges.push({ element, token });
    nodes.push(text.slice(position, token.startIndex), element, SEPARATOR);
    position = token.startIndex + token.fullMatch.length;
  }
  nodes.push(text.slice(position));
  // A last line break is only seen when something follows it.
  if (text.endsWith('\n')) nodes.push('\n');
  root.replaceChildren(...nodes.filter((node) => node !== ''));
  root.normalize();
  return badges;
}

function createBadgeElement({ type, id, fullMatch }: MentionToken): HTMLElement {
  const element = document.createElement('span');
  element.dataset.mention = 'true';
  element.dataset.mentionText = fullMatch;
  element.contentEditable = 'false';
  element.className = 'mention mention-badge';
  if (type === 'file' || type === 'folder') element.title = id;
  return element;
}

/** The message in the editable element, each mention in brackets. */
export function getComposerPlainText(root: Node): string {
  // The browser ends a last empty line with a break of its own.
  return readText(root).replace(/\n$/, '');
}

function readText(root: Node): string {
  let text = '';
  const read = (parent: Node, isNested: boolean) => {
    for (const node of parent.childNodes) {
      if (node instanceof Text) {
        text += withoutSeparators(node.data);
      } else if (node instanceof HTMLElement && node.dataset.mention === 'true') {
        text += node.dataset.mentionText ?? '';
      } else if (node instanceof HTMLBRElement) {
        text += '\n';
      } else {
        const startsLine = node instanceof HTMLDivElement && text !== '' && !text.endsWith('\n');
        if (startsLine && (isNested || !isFollowedByBadge(node))) text += '\n';
        read(node, true);
      }
    }
  };
  read(root, false);
  return text;
}

/** A browser may wrap what stands before a badge; the line goes on there. */
function isFollowedByBadge(node: Node): boolean {
  let next = node.nextSibling;
  while (next instanceof Text && !withoutSeparators(next.data)) next = next.nextSibling;
  return next instanceof HTMLElement && next.dataset.mention === 'true';
}

function withoutSeparators(text: string): string {
  return text.replaceAll(SEPARATOR, '');
}

/** Both ends of the selection as places in the plain text; undefined when it lies elsewhere. */
export function getSelectionOffsets(root: HTMLElement): { start: number; end: number } | undefined {
  const range = getRangeIn(root);
  if (!range) return undefined;
  const { length } = getComposerPlainText(root);
  return {
    start: Math.min(length, getTextOffset(root, range.startContainer, range.startOffset)),
    end: Math.min(length, getTextOffset(root, range.endContainer, range.endOffset)),
  };
}

/** Length of the message before a place in the element. */
export function getTextOffset(root: HTMLElement, container: Node, offset: number): number {
  const before = document.createRange();
  before.setStart(root, 0);
  before.setEnd(container, offset);
  return readText(before.cloneContents()).length;
}

/** Whether the element has a badge for each mention, and no other. */
export function hasBadgesOf(root: HTMLElement, tokens: readonly MentionToken[]): boolean {
  const badges = [...root.querySelectorAll<HTMLElement>('[data-mention="true"]')];
  return (
    badges.length === tokens.length &&
    badges.every(({ dataset }, index) => dataset.mentionText === tokens[index]?.fullMatch)
  );
}

export function getRangeIn(root: HTMLElement): Range | undefined {
  const selection = document.getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  return range && root.contains(range.commonAncestorContainer) ? range : undefined;
}

/** Puts the caret at a place of the plain text; past the end it stands last. */
export function setCaretOffset(root: HTMLElement, offset: number): void {
  const selection = document.getSelection();
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) =>
    // What a badge shows is no text of the message.
    node.parentElement?.closest('[data-mention="true"]') ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT,
  );
  let count = 0;
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (node instanceof Text) {
      const length = withoutSeparators(node.data).length;
      if (count + length >= offset) {
        selection?.collapse(node, findInText(node.data, offset - count));
        return;
      }
      count += length;
    } else if (node instanceof HTMLElement) {
      const length =
        node.dataset.mention === 'true' ? (node.dataset.mentionText ?? '').length : Number(node.tagName === 'BR');
      count += length;
      if (length > 0 && count >= offset && !(node.nextSibling instanceof Text)) {
        selection?.collapse(node.parentNode, [...(node.parentNode?.childNodes ?? [])].indexOf(node) + 1);
        return;
      }
    }
  }
  selection?.selectAllChildren(root);
  selection?.collapseToEnd();
}

/** The index in the node's data before which `offset` characters of the message stand; separators there are passed. */
function findInText(data: string, offset: number): number {
  let index = 0;
  for (let seen = 0; seen < offset; index += 1) if (data[index] !== SEPARATOR) seen += 1;
  while (data[index] === SEPARATOR) index += 1;
  return index;
}
