/*
 * Gives components the options of one session and merges changes into the stored map. The hook
 * reads from the shell and hands each change to it as a partial, while storeSessionOptions writes
 * such a partial to the atom. Without an entry, both start from the same defaults.
 */
import type { Getter, Setter } from 'jotai';
import { useMemo } from 'react';
import { sessionOptionsAtom } from './atoms.ts';
import { useAppShell } from './shell-context.ts';
import type { SessionOptions, WindowSession } from './types.ts';

export const DEFAULT_SESSION_OPTIONS: SessionOptions = { permissionMode: 'ask' };

export interface SessionOptionsAccess {
  options: SessionOptions;
  setOption<Key extends keyof SessionOptions>(key: Key, value: SessionOptions[Key]): void;
  setOptions(change: Partial<SessionOptions>): void;
  setPermissionMode(mode: SessionOptions['permissionMode']): void;
  isSafeModeActive: boolean;
}

/** What the composer of a session shows and changes. */
export function useSessionOptions(sessionId: string): SessionOptionsAccess {
  const shell = useAppShell();
  // The shared default object keeps its identity between renders, so the memo below holds. Outside
  // the shell the setters do nothing.
  const options = shell?.sessionOptions.get(sessionId) ?? DEFAULT_SESSION_OPTIONS;
  const onChange = shell?.onSessionOptionsChange;
  return useMemo(() => {
    const setOptions = (change: Partial<SessionOptions>) => onChange?.(sessionId, change);
    return {
      options,
      setOption: (key, value) => setOptions({ [key]: value }),
      setOptions,
      setPermissionMode: (permissionMode) => setOptions({ permissionMode }),
      isSafeModeActive: options.permissionMode === 'safe',
    };
  }, [options, onChange, sessionId]);
}

export function toSessionOptions({ permissionMode, thinkingLevel }: WindowSession): SessionOptions {
  return { permissionMode: permissionMode ?? DEFAULT_SESSION_OPTIONS.permissionMode, thinkingLevel };
}

export function storeSessionOptions(
  get: Getter,
  set: Setter,
  sessionId: string,
  change: Partial<SessionOptions>,
): void {
  const all = get(sessionOptionsAtom);
  // A new map lets jotai see the change. Setting only thinkingLevel on a session without an entry
  // also stores the mode ask.
  set(
    sessionOptionsAtom,
    new Map(all).set(sessionId, { ...(all.get(sessionId) ?? DEFAULT_SESSION_OPTIONS), ...change }),
  );
}
