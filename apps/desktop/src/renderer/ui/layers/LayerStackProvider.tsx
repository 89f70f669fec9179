import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';
import { trackInput } from '../focus/last-input.ts';
import { trackFocus } from '../focus/return-focus.ts';
import { LayerStack } from './layer-stack.ts';

const LayerStackContext = createContext<LayerStack | null>(null);

let current: LayerStack | null = null;

/** One for each window. Its Escape key closes the top layer unless something has taken the key before. */
export function LayerStackProvider({ children }: { children: ReactNode }) {
  const [stack] = useState(() => new LayerStack());
  useEffect(() => {
    current = stack;
    const onKeyDown = (event: KeyboardEvent) => {
      // An input method takes Escape for its own window.
      if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return;
      if (!stack.handleEscape()) return;
      event.preventDefault();
      event.stopPropagation();
    };
    window.addEventListener('keydown', onKeyDown);
    return () => {
      window.removeEventListener('keydown', onKeyDown);
      if (current === stack) current = null;
    };
  }, [stack]);
  useEffect(trackFocus, []);
  useEffect(trackInput, []);
  return <LayerStackContext value={stack}>{children}</LayerStackContext>;
}

/** Null outside a provider. */
export function useLayerStack(): LayerStack | null {
  return useContext(LayerStackContext);
}

/** The window's stack, for code outside components; null while there is none. */
export function getLayerStack(): LayerStack | null {
  return current;
}
