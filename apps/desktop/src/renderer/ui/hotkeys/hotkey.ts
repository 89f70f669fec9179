/** Keys that are recognised by their place on the keyboard, whatever the layout writes there. */
const CODES: Readonly<Record<string, string>> = {
  '[': 'BracketLeft',
  ']': 'BracketRight',
  ',': 'Comma',
  '.': 'Period',
  left: 'ArrowLeft',
  right: 'ArrowRight',
  up: 'ArrowUp',
  down: 'ArrowDown',
  escape: 'Escape',
  tab: 'Tab',
};

export type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'metaKey' | 'ctrlKey' | 'shiftKey' | 'altKey'>;

/** Whether the key event is the hotkey, such as "mod+shift+n"; "mod" is Command on macOS and Control elsewhere. */
export function matchesHotkey(event: KeyPress, hotkey: string, isMac: boolean): boolean {
  const parts = hotkey.toLowerCase().split('+');
  const key = parts.pop() ?? '';
  const isModDown = isMac ? event.metaKey : event.ctrlKey;
  if (parts.includes('mod') !== isModDown) return false;
  if (parts.includes('shift') !== event.shiftKey || parts.includes('alt') !== event.altKey) return false;
  const code = CODES[key];
  if (code) return event.code === code;
  // Option turns letters into other characters on macOS.
  return event.key.toLowerCase() === key || (event.altKey && event.code === `Key${key.toUpperCase()}`);
}

const MAC_LABELS: Readonly<Record<string, string>> = { mod: '⌘', shift: '⇧', alt: '⌥', escape: 'Esc', tab: '⇥' };
const OTHER_LABELS: Readonly<Record<string, string>> = { mod: 'Ctrl', escape: 'Esc' };
const ARROWS: Readonly<Record<string, string>> = { left: '←', right: '→', up: '↑', down: '↓' };

/** The hotkey as key caps. */
export function hotkeyLabels(hotkey: string, isMac: boolean): string[] {
  const labels = isMac ? MAC_LABELS : OTHER_LABELS;
  return hotkey
    .toLowerCase()
    .split('+')
    .map((part) => labels[part] ?? ARROWS[part] ?? part.charAt(0).toUpperCase() + part.slice(1));
}
