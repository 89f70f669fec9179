/*
 * Works out how tall the composer's field may grow and keeps the number current. A layout effect
 * finds the composer and the area around it, measures at once, and measures again when either
 * changes its size or the viewport changes. The budget is the visible part of that area, less the
 * composer's other content and a margin.
 */
import { type RefObject, useLayoutEffect, useState } from 'react';

const BOUNDS = '[data-focus-zone="chat"], [data-composer-bounds], #root';
const MARGIN = 16;

/** The most height that the field may take, so that the rest of the composer stays in view. */
export function useHeightBudget(field: RefObject<HTMLElement | null>): number {
  // Holds until the first measurement, and for good if the elements around the field aren't found.
  const [budget, setBudget] = useState(() => Math.floor(getViewport().height));

  useLayoutEffect(() => {
    const element = field.current;
    const parent = element?.closest<HTMLElement>('[data-composer]') ?? element?.parentElement;
    const bounds = element?.closest<HTMLElement>(BOUNDS);
    if (!element || !parent || !bounds) return;
    let frame = 0;
    const measure = () => {
      frame = 0;
      setBudget(getHeightBudget(element, parent, bounds));
    };
    const schedule = () => {
      // Several events before the next frame lead to one measurement: a pending frame has a number
      // other than 0, and `measure` sets it back.
      frame ||= requestAnimationFrame(measure);
    };
    const observer = new ResizeObserver(schedule);
    observer.observe(bounds);
    // The field's own growth also reports here, but it leaves the rest of the composer, and so the
    // budget, the same.
    observer.observe(parent);
    const viewport = window.visualViewport;
    window.addEventListener('resize', schedule);
    viewport?.addEventListener('resize', schedule);
    viewport?.addEventListener('scroll', schedule);
    measure();
    return () => {
      cancelAnimationFrame(frame);
      observer.disconnect();
      window.removeEventListener('resize', schedule);
      viewport?.removeEventListener('resize', schedule);
      viewport?.removeEventListener('scroll', schedule);
    };
  }, [field]);
  return budget;
}

function getHeightBudget(element: HTMLElement, parent: HTMLElement, bounds: HTMLElement): number {
  const { currentCSSZoom: computedZoom } = document.documentElement;
  // Rectangles include the page's zoom, computed paddings and borders don't: hence the multiplying
  // above and dividing below. A browser without this property counts as 1.
  const zoom = Number.isFinite(computedZoom) && computedZoom > 0 ? computedZoom : 1;
  const viewport = getViewport();
  const style = getComputedStyle(bounds);
  const box = bounds.getBoundingClientRect();
  const top = box.top + (Number.parseFloat(style.paddingTop) + Number.parseFloat(style.borderTopWidth)) * zoom;
  const bottom =
    box.bottom - (Number.parseFloat(style.paddingBottom) + Number.parseFloat(style.borderBottomWidth)) * zoom;
  const rest = parent.getBoundingClientRect().height - element.getBoundingClientRect().height;
  const reserved = Math.max(0, rest) / zoom + MARGIN;
  // With a viewport from 0 to 800, bounds from 50 to 780 and a rest of 100, 730 are visible and
  // the budget is 730 - 116 = 614. At a zoom of 2 it is 365 - 66 = 299.
  const visible = Math.min(viewport.top + viewport.height, bottom) - Math.max(viewport.top, top);
  return Math.max(0, Math.floor(visible / zoom - reserved));
}

/** Without what a keyboard on the screen covers. */
function getViewport(): { top: number; height: number } {
  const { visualViewport } = window;
  return visualViewport
    ? { top: visualViewport.offsetTop, height: visualViewport.height }
    : { top: 0, height: innerHeight };
}
