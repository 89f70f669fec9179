/*
 * Picks the overlay for one activity of a turn. Intermediate words open as a document; for
 * anything else the activity is split into sections, and the kind of the last one decides. A file,
 * terminal output or file changes get a viewer of their own, and the rest is listed section by
 * section in a general preview.
 */
import { JsonTree } from '../../markdown/blocks/JsonTree.tsx';
import { Markdown } from '../../markdown/Markdown.tsx';
import { PreviewOverlay } from '../../markdown/overlays/PreviewOverlay.tsx';
import { CodeViewer } from '../../markdown/viewers/CodeViewer.tsx';
import { CommandBox } from '../../markdown/viewers/CommandBox.tsx';
import { ContentFrame } from '../../markdown/viewers/ContentFrame.tsx';
import { DocumentOverlay } from '../../markdown/viewers/DocumentOverlay.tsx';
import { FileOverlay } from '../../markdown/viewers/FileOverlay.tsx';
import { TerminalOutputOverlay } from '../../markdown/viewers/TerminalOutputOverlay.tsx';
import { useT } from '../../ui/i18n.ts';
import { type ActivitySection, buildActivitySections } from './activity-sections.ts';
import { FileChangesOverlay } from './FileChangesOverlay.tsx';
import { getActivityLabel } from './tool-names.ts';
import type { TurnActivity } from './types.ts';

export interface ToolActivityViewProps {
  activity: TurnActivity;
  onClose: () => void;
}

/** One step of the work log in full: what the agent asked for, and what came of it. */
export function ToolActivityView({ activity, onClose }: ToolActivityViewProps) {
  if (activity.type === 'intermediate') {
    return <DocumentOverlay isOpen onClose={onClose} content={activity.content ?? ''} />;
  }
  const sections = buildActivitySections(activity);
  // Only the last section is looked at, and a special viewer gets its data alone, without the
  // sections before it. With no sections this is undefined, and the default case shows just the
  // title and any error.
  const output = sections.at(-1)?.data;
  const common = { isOpen: true, onClose };
  switch (output?.type) {
    case 'file':
      return <FileOverlay {...common} {...output} />;
    case 'terminal':
      return <TerminalOutputOverlay {...common} {...output} />;
    case 'changes':
      // This overlay has no isOpen property, being open as long as it is rendered, so the common
      // properties are not spread here.
      return <FileChangesOverlay {...output} onClose={onClose} />;
    default:
      return (
        <PreviewOverlay
          {...common}
          title={getActivityLabel(activity).name}
          error={activity.error ? { label: activity.toolName ?? 'Tool', message: activity.error } : undefined}
        >
          {sections.map((section) => (
            <Section key={section.id} section={section} />
          ))}
        </PreviewOverlay>
      );
  }
}

/**
 * Draws one section by the kind of its data: a JSON tree opened two levels deep, plain text, or
 * Markdown. A command, if there is one, stands above the frame and not inside it.
 */
function Section({ section }: { section: ActivitySection }) {
  const { labelKey, commandPreview, data } = section;
  const t = useT();
  return (
    <>
      {commandPreview && <CommandBox command={commandPreview} />}
      <ContentFrame title={t(labelKey)}>
        {data.type === 'json' && <JsonTree value={data.data} openLevels={2} />}
        {data.type === 'generic' && <CodeViewer code={data.content} language="plaintext" />}
        {data.type === 'document' && (
          <div className="p-4">
            <Markdown>{data.content}</Markdown>
          </div>
        )}
      </ContentFrame>
    </>
  );
}
