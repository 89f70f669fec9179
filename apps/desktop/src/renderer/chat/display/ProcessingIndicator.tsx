/*
 * Shows that an agent turn is running: a spinner, a text and the time elapsed. The text is the
 * given status message or, without one, a random phrase that changes every ten seconds. One hook
 * keeps the phrase and its timer, while the elapsed time is a component of its own that other
 * indicators can draw too.
 */
import { LoaderCircle } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useElapsed } from '../../markdown/overlays/Spinner.tsx';
import { useT } from '../../ui/i18n.ts';

const PHRASES = [
  'almost',
  'baking',
  'bearWithMe',
  'brewing',
  'busyBusy',
  'buzzing',
  'chugging',
  'churning',
  'clicking',
  'cogitating',
  'computing',
  'connectingDots',
  'considering',
  'contemplating',
  'cooking',
  'crunching',
  'deepInThought',
  'deliberating',
  'gettingThere',
  'hangTight',
  'hmm',
  'holdOn',
  'humming',
  'justASec',
  'letMeSee',
  'mullingItOver',
  'musing',
  'onIt',
  'oneMoment',
  'percolating',
  'pondering',
  'processing',
  'reasoning',
  'reflecting',
  'revving',
  'rolling',
  'ruminating',
  'simmering',
  'spinningUp',
  'stirring',
  'thinking',
  'ticking',
  'trucking',
  'warmingUp',
  'whirring',
  'whizzing',
  'working',
  'workingOnIt',
  'zipping',
  'zooming',
] as const;

const PHRASE_MS = 10_000;

export interface ProcessingIndicatorProps {
  /** Milliseconds since the epoch; when the indicator first showed if absent. */
  startTime?: number | undefined;
  /** Stands in the place of the phrases. */
  statusMessage?: string | undefined;
}

/** That the agent is at it, and since when. */
export function ProcessingIndicator({ startTime, statusMessage }: ProcessingIndicatorProps) {
  const t = useT();
  const phrase = usePhrase(statusMessage === undefined);
  // Only undefined gives way to a phrase: an empty message is shown as it is and also stops the
  // rotation. The span below has the text as its key, so each new text mounts a new element.
  const text = statusMessage ?? t(`chat.processing.${phrase}`);
  return (
    <div className="progress" role="status" data-search-exclude="true">
      <LoaderCircle className="spin tone-accent" />
      <span key={text} className="progress-text">
        {text}
      </span>
      <Elapsed since={startTime} />
    </div>
  );
}

function usePhrase(isRotating: boolean): (typeof PHRASES)[number] {
  const [phrase, setPhrase] = useState(() => pickPhrase());
  useEffect(() => {
    if (!isRotating) return;
    // React calls the updater with the phrase shown now, which is how pickPhrase learns what to
    // leave out.
    const timer = setInterval(() => setPhrase(pickPhrase), PHRASE_MS);
    return () => clearInterval(timer);
  }, [isRotating]);
  return phrase;
}

function pickPhrase(last?: (typeof PHRASES)[number]): (typeof PHRASES)[number] {
  // Without a last phrase nothing is left out; with one, the same phrase cannot come twice
  // running.
  const others = PHRASES.filter((phrase) => phrase !== last);
  return others[Math.floor(Math.random() * others.length)] ?? 'working';
}

export function Elapsed({ since }: { since: number | undefined }) {
  const elapsed = useElapsed(since);
  // Screen readers would read every second out.
  return elapsed && <span aria-hidden="true">{elapsed}</span>;
}
