/*
 * Checks how key events match hotkey strings, how key caps are labelled and how the registry
 * chooses a handler. Events are plain objects from `press`, and contexts are variations of
 * `AT_REST`, so neither a DOM nor React is needed. Each registry test makes its own registry,
 * which keeps registrations apart.
 */
import { expect, test } from 'vitest';
import type { HotkeyContext } from './actions.ts';
import { hotkeyLabels, matchesHotkey } from './hotkey.ts';
import { HotkeyRegistry } from './registry.ts';

/**
 * Modifiers are letters in one string: C for Control, M for Command, S for Shift, A for Alt. So
 * 'MA' sets `metaKey` and `altKey`.
 */
function press(key: string, modifiers = '', code = '') {
  return {
    key,
    code,
    ctrlKey: modifiers.includes('C'),
    metaKey: modifiers.includes('M'),
    shiftKey: modifiers.includes('S'),
    altKey: modifiers.includes('A'),
  };
}

const AT_REST: HotkeyContext = {
  inputFocus: false,
  hasSelection: false,
  richTextFocus: false,
  chatFocus: false,
  navigatorFocus: false,
  sidebarFocus: false,
  menuOpen: false,
  layerOpen: false,
};

// 'mod+alt+i' matches 'ˆ' by the code KeyI, since Alt is down. 'mod++' splits into 'mod', '' and
// '', which leaves an empty key that '+' does not equal.
test.each([
  ['mod+b', press('b', 'C'), false, true],
  ['mod+b', press('B', 'CS'), false, false],
  ['mod+b', press('b', 'M'), false, false],
  ['mod+b', press('b', 'M'), true, true],
  // Control is no modifier of hotkeys on macOS, Command none elsewhere.
  ['mod+b', press('b', 'MC'), true, true],
  ['mod+[', press('ü', 'C', 'BracketLeft'), false, true],
  ['shift+tab', press('Tab', 'S', 'Tab'), false, true],
  ['mod+alt+i', press('ˆ', 'MA', 'KeyI'), true, true],
  ['mod++', press('+', 'C'), false, false],
])('%s, case %#', (hotkey, event, isMac, matches) => {
  expect(matchesHotkey(event, hotkey, isMac)).toBe(matches);
});

test('labels of key caps', () => {
  expect([hotkeyLabels('mod+shift+n', true), hotkeyLabels('mod+shift+n', false)]).toEqual([
    ['⌘', '⇧', 'N'],
    ['Ctrl', 'Shift', 'N'],
  ]);
});

test('the first handler that is enabled takes the key, else the next action with the same one', () => {
  const registry = new HotkeyRegistry(false);
  const ran: string[] = [];
  let isSelecting = true;
  const escapeKey = press('Escape', '', 'Escape');
  const run = (name: string) => () => void ran.push(name);
  registry.register({ actionId: 'navigator.clearSelection', handler: run('off'), enabled: () => false });
  const stop = registry.register({
    actionId: 'navigator.clearSelection',
    handler: run('clear'),
    // Asked anew at each dispatch, so flipping the variable is enough.
    enabled: () => isSelecting,
  });
  // The handler registered first is disabled and is passed over for 'clear'.
  expect(registry.dispatch(escapeKey, AT_REST)).toBe(true);
  registry.register({ actionId: 'chat.interrupt', handler: run('interrupt') });
  isSelecting = false;
  // No handler of `navigator.clearSelection` is enabled now, so the search goes on to
  // `chat.interrupt`, which stands later in the list.
  registry.dispatch(escapeKey, AT_REST);
  expect(ran).toEqual(['clear', 'interrupt']);

  // An open dialog or menu gets Escape itself.
  expect(registry.dispatch(escapeKey, { ...AT_REST, layerOpen: true })).toBe(false);
  isSelecting = true;
  // `isSelecting` is true again, so only the removal lets 'interrupt' run.
  stop();
  registry.dispatch(escapeKey, AT_REST);
  expect(ran.at(-1)).toBe('interrupt');
});

test('the editor keeps its key for bold text', () => {
  const registry = new HotkeyRegistry(false);
  registry.register({ actionId: 'view.toggleSidebar', handler: () => {} });
  const bold = press('b', 'C');
  expect(registry.dispatch(bold, { ...AT_REST, inputFocus: true })).toBe(true);
  expect(registry.dispatch(bold, { ...AT_REST, inputFocus: true, richTextFocus: true })).toBe(false);
});

test('a hotkey that the user took away is gone', () => {
  // A null entry differs from a missing one, which would leave the default 'mod+n' in force.
  const registry = new HotkeyRegistry(false, new Map([['app.newChat', null]]));
  registry.register({ actionId: 'app.newChat', handler: () => {} });
  expect(registry.dispatch(press('n', 'C'), AT_REST)).toBe(false);
  expect(registry.getHotkeyDisplay('app.newChat')).toBeNull();
  // Running by name needs no hotkey.
  expect(registry.execute('app.newChat')).toBe(true);
});
