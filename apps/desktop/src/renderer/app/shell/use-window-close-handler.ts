/*
 * Answers each request to close the window over the bridge, with either a cancel or a confirm.
 * Layers, modals and panels are tried first when the request came from the keyboard.
 */
import { useStore } from 'jotai';
import { useEffect } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { useLayerStack } from '../../ui/layers/LayerStackProvider.tsx';
import { useModalRegistry } from '../../ui/layers/modals.tsx';
import { findFocusedPanel, focusedPanelIdAtom, panelStackAtom } from '../panels/atoms.ts';
import { closePanelAtom } from '../panels/panel-stack.ts';

/** The keys that close a window close one thing in it at a time, and the window last; its button closes it at once. */
export function useWindowCloseHandler(): void {
  const store = useStore();
  const layers = useLayerStack();
  const modals = useModalRegistry();
  useEffect(() => {
    const closePanel = () => {
      // Read from the store when the request comes, so panel changes need no new subscription.
      const panel = findFocusedPanel(store.get(panelStackAtom), store.get(focusedPanelIdAtom));
      if (panel) store.set(closePanelAtom, panel.id);
      return panel !== undefined;
    };
    return bridge().onCloseRequested(({ source }) => {
      // The chain stops at the first step that closed something. With a modal and a panel open but
      // no layer, one press closes the modal and the panel stays.
      const isAnswered =
        source === 'keyboard-shortcut' && (layers?.closeTop() || modals.closeTopModal() || closePanel());
      const answer = isAnswered ? bridge().cancelCloseWindow() : bridge().confirmCloseWindow();
      answer.catch((error) => console.error('[AppShell] Failed to answer the request to close:', error));
    });
  }, [store, layers, modals]);
}
