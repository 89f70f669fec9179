/*
 * Renders a page of buttons, each opening one overlay filled with fixed sample data, so that the
 * viewers can be seen and driven without real files or commands. Viewers keeps the name of the
 * open overlay in its state and looks the component up in OVERLAYS; closing clears the name, which
 * unmounts the overlay. Platform actions come from a context of stubs, and a second context tells
 * the overlays whether to appear fullscreen or as modals.
 */
import { useState } from 'react';
import { Button } from '../../ui/kit/Button.tsx';
import { ItemPager } from '../overlays/ItemPager.tsx';
import { OverlayPresentationContext, PreviewOverlay } from '../overlays/PreviewOverlay.tsx';
import { PlatformActionsContext } from '../platform-actions.ts';
import { ContentFrame } from './ContentFrame.tsx';
import { DiffToolbar, DiffViewer } from './DiffViewer.tsx';
import { DocumentOverlay } from './DocumentOverlay.tsx';
import { FileOverlay } from './FileOverlay.tsx';
import { GenericPreviewOverlay } from './GenericPreviewOverlay.tsx';
import { JsonOverlay } from './JsonOverlay.tsx';
import { TerminalOutputOverlay } from './TerminalOutputOverlay.tsx';

/**
 * Rows 3, 10 and 17 repeat the remark twelve times, so the sample has very long lines among short
 * ones.
 */
const LINES = Array.from(
  { length: 20 },
  (_, index) =>
    `  const row${index} = await readRow(file, ${index}); // ${'a long remark '.repeat(index % 7 === 3 ? 12 : 1)}`,
).join('\n');

/**
 * The first code block is indented to stay inside item 1 of the list. The mermaid block gives the
 * plan a diagram, from which a second overlay can be opened above the first.
 */
const PLAN = `# Speed up the import

The rows go into the database **one by one**. Three steps:

1. Put them into batches of 500

   \`\`\`ts
   for (const batch of chunk(rows, 500)) await insertItems(db, batch);
   \`\`\`
2. Measure again with last night's file
3. Watch the next run

## What could go wrong

- The order of the rows: a new test looks after it
- [ ] Ask the warehouse about half-filled files
- [x] Read \`/home/me/stock/notes.md\`

\`\`\`mermaid
flowchart LR
  A[Read file] --> B[Insert batch]
\`\`\`
`;

const ACTIONS = {
  onOpenFileExternal: () => {},
  onRevealInFinder: () => {},
  fileManagerName: 'Files',
  // The title makes the call visible from outside the page: a test reads it to learn whether the
  // window buttons are shown.
  onSetTrafficLightsVisible: (visible: boolean) => {
    document.title = visible ? 'Buttons' : 'No buttons';
  },
};

/**
 * The keys are both the labels of the buttons and the type of the state that names the open
 * overlay, so a new entry here needs no other change.
 */
const OVERLAYS = {
  File: (props: { onClose: () => void }) => (
    <FileOverlay
      isOpen
      {...props}
      filePath="/home/me/stock/src/import/run.ts"
      content={LINES}
      startLine={10}
      numLines={20}
      totalLines={120}
    />
  ),
  Failed: (props: { onClose: () => void }) => (
    <FileOverlay
      isOpen
      {...props}
      mode="write"
      filePath="/etc/hosts"
      content=""
      error="EACCES: permission denied"
      command="write /etc/hosts"
    />
  ),
  // The output mixes bold, named colours, a background ended by 49 instead of a full reset, and
  // entry 208 of the 256 colours, which parseAnsi computes as rgb(255 135 0) before mixing it with
  // the text colour.
  Terminal: (props: { onClose: () => void }) => (
    <TerminalOutputOverlay
      isOpen
      {...props}
      command="npm test"
      description="Run the tests"
      output={
        '\x1b[1m 214 tests\x1b[22m\n\x1b[32m✓ 213 passed\x1b[0m\n\x1b[31m✗ 1 failed\x1b[0m: keeps the order\n\x1b[38;5;208mslow\x1b[0m \x1b[44mblue\x1b[49m'
      }
      exitCode={1}
    />
  ),
  // The note is a string that itself holds JSON, beside real nesting in steps.
  JSON: (props: { onClose: () => void }) => (
    <JsonOverlay isOpen {...props} data={{ rows: 41200, steps: [{ name: 'read', ok: true }], note: '{"a":[1,2]}' }} />
  ),
  Generic: (props: { onClose: () => void }) => (
    <GenericPreviewOverlay
      isOpen
      {...props}
      content=""
      diffMode
      originalContent="const a = 1;"
      modifiedContent="const a = 2;"
      title="a.ts"
    />
  ),
  Diff: (props: { onClose: () => void }) => <DiffOverlay {...props} />,
  Plan: (props: { onClose: () => void }) => (
    <DocumentOverlay isOpen {...props} content={PLAN} variant="plan" filePath="/home/me/stock/plan.md" />
  ),
};

/**
 * Keeps the style and background choices here because the toolbar sets them and the viewer below
 * obeys them.
 */
function DiffOverlay({ onClose }: { onClose: () => void }) {
  const [diffStyle, setDiffStyle] = useState<'unified' | 'split'>('unified');
  const [disableBackground, setDisableBackground] = useState(false);
  return (
    <PreviewOverlay
      isOpen
      onClose={onClose}
      filePath="/home/me/stock/src/import/run.ts"
      headerActions={
        <DiffToolbar
          additions={2}
          deletions={1}
          diffStyle={diffStyle}
          onDiffStyleChange={setDiffStyle}
          disableBackground={disableBackground}
          onBackgroundChange={setDisableBackground}
        />
      }
    >
      <ContentFrame maxWidth={1100}>
        <DiffViewer
          original={LINES}
          modified={LINES.replace('readRow(file, 5)', 'readRows(file, 5)').replace('const row9', 'let row9')}
          filePath="run.ts"
          diffStyle={diffStyle}
          disableBackground={disableBackground}
        />
      </ContentFrame>
    </PreviewOverlay>
  );
}

/** @contract */
export default function Viewers() {
  const [open, setOpen] = useState<keyof typeof OVERLAYS>();
  const Overlay = open && OVERLAYS[open];
  const [item, setItem] = useState(0);
  // Nothing on the page sets this back to fullscreen; a reload does.
  const [presentation, setPresentation] = useState<'fullscreen' | 'modal'>('fullscreen');
  return (
    <PlatformActionsContext value={ACTIONS}>
      <main className="flex gap-2 p-4">
        {(Object.keys(OVERLAYS) as (keyof typeof OVERLAYS)[]).map((name) => (
          <Button key={name} onClick={() => setOpen(name)}>
            {name}
          </Button>
        ))}
        <Button onClick={() => setPresentation('modal')}>As modals</Button>
        <ItemPager items={[{ label: 'run.ts' }, {}, {}]} activeIndex={item} onSelect={setItem} />
      </main>
      <OverlayPresentationContext value={presentation}>
        {Overlay && <Overlay onClose={() => setOpen(undefined)} />}
      </OverlayPresentationContext>
    </PlatformActionsContext>
  );
}
