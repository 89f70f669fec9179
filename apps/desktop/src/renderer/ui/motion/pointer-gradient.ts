/*
 * Tracks the pointer over a vertical strip and turns its height into a gradient style. The
 * handlers store the position in state, and each render derives the style from it and the strip's
 * current height. A press moves tracking to the document until the button is released, so a drag
 * may leave the strip.
 */
import { type CSSProperties, type MouseEvent, type RefObject, useEffect, useRef, useState } from 'react';

/** Half of the longest highlight, in pixels. */
const MAX_SPAN = 160;

export interface PointerGradient {
  /** For the strip. */
  ref: RefObject<HTMLDivElement | null>;
  /** From the strip's top; null when the pointer is elsewhere. */
  mouseY: number | null;
  isDragging: boolean;
  handlers: Record<'onMouseMove' | 'onMouseLeave' | 'onMouseDown', (event: MouseEvent) => void>;
  gradientStyle: CSSProperties;
}

/** A soft light on a vertical strip, such as a resize handle, that follows the pointer. */
export function usePointerGradient(): PointerGradient {
  const ref = useRef<HTMLDivElement>(null);
  const [mouseY, setMouseY] = useState<number | null>(null);
  const [isDragging, setDragging] = useState(false);
  // Asks for `clientY` alone, so it serves both React's mouse events and the document's native
  // ones.
  const follow = ({ clientY }: { clientY: number }) => {
    setMouseY(clientY - (ref.current?.getBoundingClientRect().top ?? 0));
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: `follow` reads the strip anew each time
  useEffect(() => {
    if (!isDragging) return;
    const release = () => {
      setDragging(false);
      // Puts the light out even when the pointer is still on the strip; the next move over it
      // brings it back.
      setMouseY(null);
    };
    document.addEventListener('mousemove', follow);
    document.addEventListener('mouseup', release);
    return () => {
      document.removeEventListener('mousemove', follow);
      document.removeEventListener('mouseup', release);
    };
  }, [isDragging]);

  return {
    ref,
    mouseY,
    isDragging,
    handlers: {
      onMouseMove: follow,
      // During a drag the position is kept, since the document's listeners go on updating it.
      onMouseLeave: () => isDragging || setMouseY(null),
      onMouseDown: () => setDragging(true),
    },
    gradientStyle: pointerGradientStyle(mouseY, ref.current?.offsetHeight ?? 0),
  };
}

export function pointerGradientStyle(mouseY: number | null, height: number): CSSProperties {
  const transition = 'opacity var(--motion-open)';
  // Before the strip is mounted its height counts as 0, so the first render is transparent.
  if (mouseY === null || height === 0) return { opacity: 0, transition };
  // Rounding down keeps `span` at or below `height - span`, so the limits on the next line never
  // cross.
  const span = Math.min(MAX_SPAN, Math.max(0, Math.floor(height / 2)));
  // Near an end the light stops instead of following: with a height of 400 and the pointer at 20,
  // `span` is 160 and the centre stays at 160.
  const center = Math.min(Math.max(mouseY, span), height - span);
  // A span of 160 gives distances of 35 and 120; the minimums of 20 and 56 take over on short
  // strips.
  const inner = Math.max(20, Math.round(0.22 * span));
  const outer = Math.max(56, Math.round(0.75 * span));
  // Positions are held within the strip, as the minimum distances can reach past its ends: at a
  // height of 40 the outer stops land on 0 and 40.
  const stop = (percent: number, position: number) =>
    `color-mix(in srgb, var(--fg-base) ${percent}%, transparent) ${Math.min(Math.max(position, 0), height)}px`;
  const stops = [
    'transparent 0px',
    stop(10, center - outer),
    stop(18, center - inner),
    stop(36, center),
    stop(18, center + inner),
    stop(10, center + outer),
    `transparent ${height}px`,
  ];
  return { opacity: 1, transition, backgroundImage: `linear-gradient(to bottom, ${stops.join(', ')})` };
}
