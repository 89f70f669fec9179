import { useContext } from 'react';
import { NavigationContext } from '../../app/navigation/context.ts';
import { bridge } from '../../ui/bridge.ts';
import { useDoubleEscape } from '../../ui/focus/DoubleEscapeProvider.tsx';
import { useActionHandler } from '../../ui/hotkeys/HotkeyProvider.tsx';
import { toast } from '../../ui/toast/toast.ts';

export interface Interrupt {
  /** Ends the running answer. */
  stop(): void;
  /** Escape has been pressed once: a second time ends the answer. */
  isPending: boolean;
}

/** Of several panels the focused one listens to Escape. */
export function useInterrupt(sessionId: string, isProcessing: boolean): Interrupt {
  const { showEscapeOverlay, handleEscapePress } = useDoubleEscape();
  const state = useContext(NavigationContext)?.state;
  const isFocused = !state || (state.navigator === 'sessions' && state.details?.sessionId === sessionId);
  const stop = () => {
    bridge().cancelProcessing(sessionId).catch(toast.failure);
  };
  useActionHandler('chat.interrupt', () => handleEscapePress() && stop(), { enabled: () => isProcessing && isFocused });
  return { stop, isPending: showEscapeOverlay && isProcessing && isFocused };
}
