/*
 * Shows one Markdown answer in a window, for the tests to drive. Content comes in through a window
 * event, replaces the state and goes on to StreamingMarkdown. Clicks on links come back through
 * two callbacks, which open nothing and write the target into an output element, where a test can
 * read it.
 */
import { useCallback, useEffect, useState } from 'react';
import { StreamingMarkdown } from './StreamingMarkdown.tsx';

/**
 * The first test waits for words from this text, such as insertItems and Insert batch, so both
 * have to change together. Backslashes are doubled for the template: \\frac arrives as \frac.
 */
const ANSWER = `Each row was sent in a statement of its own, 41,200 in all. Rows now go in **batches of 500**, as \`chunk()\` in /home/me/stock/src/import/chunk.ts does.

\`\`\`diff
--- a/src/import/run.ts
+++ b/src/import/run.ts
@@ -12,3 +12,3 @@
 const rows = await readRows(file);
-for (const row of rows) await insertItem(db, row);
+for (const batch of chunk(rows, 500)) await insertItems(db, batch);
\`\`\`

| Step | Before | After | Change |
|---|--:|--:|--:|
| Read and check | 12,100 | 13,940 | +15.2% |
| Match suppliers | 9,300 | 9,021 | -3.0% |

A new test makes sure that the order of the file is kept:

\`\`\`ts
const ids = await importedIds("2026-12-30.csv");
expect(ids).toEqual(idsInFile); // same order as in the file
\`\`\`

\`\`\`json
{"file": "stock.csv", "rows": 41200, "steps": [{"name": "read", "ms": 120, "ok": true}], "meta": {"a": {"b": {"c": 1}}}}
\`\`\`

The time for $n$ rows is $$t = a + \\frac{n}{500} b$$, or in full:

$$
\\sum_{i=1}^{n} t_i = n \\cdot \\bar t
$$

\`\`\`mermaid
flowchart LR
  A[Read file] --> B{Valid?}
  B -->|yes| C[Insert batch]
  B -->|no| D[Report]
\`\`\`
`;

interface Shown {
  content: string;
  isStreaming: boolean;
}

/**
 * An answer with everything; the event "show-markdown" brings another one.
 * @contract
 */
export default function RichText() {
  const [shown, setShown] = useState<Shown>({ content: ANSWER, isStreaming: false });
  const [opened, setOpened] = useState<string>();
  useEffect(() => {
    const show = (event: Event) => {
      // The detail takes the place of the whole state, so it must carry both content and
      // isStreaming.
      if (event instanceof CustomEvent) setShown(event.detail);
    };
    window.addEventListener('show-markdown', show);
    return () => window.removeEventListener('show-markdown', show);
  }, []);
  // Stays the same function across renders, so showing a clicked target gives StreamingMarkdown no
  // new props.
  const openUrl = useCallback((url: string) => setOpened(`url ${url}`), []);
  const openFile = useCallback((path: string) => setOpened(`file ${path}`), []);
  return (
    <main className="h-full overflow-auto bg-paper">
      <article className="mx-auto max-w-[720px] px-4 py-8">
        <StreamingMarkdown {...shown} onUrlClick={openUrl} onFileClick={openFile} />
      </article>
      {opened && <output>{opened}</output>}
    </main>
  );
}
