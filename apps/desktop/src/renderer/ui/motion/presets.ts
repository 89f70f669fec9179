/** For `motion` components. No spring overshoots; the seconds are those of the style sheet. */
export const SPRING_PRESETS = {
  /** Panels, drawers and rows that change their place. */
  panel: { type: 'spring', visualDuration: 0.28, bounce: 0 },
  /** Chevrons, and what opens. */
  snap: { type: 'spring', visualDuration: 0.16, bounce: 0 },
} as const;

export type SpringPreset = (typeof SPRING_PRESETS)[keyof typeof SPRING_PRESETS];

export const TWEEN = { type: 'tween', duration: 0.16, ease: [0.16, 1, 0.3, 1] } as const;

/** The preset for an animation of the browser's own. */
export function springTiming(preset: SpringPreset): { duration: number; easing: string } {
  return { duration: preset.visualDuration * 1000, easing: 'cubic-bezier(0.16, 1, 0.3, 1)' };
}
