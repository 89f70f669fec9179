/*
 * Steps a window's zoom by a tenth or resets it, and tells which of these changes a key press asks
 * for.
 */
import type { KeyPress, ShellWindow } from '@orvik/desktop-shell/shell-host';

const STEP = 0.1;
const MAX = 3;
const MIN = 0.5;

export type ZoomChange = 'in' | 'out' | 'reset';

const KEYS: Record<string, ZoomChange> = { '+': 'in', '=': 'in', '-': 'out', _: 'out', 0: 'reset' };

export async function zoom(window: ShellWindow, change: ZoomChange): Promise<void> {
  // Steps are clamped: from 2.95, in gives 3 instead of 3.05, so pressing on changes nothing more.
  const factors = {
    in: Math.min(MAX, window.getZoom() + STEP),
    out: Math.max(MIN, window.getZoom() - STEP),
    reset: 1,
  };
  await window.setZoom(factors[change]);
}

/** What keys ask for that the menu shows beside its zoom items. */
export function getZoomChange({ key, control, alt }: KeyPress): ZoomChange | undefined {
  return control && !alt ? KEYS[key] : undefined;
}
