import JsonView from '@uiw/react-json-view';
import { Check, Copy } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { useCopy } from '../overlays/use-copy.ts';

export interface JsonTreeProps {
  value: object;
  /** Levels that are open; all when absent. */
  openLevels?: number | undefined;
}

export function JsonTree({ value, openLevels }: JsonTreeProps) {
  return (
    <JsonView
      className="json-tree"
      style={{ fontSize: 12, lineHeight: '20px' }}
      value={value}
      // The library takes `false` for "closed".
      collapsed={openLevels ?? Number.POSITIVE_INFINITY}
      displayDataTypes={false}
      shortenTextAfterLength={100}
      components={COMPONENTS}
    />
  );
}

const COMPONENTS = {
  countInfo: ({ count }: { count: number }) => <span className="json-count">{count}</span>,
  copied: ({ text }: { text?: unknown }) => <CopyNode value={text} />,
};

function CopyNode({ value }: { value: unknown }) {
  const t = useT();
  const { isCopied, copy } = useCopy();
  return (
    <button
      type="button"
      className="json-copy"
      aria-label={t('common.copy')}
      onClick={(event) => {
        // The row below opens and closes.
        event.stopPropagation();
        copy(typeof value === 'string' ? value : JSON.stringify(value, null, 2));
      }}
    >
      {isCopied ? <Check size={10} className="tone-success" /> : <Copy size={10} />}
    </button>
  );
}
