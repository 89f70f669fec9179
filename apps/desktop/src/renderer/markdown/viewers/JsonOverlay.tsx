/*
 * Shows a value as a tree in a preview overlay. The data first passes through `toTree`, which
 * parses it and wraps whatever could not be a root.
 */
import { Braces } from 'lucide-react';
import { useMemo } from 'react';
import { useT } from '../../ui/i18n.ts';
import { deepParseJson } from '../blocks/deep-parse-json.ts';
import { JsonTree } from '../blocks/JsonTree.tsx';
import { PreviewOverlay } from '../overlays/PreviewOverlay.tsx';
import { ContentFrame } from './ContentFrame.tsx';
import type { ResultOverlayProps } from './types.ts';

export interface JsonOverlayProps extends ResultOverlayProps {
  /** A value, or a JSON text. */
  data: unknown;
  filePath?: string | undefined;
  /** "JSON" when absent. */
  title?: string | undefined;
}

export function JsonOverlay(props: JsonOverlayProps) {
  const { data, filePath, title = 'JSON', isOpen, onClose, theme, embedded, error } = props;
  const t = useT();
  // Compared by identity: data changed in place is not parsed again, while an equal but new object
  // is.
  const value = useMemo(() => toTree(data), [data]);
  return (
    <PreviewOverlay
      isOpen={isOpen}
      onClose={onClose}
      embedded={embedded}
      typeBadge={{ icon: <Braces />, label: 'JSON', variant: 'blue' }}
      filePath={filePath}
      // The badge says it already.
      title={title === 'JSON' ? undefined : title}
      error={error === undefined ? undefined : { label: t('preview.parseError'), message: error }}
    >
      <ContentFrame title="JSON">
        <div style={{ colorScheme: theme }}>
          <JsonTree value={value} />
        </div>
      </ContentFrame>
    </PreviewOverlay>
  );
}

/** The tree needs something with branches at its root. */
export function toTree(data: unknown): object {
  const value = deepParseJson(data);
  // Null must be caught before the check below, since its `typeof` is 'object' as well.
  if (value === undefined || value === null) return { '(empty)': null };
  // Arrays and objects pass as they are; a bare 5 becomes { '(root)': 5 }.
  return typeof value === 'object' ? value : { '(root)': value };
}
