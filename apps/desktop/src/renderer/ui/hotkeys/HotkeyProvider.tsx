/*
 * Turns key presses in the window into actions. One listener reads the situation from the event's
 * target, the focused zone and the open layers, and hands it with the event to a registry, which
 * picks the action and runs its handler. Components reach that registry through React context and
 * keep a handler in it while they are mounted. A press that no enabled handler takes goes on to
 * the page.
 */
import { createContext, type ReactNode, useContext, useEffect, useEffectEvent, useState } from 'react';
import { getFocusedZone } from '../focus/focused-zone.ts';
import { getLayerStack } from '../layers/LayerStackProvider.tsx';
import { isMac } from '../platform.ts';
import type { ActionId, HotkeyContext } from './actions.ts';
import { HotkeyRegistry } from './registry.ts';

const HotkeyRegistryContext = createContext<HotkeyRegistry | null>(null);

export function HotkeyProvider({ children }: { children: ReactNode }) {
  // The state initialiser runs once, so registrations outlast the provider's renders.
  const [registry] = useState(() => new HotkeyRegistry(isMac));
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      // These keys belong to the input method.
      if (event.isComposing || isBesidePage(event.target) || !registry.dispatch(event, readContext(event.target)))
        return;
      // Reached only when a handler ran. Shift+Tab outside the chat's field, for one, keeps its
      // default and moves the focus.
      event.preventDefault();
      event.stopPropagation();
    };
    // Before any element sees the keys.
    window.addEventListener('keydown', onKeyDown, { capture: true });
    return () => window.removeEventListener('keydown', onKeyDown, { capture: true });
  }, [registry]);
  return <HotkeyRegistryContext value={registry}>{children}</HotkeyRegistryContext>;
}

/** For showing and running actions: `useHotkeys().getHotkeyDisplay('app.newChat')`. */
export function useHotkeys(): HotkeyRegistry {
  const registry = useContext(HotkeyRegistryContext);
  if (!registry) throw new Error('useHotkeys must be used within a HotkeyProvider');
  return registry;
}

/** Carries out the action while the component is there. The latest handler and options apply. */
export function useActionHandler(
  actionId: ActionId,
  handler: () => void,
  options: { enabled?: (() => boolean) | undefined } = {},
): void {
  const registry = useHotkeys();
  const run = useEffectEvent(handler);
  const enabled = useEffectEvent(() => options.enabled?.() ?? true);
  // Effect events see the latest render, so a new inline handler does not register again; that
  // would move it behind the action's other handlers.
  useEffect(() => registry.register({ actionId, handler: run, enabled }), [registry, actionId]);
}

/** A dialog that the shell has put beside the page's content keeps its keys, Escape above all. */
function isBesidePage(target: EventTarget | null): boolean {
  // The root element lies outside the body too, yet its keys count as the page's.
  return target instanceof Element && target !== document.documentElement && !document.body.contains(target);
}

function readContext(target: EventTarget | null): HotkeyContext {
  const element = target instanceof HTMLElement ? target : null;
  // A checkbox counts as a field as well; both ends of its selection are null, so `hasSelection`
  // is false there.
  const isField = element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
  const isEditable = element?.isContentEditable ?? false;
  const zone = getFocusedZone();
  return {
    inputFocus: isField || isEditable,
    hasSelection: isField
      ? element.selectionStart !== element.selectionEnd
      : isEditable && document.getSelection()?.toString() !== '',
    richTextFocus: element?.closest('.ProseMirror') != null,
    chatFocus: zone === 'chat',
    navigatorFocus: zone === 'navigator',
    sidebarFocus: zone === 'sidebar',
    menuOpen: getLayerStack()?.getTopLayer()?.type === 'menu',
    layerOpen: getLayerStack()?.hasOpenLayers() ?? false,
  };
}
