/*
 * Checks in which order layers and modals close, using real `LayerStack` and `ModalRegistry`
 * objects without rendering. A layer opened through the helper logs its id and removes itself when
 * closed, so the log shows the order.
 */
import { expect, test } from 'vitest';
import { type Layer, LayerStack } from './layer-stack.ts';
import { ModalRegistry } from './modals.tsx';

function createStack() {
  const stack = new LayerStack();
  const log: string[] = [];
  const open = (id: string, layer: Partial<Layer> = {}) => {
    // The arrow puts off reading `close` until the call; naming it directly would throw, because
    // the constant below is not yet initialized.
    const remove = stack.register({ id, type: 'modal', close: () => close(), ...layer });
    const close = () => {
      log.push(id);
      remove();
    };
    return remove;
  };
  return { stack, log, open };
}

test('Escape closes the highest priority first, then the newest, one at a time', () => {
  const { stack, log, open } = createStack();
  open('old');
  open('high', { priority: 100 });
  open('new');
  open('closed', { priority: 200, isOpen: false });
  // The second 'old' takes a later place than 'new', so it closes before it.
  open('old');
  // Ends because each closed layer removes itself, while 'closed' stays registered without
  // counting.
  while (stack.handleEscape());
  expect(log).toEqual(['high', 'old', 'new']);
  expect(stack.hasOpenLayers()).toBe(false);
});

test('Escape steps back where it can, and closes where that led nowhere', () => {
  const { stack, log, open } = createStack();
  // The first step back compares 1 > 0 and succeeds; the second compares 0 > 0, fails, and the
  // sheet closes.
  let pages = 1;
  open('sheet', { canBack: () => true, back: () => pages-- > 0 });
  stack.handleEscape();
  expect(log).toEqual([]);
  stack.handleEscape();
  expect(log).toEqual(['sheet']);
});

test('a replaced layer is not removed by the function of the one before', () => {
  const { stack, open } = createStack();
  const removeFirst = open('a');
  open('a');
  removeFirst();
  expect(stack.getTopLayer()?.id).toBe('a');
});

test('a request to close takes the newest of equal modals', () => {
  const registry = new ModalRegistry();
  const closed: string[] = [];
  const register = (id: string, priority?: number) => registry.registerModal(id, () => closed.push(id), priority);
  register('settings');
  const removeConfirm = register('confirm');
  registry.closeTopModal();
  // The registry does not drop a modal on closing it, so without this call 'confirm' would be
  // closed twice.
  removeConfirm();
  register('low', -1);
  registry.closeTopModal();
  expect(closed).toEqual(['confirm', 'settings']);
});
