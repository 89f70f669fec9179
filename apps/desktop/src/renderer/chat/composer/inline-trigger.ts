import type { TextStep } from './text-history.ts';

/** The word before the caret that asks for a menu. */
export interface InlineTrigger {
  kind: 'command' | 'label' | 'mention';
  /** Where its first sign stands. */
  index: number;
  /** What follows that sign. */
  filter: string;
}

// Letters of every script are word characters, or "#需求" would find nothing.
const TRIGGERS = [
  ['command', /(?<=^|\s)\/([\p{L}\p{M}\p{N}_]*)$/u],
  ['label', /(?<=^|\s)#([\p{L}\p{M}\p{N}_/-]*)$/u],
  // Chinese has no blanks between words; in "me@example.com" it is part of an address.
  ['mention', /(?<![\w.+-])@([^\s@]*)$/u],
] as const;

export function findInlineTrigger({ text, caret }: TextStep): InlineTrigger | undefined {
  const before = text.slice(0, caret);
  for (const [kind, pattern] of TRIGGERS) {
    const match = pattern.exec(before);
    if (match) return { kind, index: match.index, filter: match[1] ?? '' };
  }
}

/** The text once the menu has done what the trigger asked for. */
export function removeTrigger({ text, caret }: TextStep, { index }: InlineTrigger): TextStep {
  const before = text.slice(0, index).trimStart();
  const rest = (before + text.slice(caret)).trim();
  return { text: rest, caret: Math.min(before.length, rest.length) };
}

/** The text with a mention in the place of the trigger. */
export function replaceTrigger({ text, caret }: TextStep, { index }: InlineTrigger, mention: string): TextStep {
  return { text: text.slice(0, index) + mention + text.slice(caret), caret: index + mention.length };
}
