/*
 * Fetches the release notes once per mount and shows them as Markdown, or an error panel if the
 * request fails.
 */
import { messageOf } from '@orvik/shared/utils/errors';
import { useEffect, useState } from 'react';
import { PanelHeader } from '../../chat/display/PanelHeader.tsx';
import { Markdown } from '../../markdown/Markdown.tsx';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { EmptyPanel } from '../../ui/kit/Surface.tsx';

/** The notes of all releases. */
export function WhatsNew() {
  const t = useT();
  const [notes, setNotes] = useState<string | null>(null);
  // Compared with null and not by truth, so a failure with an empty message still shows the panel.
  const [error, setError] = useState<string | null>(null);
  useEffect(() => {
    // Passing both handlers to one then sends a rejection to the error state.
    bridge()
      .getReleaseNotes()
      .then(setNotes, (failure) => setError(messageOf(failure)));
  }, []);
  return (
    <>
      <PanelHeader title={t('sidebar.whatsNew')} />
      {error !== null && <EmptyPanel title={t('common.errorLoadingContent')} description={error} />}
      <div className="scroll">
        <article className="whats-new">{notes && <Markdown mode="full">{notes}</Markdown>}</article>
      </div>
    </>
  );
}
