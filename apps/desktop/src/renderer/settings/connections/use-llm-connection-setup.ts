import { useEffect, useState, useSyncExternalStore } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { ConnectionSetup, type ConnectionSetupOptions, type OnboardingState } from './connection-setup.ts';

/** Holds a set-up for as long as its screen shows. The options count at the first render alone. */
export function useLlmConnectionSetup(options: Omit<ConnectionSetupOptions, 'api'>): {
  state: OnboardingState;
  setup: ConnectionSetup;
} {
  const [setup] = useState(() => new ConnectionSetup({ api: bridge(), ...options }));
  const state = useSyncExternalStore(setup.subscribe, setup.getState);
  // A sign-in must not go on behind a closed screen.
  useEffect(() => () => setup.cancelSignIn(), [setup]);
  return { state, setup };
}
