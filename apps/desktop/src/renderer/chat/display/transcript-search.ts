import { atom, useSetAtom } from 'jotai';
import { type RefObject, useEffect } from 'react';
import type { TranscriptEntry } from '../turns/types.ts';

/** What the user looks for in all sessions; empty when there is no search. */
export const transcriptSearchAtom = atom('');

/** Marks the text in the open transcripts as long as the component is there. */
export function useSearchInTranscripts(text: string): void {
  const setSearch = useSetAtom(transcriptSearchAtom);
  useEffect(() => {
    setSearch(text);
    return () => setSearch('');
  }, [setSearch, text]);
}

const PASSIVE = 'search-passive';
const ACTIVE = 'search-active';
/** More would slow the page down, and nobody reads them all. */
const MAX_RANGES = 500;

/** Entries whose text holds the query. */
export function findMatchingEntries(entries: readonly TranscriptEntry[], query: string): ReadonlySet<string> {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return NONE;
  const matches = (entry: TranscriptEntry) => {
    const text = getText(entry).toLowerCase();
    // Nobody sees the marks of bold text and code.
    return text.includes(wanted) || text.replace(/[*_`]/g, '').includes(wanted);
  };
  return new Set(entries.filter(matches).map(({ key }) => key));
}

const NONE: ReadonlySet<string> = new Set();

/** What the entry says, as it was written. */
export function getText(entry: TranscriptEntry): string {
  return entry.type === 'assistant' ? (entry.response?.text ?? '') : entry.message.content;
}

/** Offsets of the matches, which don't overlap. */
function findMatches(text: string, query: string): number[] {
  const starts: number[] = [];
  let start = text.indexOf(query);
  while (start !== -1) {
    starts.push(start);
    start = text.indexOf(query, start + query.length);
  }
  return starts;
}

/** A match may begin in one text node and end in another. */
export function createMatchRanges(root: Element, query: string, limit: number): Range[] {
  const nodes = collectTextNodes(root);
  const text = nodes.map(({ data }) => data.toLowerCase()).join('');
  const wanted = query.toLowerCase();
  const ranges: Range[] = [];
  let index = 0;
  let nodeStart = 0;
  const locate = (offset: number, isEnd: boolean): [Text, number] | undefined => {
    let node = nodes[index];
    while (node && (isEnd ? offset > nodeStart + node.length : offset >= nodeStart + node.length)) {
      nodeStart += node.length;
      index += 1;
      node = nodes[index];
    }
    return node && [node, offset - nodeStart];
  };
  for (const start of findMatches(text, wanted).slice(0, limit)) {
    const from = locate(start, false);
    const to = locate(start + wanted.length, true);
    if (!from || !to) continue;
    const range = new Range();
    try {
      range.setStart(...from);
      range.setEnd(...to);
      ranges.push(range);
    } catch {
      // Letters whose small form is longer move the offsets behind them.
    }
  }
  return ranges;
}

function collectTextNodes(root: Element): Text[] {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) => {
    if (!(node instanceof Element)) return NodeFilter.FILTER_ACCEPT;
    return node.matches('script, style, [data-search-exclude="true"]')
      ? NodeFilter.FILTER_REJECT
      : NodeFilter.FILTER_SKIP;
  });
  const nodes: Text[] = [];
  for (let node = walker.nextNode(); node; node = walker.nextNode()) if (node instanceof Text) nodes.push(node);
  return nodes;
}

export interface SearchHighlight {
  query: string;
  isActive: boolean;
  /** Keys of the entries that match. */
  matches: ReadonlySet<string>;
  /** Its first match stands out. */
  currentKey: string | undefined;
  /** By key; those in view of the transcript. */
  elements: RefObject<ReadonlyMap<string, HTMLElement>>;
}

/** Marks the matches in the text itself, without changing it. */
export function useTranscriptSearchHighlight(search: SearchHighlight): void {
  const { query, isActive, matches, currentKey, elements } = search;
  useEffect(() => {
    if (!isActive || !query.trim() || matches.size === 0 || !('highlights' in CSS)) return;
    const frame = requestAnimationFrame(() => {
      const found: Range[] = [];
      let current: Range | undefined;
      for (const [key, element] of elements.current) {
        if (!matches.has(key) || found.length >= MAX_RANGES) continue;
        const root = element.querySelector('[data-search-root="response"]') ?? element;
        const ranges = createMatchRanges(root, query.trim(), MAX_RANGES - found.length);
        if (key === currentKey) current = ranges[0];
        found.push(...ranges);
      }
      if (found.length === 0) {
        console.warn(`[search-highlight] 0 ranges from ${matches.size} matching turns — possible turn ID mismatch`);
        return;
      }
      CSS.highlights.set(PASSIVE, new Highlight(...found));
      if (current) CSS.highlights.set(ACTIVE, new Highlight(current));
    });
    return () => {
      cancelAnimationFrame(frame);
      CSS.highlights.delete(PASSIVE);
      CSS.highlights.delete(ACTIVE);
    };
  }, [query, isActive, matches, currentKey, elements]);
}
