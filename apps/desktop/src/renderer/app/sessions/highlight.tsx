import type { ReactNode } from 'react';

/** The text with every occurrence of the query marked. */
export function highlightMatch(text: string, query: string): ReactNode {
  const wanted = query.trim();
  if (!wanted) return text;
  const pattern = new RegExp(`(${wanted.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')})`, 'gi');
  // Every second part is a match.
  return text.split(pattern).map((part, index) => {
    // biome-ignore lint/suspicious/noArrayIndexKey: parts have nothing else
    return index % 2 === 1 ? <mark key={index}>{part}</mark> : part;
  });
}
