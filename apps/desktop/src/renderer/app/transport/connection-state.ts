import type { TransportConnectionState } from '@orvik/shared/protocol/rpc';
import { useEffect, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';

/** Longer than the first wait before a new attempt: a short loss is over before anybody reads of it. */
const LOSS_DELAY_MS = 1500;

/** Where the window's connection stands, without its short interruptions; null until it is known. */
export function useTransportConnectionState(): TransportConnectionState | null {
  const [state, setState] = useState<TransportConnectionState | null>(null);
  useEffect(() => {
    const delayed = delayLosses(setState);
    const stop = bridge().onTransportConnectionStateChanged(delayed.push);
    return () => {
      stop();
      delayed.dispose();
    };
  }, []);
  return state;
}

/** Passes a connection on at once; its loss only if it lasts, and then as it stands by that time. */
export function delayLosses(apply: (state: TransportConnectionState) => void): {
  push(state: TransportConnectionState): void;
  dispose(): void;
} {
  let pending: TransportConnectionState | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isShown = false;
  const dispose = () => {
    clearTimeout(timer);
    timer = undefined;
  };
  return {
    dispose,
    push(state) {
      if (state.status === 'connected' || isShown) {
        dispose();
        isShown = state.status !== 'connected';
        apply(state);
        return;
      }
      pending = state;
      timer ??= setTimeout(() => {
        timer = undefined;
        isShown = true;
        if (pending) apply(pending);
      }, LOSS_DELAY_MS);
    },
  };
}
