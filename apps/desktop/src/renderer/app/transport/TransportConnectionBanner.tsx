/*
 * Draws a connection state as a strip with an icon, a title, a description and, where one is
 * offered, a button to try again. The component keeps no state: `describeConnection` turns the
 * state into texts and a tone, and the tone alone picks background, icon and ARIA role.
 */
import type { TransportConnectionState } from '@orvik/shared/protocol/rpc';
import { cx } from 'class-variance-authority';
import { LoaderCircle, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { describeConnection } from './banner-model.ts';

/**
 * Needs a key for each tone of the model, since `TINTS[tone]` is read without a fallback.
 */
const TINTS = { error: 'bg-destructive-tint', warning: 'bg-info-tint', info: 'bg-accent-tint' };

/** A strip across the window while its server is out of reach. */
export function TransportConnectionBanner({
  state,
  onRetry,
  children,
}: {
  state: TransportConnectionState;
  onRetry: () => void;
  /** Further ways out, beside the button that tries again. */
  children?: ReactNode;
}) {
  const t = useT();
  // A `connected` state gets a banner too, from the default case, so the caller decides when to
  // render this.
  const { title, description, showRetry, tone } = describeConnection(state, t);
  return (
    <div
      className={cx('flex flex-none items-center gap-3 border-line border-b px-4 py-2', TINTS[tone])}
      role={tone === 'error' ? 'alert' : 'status'}
    >
      {tone === 'info' ? (
        <LoaderCircle className="spin tone-accent flex-none" />
      ) : (
        <TriangleAlert className={cx('flex-none', tone === 'error' ? 'tone-destructive' : 'tone-info')} />
      )}
      <div className="min-w-0 flex-1">
        <b className="block truncate">{title}</b>
        <div className="type-small truncate text-secondary" title={description}>
          {description}
        </div>
      </div>
      {showRetry && children}
      {showRetry && <Button onClick={onRetry}>{t('common.retry')}</Button>}
    </div>
  );
}
