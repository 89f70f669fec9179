/*
 * Fills the panel while no session is open, with one wording for users who have sessions and
 * another for those about to start their first.
 */
import { Trans } from 'react-i18next';
import { useHotkeys } from '../../ui/hotkeys/HotkeyProvider.tsx';
import { useT } from '../../ui/i18n.ts';
import { Keys } from '../../ui/kit/Badge.tsx';
import { EmptyPanel } from '../../ui/kit/Surface.tsx';

/** Stands where a session would be while none is open. */
export function EmptySessionScreen({ hasSessions }: { hasSessions: boolean }) {
  const t = useT();
  // Without a key to display, the hint is left out, as its sentence is built around the key.
  const keys = useHotkeys().getHotkeyDisplay('app.newChat');
  const hint = hasSessions ? 'session.emptyHint' : 'session.emptyHintFirst';
  return (
    <div className="flex h-full">
      <EmptyPanel
        title={t(hasSessions ? 'session.emptyTitle' : 'session.emptyTitleFirst')}
        description={keys && <Trans i18nKey={hint} components={{ keys: <Keys keys={keys} /> }} />}
      />
    </div>
  );
}
