import type { TextStep } from './text-history.ts';

/** In the order in which they are tried: the longer one of two that end alike first. */
const REPLACEMENTS = [
  ['<->', '↔'],
  ['->', '→'],
  ['<-', '←'],
  ['=>', '⇒'],
] as const;

/** Turns an arrow of single signs into a real one when a blank has just been typed after it; undefined when none was. */
export function replaceOnSpace({ text, caret }: TextStep): TextStep | undefined {
  if (caret === 0 || text[caret - 1] !== ' ' || isInCode(text, caret)) return undefined;
  const before = text.slice(0, caret - 1);
  const found = REPLACEMENTS.find(([pattern]) => before.endsWith(pattern));
  if (!found) return undefined;
  const [pattern, replacement] = found;
  return {
    text: `${before.slice(0, -pattern.length)}${replacement}${text.slice(caret - 1)}`,
    caret: caret - (pattern.length - replacement.length),
  };
}

/** Between backticks, single or in threes. */
function isInCode(text: string, position: number): boolean {
  return text.slice(0, position).split('`').length % 2 === 0;
}
