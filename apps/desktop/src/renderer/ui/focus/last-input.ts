/** Absent after a click. */
let lastKey: string | undefined;

const MODIFIERS = new Set(['Shift', 'Control', 'Alt', 'Meta', 'AltGraph']);

/**
 * Tells the style sheet whether the user goes by the pointer or by keys: a ring shows the focus only to the latter. The
 * browser's own guess is off when a script moves the focus, as every menu does that closes. Returns the function that
 * stops it. One in each window.
 */
export function trackInput(): () => void {
  const { dataset } = document.documentElement;
  const onPointerDown = () => {
    lastKey = undefined;
    dataset.input = 'pointer';
  };
  const onKeyDown = ({ key }: KeyboardEvent) => {
    if (MODIFIERS.has(key)) return;
    lastKey = key;
    dataset.input = 'keyboard';
  };
  window.addEventListener('pointerdown', onPointerDown, true);
  window.addEventListener('keydown', onKeyDown, true);
  return () => {
    window.removeEventListener('pointerdown', onPointerDown, true);
    window.removeEventListener('keydown', onKeyDown, true);
  };
}

/** Whether the focus comes because the user goes from control to control, and not back from something that has closed. */
export function isFocusMovedByUser(): boolean {
  return lastKey === 'Tab' || lastKey?.startsWith('Arrow') === true;
}
