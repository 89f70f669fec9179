/*
 * Tracks whether a strip has hidden content at either end, and derives from that a gradient mask
 * for its edges.
 */
import { type RefCallback, useCallback, useState } from 'react';

export interface ScrollFade {
  scrollRef: RefCallback<HTMLElement>;
  /** Fades the ends behind which there is more. */
  maskImage: string | undefined;
  canScrollLeft: boolean;
  canScrollRight: boolean;
}

/**
 * For a strip that scrolls sideways.
 * @contract
 */
export function useHorizontalScrollFade(fadeWidth: number): ScrollFade {
  const [canScrollLeft, setLeft] = useState(false);
  const [canScrollRight, setRight] = useState(false);
  // The empty dependency list keeps the ref stable; a new function on each render would make React
  // detach and attach the listeners again.
  const scrollRef = useCallback((element: HTMLElement | null) => {
    if (!element) return;
    const measure = () => {
      // One pixel of tolerance, here and below, absorbs fractional scroll positions.
      setLeft(element.scrollLeft > 1);
      setRight(element.scrollLeft + element.clientWidth < element.scrollWidth - 1);
    };
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    element.addEventListener('scroll', measure, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener('scroll', measure);
    };
  }, []);
  // Scrolled to the middle with a width of 24, this gives "transparent, #000 24px, #000 calc(100%
  // - 24px), transparent".
  const stops = [
    canScrollLeft ? `transparent, #000 ${fadeWidth}px` : '#000',
    canScrollRight ? `#000 calc(100% - ${fadeWidth}px), transparent` : '#000',
  ];
  const maskImage = canScrollLeft || canScrollRight ? `linear-gradient(to right, ${stops.join(', ')})` : undefined;
  return { scrollRef, maskImage, canScrollLeft, canScrollRight };
}
