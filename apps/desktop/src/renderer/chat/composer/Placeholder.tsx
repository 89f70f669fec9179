/*
 * Shows one text at a time and, given two or more, fades to the next at each interval.
 */
import { useEffect, useState } from 'react';

const INTERVAL_MS = 5000;
const FADE_MS = 300;

/** Stands in the empty field. Several texts take turns. */
export function Placeholder({ texts, interval = INTERVAL_MS }: { texts: readonly string[]; interval?: number }) {
  const [index, setIndex] = useState(0);
  const [isFading, setFading] = useState(false);
  const count = texts.length;
  useEffect(() => {
    if (count < 2) return;
    let fade: ReturnType<typeof setTimeout>;
    const turn = setInterval(() => {
      setFading(true);
      fade = setTimeout(() => {
        // The index only grows and is wrapped when read: with 3 texts, 4 shows the second. A list
        // that gets shorter therefore can't leave it out of range.
        setIndex((current) => current + 1);
        setFading(false);
      }, FADE_MS);
    }, interval);
    return () => {
      clearInterval(turn);
      clearTimeout(fade);
    };
  }, [count, interval]);
  return (
    <div className="composer-placeholder" style={{ opacity: isFading ? 0 : 1 }} aria-hidden="true">
      {texts[index % count]}
    </div>
  );
}
