import { useEffect, useEffectEvent, useId } from 'react';
import { useLayerStack } from './LayerStackProvider.tsx';
import type { Layer } from './layer-stack.ts';

/**
 * Keeps the layer in the window's stack while one is given. New functions take effect without a new place in the order;
 * another id, type or priority, and opening, count as new.
 */
export function useLayer(layer: Layer | null | undefined): void {
  const stack = useLayerStack();
  const close = useEffectEvent(() => layer?.close());
  const canBack = useEffectEvent(() => layer?.canBack?.() ?? false);
  const back = useEffectEvent(() => layer?.back?.() ?? false);
  const isOpen = layer ? layer.isOpen !== false : false;
  const { id, type, priority } = layer ?? {};
  useEffect(() => {
    if (!stack || !isOpen || id === undefined || type === undefined) return;
    return stack.register({ id, type, priority, close, canBack, back });
  }, [stack, isOpen, id, type, priority]);
}

/** All that floats has this priority, so that the newest closes first. */
const FLOATING_PRIORITY = 100;

/**
 * Puts a floating part of the component library (dialog, menu, popover) into the window's stack, and returns the
 * handler for its `onEscapeKeyDown`: the library would close its own newest part, the stack knows of all others too.
 */
export function useRadixLayer(
  isOpen: boolean,
  close: () => void,
  type: 'radix-dialog' | 'menu' = 'menu',
): (event: KeyboardEvent) => void {
  const id = useId();
  useLayer(isOpen ? { id, type, priority: FLOATING_PRIORITY, close } : null);
  return useRadixEscape();
}

/** The same handler for what is no layer of its own, such as a tooltip: its Escape closes the layer below with it. */
export function useRadixEscape(): (event: KeyboardEvent) => void {
  const stack = useLayerStack();
  return (event) => {
    if (event.isComposing) return event.preventDefault();
    if (stack?.handleEscape()) event.preventDefault();
  };
}
