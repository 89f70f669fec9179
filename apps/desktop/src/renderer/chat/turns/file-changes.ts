/*
 * Reads from the input of Edit and Write calls what they change, as line counts for a row and as
 * single changes for a diff view. An input may hold a pair of texts, a list of edits or a list of
 * ready diffs; pairs are compared here, while ready diffs are counted from their own text. All of
 * it rests on the input of the call, not on the files themselves.
 */
import { diffLines } from 'diff';
import { getDiffStats } from '../../markdown/blocks/patch.ts';
import type { TurnActivity } from './types.ts';
import { toRecord, toText } from './values.ts';

/** Added and removed lines. */
export interface ChangeCounts {
  additions: number;
  deletions: number;
}

export interface FileChange {
  id: string;
  filePath: string;
  toolType: 'Edit' | 'Write';
  /**
   * Empty for a Write, whose input does not tell what the file held before.
   */
  original: string;
  modified: string;
  /** Stands in the place of both texts. */
  unifiedDiff?: string | undefined;
  error?: string | undefined;
}

type ToolInput = Record<string, unknown> | undefined;

/** What a call changes in files; nothing for other tools and for calls that change nothing. */
export function getEditWriteChangeCounts(toolName: string | undefined, input: ToolInput): ChangeCounts | undefined {
  if (!input) return undefined;
  // Compared with nothing, so all lines of the written text count as added.
  if (toolName === 'Write') return countChanges('', toText(input.content));
  if (toolName !== 'Edit') return undefined;
  if (!Array.isArray(input.changes)) return countChanges(toText(input.old_string), toText(input.new_string));
  const counts = sumCounts(toRecords(input.changes).map(({ diff }) => getDiffStats(toText(diff))));
  // Undefined rather than two zeros, so that the row shows no counts.
  return counts.additions + counts.deletions > 0 ? counts : undefined;
}

/** Without those that have failed. */
export function countFileChanges(changes: readonly FileChange[]): ChangeCounts {
  return sumCounts(
    changes.map(({ original, modified, unifiedDiff, error }) => {
      // A failed change adds nothing to the sum. An empty `unifiedDiff` is still a diff, which is
      // why the next line tests for undefined.
      if (error) return undefined;
      return unifiedDiff === undefined ? countChanges(original, modified) : getDiffStats(unifiedDiff);
    }),
  );
}

function sumCounts(counts: readonly (ChangeCounts | undefined)[]): ChangeCounts {
  return {
    additions: counts.reduce((sum, file) => sum + (file?.additions ?? 0), 0),
    deletions: counts.reduce((sum, file) => sum + (file?.deletions ?? 0), 0),
  };
}

/** A text that was written anew counts as replaced: finding out what stayed would take too long. */
const MAX_EDIT_LENGTH = 1000;

function countChanges(before: string, after: string): ChangeCounts | undefined {
  if (!before && !after) return undefined;
  // diffLines gives up with undefined when the texts differ by more than the limit, and then all
  // old lines count as removed and all new ones as added. For small edits just the difference
  // counts: "a", "b" turned into "a", "c" is one added and one removed.
  const parts = before ? diffLines(before, after, { maxEditLength: MAX_EDIT_LENGTH }) : undefined;
  if (!parts) return { additions: countLines(after), deletions: countLines(before) };
  const count = (kind: 'added' | 'removed') => parts.reduce((sum, part) => sum + (part[kind] ? part.count : 0), 0);
  return { additions: count('added'), deletions: count('removed') };
}

function countLines(text: string): number {
  // A line break at the end does not begin another line: "a\nb\n" has 2 lines, and "\n" has 1.
  return text === '' ? 0 : text.replace(/\n$/, '').split('\n').length;
}

/** The changes that calls have made or tried, for a diff of each. */
export function extractFileChanges(
  calls: readonly Pick<TurnActivity, 'id' | 'toolName' | 'toolInput' | 'error'>[],
): FileChange[] {
  // The forms are tried in order, the lists before the single pair. A call with several changes
  // gives several entries, and its error goes to each of them.
  return calls.flatMap(({ id, toolName, toolInput: input, error }): FileChange[] => {
    if (!input || (toolName !== 'Edit' && toolName !== 'Write')) return [];
    const filePath = toText(input.file_path) || toText(input.path) || 'unknown';
    const common = { filePath, toolType: toolName, error };
    if (toolName === 'Write') return [{ ...common, id, original: '', modified: toText(input.content) }];
    if (Array.isArray(input.changes)) {
      return toRecords(input.changes).map(({ path, diff }) => {
        const changedPath = toText(path) || 'unknown';
        const text = { original: '', modified: '', unifiedDiff: toText(diff) };
        // The path in the id tells the changes of one call apart.
        return { ...common, ...text, id: `${id}-${changedPath}`, filePath: changedPath };
      });
    }
    // An empty list falls through to the single pair below.
    if (Array.isArray(input.edits) && input.edits.length > 0) {
      return toRecords(input.edits).map(({ oldText, newText }, index, edits) => {
        const text = { original: toText(oldText), modified: toText(newText) };
        // The second of three edits in the call "c1" gets the id "c1-2/3".
        return { ...common, ...text, id: `${id}-${index + 1}/${edits.length}` };
      });
    }
    // Two spellings of the keys are accepted. `??` keeps an empty `old_string`, which stands for a
    // pure insertion.
    const original = toText(input.old_string ?? input.oldText);
    return [{ ...common, id, original, modified: toText(input.new_string ?? input.newText) }];
  });
}

/**
 * Values that are no records become empty ones instead of being dropped, so the numbering of the
 * edits holds.
 */
function toRecords(values: readonly unknown[]): Record<string, unknown>[] {
  return values.map((value) => toRecord(value) ?? {});
}
