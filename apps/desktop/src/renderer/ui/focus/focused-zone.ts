/** The parts of the window between which the keyboard moves, in that order. */
export const FOCUS_ZONES = ['sidebar', 'navigator', 'chat'] as const;

export type FocusZoneId = (typeof FOCUS_ZONES)[number];

let focusedZone: FocusZoneId | null = null;

/** For code outside components. */
export function getFocusedZone(): FocusZoneId | null {
  return focusedZone;
}

/** The focus-zone provider calls it. */
export function setFocusedZone(zone: FocusZoneId | null): void {
  focusedZone = zone;
}
