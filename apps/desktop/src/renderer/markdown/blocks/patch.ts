export interface DiffStats {
  path: string | undefined;
  additions: number;
  deletions: number;
}

const HUNK = /^@@/;
const HUNK_WITH_RANGES = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;

/** Makes a patch as models write them, without headers or line numbers, into one that can be drawn. */
export function normalizePatch(text: string): string {
  const lines = text.split('\n');
  const hunks = lines.filter((line) => HUNK.test(line));
  const firstHunk = lines.findIndex((line) => HUNK.test(line));
  const beforeHunks = firstHunk === -1 ? lines.length : firstHunk;
  const fileHeader = lines.findIndex(
    (line, index) => index < beforeHunks && line.startsWith('--- ') && lines[index + 1]?.startsWith('+++ '),
  );
  if (countFiles(lines) > 1) return text;
  if (hunks.length > 0 && hunks.every((line) => HUNK_WITH_RANGES.test(line))) {
    const repaired = repairHunks(lines);
    return fileHeader === -1
      ? [...nameFile([], repaired.slice(firstHunk)), ...repaired].join('\n')
      : repaired.join('\n');
  }

  let bodyStart = 0;
  if (fileHeader !== -1) bodyStart = firstHunk === -1 ? fileHeader + 2 : firstHunk;
  const body = lines.slice(bodyStart).filter((line) => !HUNK.test(line));
  const { oldCount, newCount } = countLines(body);
  return [
    ...nameFile(lines.slice(0, bodyStart), body),
    `@@ -1,${oldCount} +1,${newCount} @@`,
    ...body.map(prefix),
  ].join('\n');
}

/** What the patch changes, as it was written. */
export function getDiffStats(text: string): DiffStats {
  const lines = text.split('\n');
  const firstHunk = lines.findIndex((line) => HUNK.test(line));
  const hasHunks = firstHunk !== -1;
  const header = hasHunks ? lines.slice(0, firstHunk) : lines;
  const body = hasHunks ? lines.slice(firstHunk) : lines;
  const find = (pattern: RegExp) => header.map((line) => pattern.exec(line)?.[1]).find((path) => path !== undefined);
  const fileLine = (marks: string) => {
    const path = find(new RegExp(`^${marks} (?:[ab]/)?([^\\t]+)`));
    return path === '/dev/null' ? undefined : path;
  };
  return {
    path: fileLine('\\+\\+\\+') ?? fileLine('---') ?? find(/^diff --git a\/.+ b\/(.+)$/),
    additions: body.filter((line) => line.startsWith('+') && (hasHunks || !line.startsWith('+++'))).length,
    deletions: body.filter((line) => line.startsWith('-') && (hasHunks || !line.startsWith('---'))).length,
  };
}

function countFiles(lines: readonly string[]): number {
  const gitFiles = lines.filter((line) => line.startsWith('diff --git ')).length;
  const plainFiles = lines.filter(
    (line, index) =>
      line.startsWith('--- ') && lines[index + 1]?.startsWith('+++ ') && HUNK.test(lines[index + 2] ?? '@@'),
  ).length;
  return Math.max(gitFiles, plainFiles);
}

function countLines(body: readonly string[]): { oldCount: number; newCount: number } {
  return {
    oldCount: body.filter((line) => !line.startsWith('+')).length,
    newCount: body.filter((line) => !line.startsWith('-')).length,
  };
}

/** A text with new lines only is a new file, one with old lines only a deleted one. */
function nameFile(header: readonly string[], body: readonly string[]): string[] {
  if (header.length > 0) return [...header];
  const { oldCount, newCount } = countLines(body.filter((line) => line !== '' && !HUNK.test(line)));
  return [oldCount === 0 ? '--- /dev/null' : '--- a/file', newCount === 0 ? '+++ /dev/null' : '+++ b/file'];
}

/** The renderer drops lines without a mark; models leave out the blank before an unchanged or empty line. */
function prefix(line: string): string {
  return /^[ +\\-]/.test(line) ? line : ` ${line}`;
}

/** Gives every line its mark and every hunk the numbers of lines it has. What is right stays as it is. */
function repairHunks(lines: readonly string[]): string[] {
  const starts = lines.flatMap((line, index) => (HUNK.test(line) ? [index] : []));
  const repaired = lines.slice(0, starts[0]);
  for (const [position, start] of starts.entries()) {
    const end = starts[position + 1] ?? lines.length;
    const body = lines.slice(start + 1, end);
    // The text ends with a line break.
    const rest = end === lines.length && body.at(-1) === '' ? [''] : [];
    const marked = body.slice(0, body.length - rest.length).map(prefix);
    const { oldCount, newCount } = countLines(marked.filter((line) => !line.startsWith('\\')));
    const header = (lines[start] ?? '').replace(
      HUNK_WITH_RANGES,
      (match, oldStart, oldSize = 1, newStart, newSize = 1) =>
        Number(oldSize) === oldCount && Number(newSize) === newCount
          ? match
          : `@@ -${oldStart},${oldCount} +${newStart},${newCount} @@`,
    );
    repaired.push(header, ...marked, ...rest);
  }
  return repaired;
}
