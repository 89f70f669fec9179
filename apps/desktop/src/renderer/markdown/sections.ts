import type { ExtraProps } from 'react-markdown';

type Element = NonNullable<ExtraProps['node']>;

interface Tree {
  children: unknown[];
}

/** Puts what follows a heading, up to the next of its level or above, into a section that the reader can fold. */
export function foldSections() {
  return (tree: Tree): void => {
    const open: { level: number; section: Element }[] = [];
    const top: unknown[] = [];
    for (const node of tree.children as Element['children']) {
      const level = node.type === 'element' ? Number(/^h([1-6])$/.exec(node.tagName)?.[1] ?? 0) : 0;
      if (level > 0) while ((open.at(-1)?.level ?? 0) >= level) open.pop();
      const parent = open.at(-1)?.section.children ?? top;
      if (level === 0) {
        parent.push(node);
        continue;
      }
      const summary: Element = { type: 'element', tagName: 'summary', properties: {}, children: [node] };
      const section: Element = {
        type: 'element',
        tagName: 'details',
        properties: { open: true, className: ['folding-section'] },
        children: [summary],
      };
      parent.push(section);
      open.push({ level, section });
    }
    tree.children = top;
  };
}
