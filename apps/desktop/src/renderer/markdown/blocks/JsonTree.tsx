/*
 * Draws a value read from JSON as a tree whose branches open and close, with the library's drawing
 * of values, counts and copy buttons replaced by the app's own. `JsonTree` hands over the value
 * and the replacements. What changes afterwards, an opened text or a copied mark, is state of the
 * single node and not of the tree.
 */
import JsonView from '@uiw/react-json-view';
import { Check, Copy } from 'lucide-react';
import { type CSSProperties, useState } from 'react';
import { useT } from '../../ui/i18n.ts';
import { useCopy } from '../overlays/use-copy.ts';
import { formatJson } from './deep-parse-json.ts';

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
      components={COMPONENTS}
    />
  );
}

const MAX_TEXT_LENGTH = 100;

/**
 * Kept outside of `JsonTree`, so that each render passes the same functions.
 */
const COMPONENTS = {
  value: ({ value, style }: { value?: unknown; style?: CSSProperties | undefined }) => (
    <Value value={value} style={style} />
  ),
  countInfo: ({ count }: { count: number }) => <span className="json-count">{count}</span>,
  copied: ({ text }: { text?: unknown }) => <CopyNode value={text} />,
};

/** As in the source; the library has its own way with large numbers and null. A long text waits to be opened. */
function Value({ value, style }: { value: unknown; style: CSSProperties | undefined }) {
  const t = useT();
  const [isWhole, setWhole] = useState(false);
  // `String` keeps every digit of a BigInt and adds no `n`: 12345678901234567890n shows as
  // 12345678901234567890.
  if (typeof value !== 'string') return <span style={style}>{String(value)}</span>;
  // A text of 100 characters is shown whole; one of 101 shows 100 and the button. Nothing sets
  // `isWhole` back.
  const isCut = value.length > MAX_TEXT_LENGTH && !isWhole;
  return (
    <span style={style}>
      "{isCut ? value.slice(0, MAX_TEXT_LENGTH) : value}
      {isCut && (
        <button type="button" className="json-more" aria-label={t('common.more')} onClick={() => setWhole(true)}>
          …
        </button>
      )}
      "
    </span>
  );
}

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
        // A text is copied without its quotes. The rest goes through `formatJson`, as
        // `JSON.stringify` alone throws on a BigInt.
        copy(typeof value === 'string' ? value : formatJson(value));
      }}
    >
      {isCopied ? <Check size={10} className="tone-success" /> : <Copy size={10} />}
    </button>
  );
}
