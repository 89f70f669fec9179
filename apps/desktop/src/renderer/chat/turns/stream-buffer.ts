/*
 * Holds back the first words of a streamed answer until they are worth reading.
 * decideStreamBuffering weighs the time since the start, the number of words and the shape of the
 * text. useIsReadable asks it on each render until the answer is let through, then remembers that
 * answer's id, and sets timers because the verdict can change with time alone.
 */
import { useEffect, useState } from 'react';
import type { TurnResponse } from './types.ts';

type BufferReason =
  | 'complete'
  | 'min_time'
  | 'timeout'
  | 'code_block'
  | 'header'
  | 'list'
  | 'question'
  | 'threshold_met'
  | 'high_word_count'
  | 'buffering';

/**
 * "min_time" and "buffering" come with a text that is held back, the other reasons with one that
 * is shown.
 */
export interface StreamBufferDecision {
  shouldShow: boolean;
  reason: BufferReason;
  wordCount: number;
}

/** Short enough that nobody waits, long enough that the beginning can be read as a whole. */
const STREAM_BUFFER = {
  MIN_BUFFER_MS: 250,
  MAX_BUFFER_MS: 1500,
  TIMEOUT_MIN_WORDS: 1,
  MIN_WORDS_CODE: 8,
  MIN_WORDS_HEADER: 8,
  MIN_WORDS_LIST: 12,
  MIN_WORDS_QUESTION: 5,
  MIN_WORDS_STANDARD: 12,
  HIGH_WORD_COUNT: 30,
} as const;

/**
 * The first entry that fits gives the reason, so order matters: a heading that ends in a full stop
 * passes as "header" with 8 words, not as "threshold_met" with 12. The first three look at every
 * line, the last two only at the end of the text.
 */
const STRUCTURES = [
  { reason: 'code_block', pattern: /^\s*(?:```|~~~)/m, minWords: STREAM_BUFFER.MIN_WORDS_CODE },
  { reason: 'header', pattern: /^#{1,6}\s+\S/m, minWords: STREAM_BUFFER.MIN_WORDS_HEADER },
  { reason: 'list', pattern: /^\s*(?:[-*+]|\d+[.)])\s+\S/m, minWords: STREAM_BUFFER.MIN_WORDS_LIST },
  { reason: 'question', pattern: /[?？]\s*$/, minWords: STREAM_BUFFER.MIN_WORDS_QUESTION },
  // The end of a sentence or line, perhaps inside quotes or brackets.
  {
    reason: 'threshold_met',
    pattern: /(?:[.!?:;…。！？：；]["'”’)\]」』）]*\s*|\n)$/,
    minWords: STREAM_BUFFER.MIN_WORDS_STANDARD,
  },
] as const;

/** Whether an answer that streams in is worth reading yet. */
export function decideStreamBuffering(text: string, isStreaming: boolean, startedAt?: number): StreamBufferDecision {
  const wordCount = countWords(text);
  const decide = (shouldShow: boolean, reason: BufferReason) => ({ shouldShow, reason, wordCount });
  if (!isStreaming) return decide(true, 'complete');
  // Without a start time no time ever passes, and the answer stays hidden until it stops
  // streaming.
  const elapsed = startedAt === undefined ? 0 : Date.now() - startedAt;
  if (elapsed < STREAM_BUFFER.MIN_BUFFER_MS) return decide(false, 'min_time');
  // "Hello there" after 2000 ms is shown for its 2 words. A text without any word goes on to the
  // rules below and fails them all.
  if (elapsed > STREAM_BUFFER.MAX_BUFFER_MS && wordCount >= STREAM_BUFFER.TIMEOUT_MIN_WORDS) {
    return decide(true, 'timeout');
  }
  const structure = STRUCTURES.find(({ pattern, minWords }) => wordCount >= minWords && pattern.test(text));
  if (structure) return decide(true, structure.reason);
  return wordCount >= STREAM_BUFFER.HIGH_WORD_COUNT ? decide(true, 'high_word_count') : decide(false, 'buffering');
}

let words: Intl.Segmenter | undefined;

/** Chinese and Japanese have no blanks between words. */
function countWords(text: string): number {
  words ??= new Intl.Segmenter(undefined, { granularity: 'word' });
  let count = 0;
  // Blanks and punctuation are segments too, but not word-like: "Hello there" has three segments
  // and counts as 2.
  for (const { isWordLike } of words.segment(text)) if (isWordLike) count += 1;
  return count;
}

/** Whether to draw the answer. What has once been shown stays. */
export function useIsReadable(response: TurnResponse | undefined): boolean {
  // An id rather than a flag, so that the next answer is weighed afresh.
  const [readableId, setReadableId] = useState<string>();
  const [, setNow] = useState(0);
  const isKnown = response !== undefined && response.messageId === readableId;
  const isReadable =
    response !== undefined &&
    (isKnown ||
      !response.isStreaming ||
      decideStreamBuffering(response.text, response.isStreaming, response.startedAt).shouldShow);
  // Setting state while rendering makes React render again at once; isKnown is true by then, which
  // ends the loop.
  if (isReadable && !isKnown) setReadableId(response.messageId);

  // The next words may be long in coming.
  const startedAt = isReadable ? undefined : response?.startedAt;
  // Depends on the start alone: new words do not restart the timers, and an answer that becomes
  // readable clears them.
  useEffect(() => {
    if (startedAt === undefined) return;
    const timers = [STREAM_BUFFER.MIN_BUFFER_MS, STREAM_BUFFER.MAX_BUFFER_MS].map((delay) => {
      // The extra millisecond is needed because the limit itself does not yet count as a timeout.
      // A moment that has passed gives 0, not a negative delay.
      return setTimeout(() => setNow(Date.now()), Math.max(0, startedAt + delay + 1 - Date.now()));
    });
    return () => timers.forEach(clearTimeout);
  }, [startedAt]);
  return isReadable;
}
