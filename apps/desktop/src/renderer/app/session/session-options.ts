import { useMemo } from 'react';
import { useAppShell } from './shell-context.ts';
import type { SessionOptions } from './types.ts';

/** @contract */
export const DEFAULT_SESSION_OPTIONS: SessionOptions = { permissionMode: 'ask' };

export interface SessionOptionsAccess {
  options: SessionOptions;
  setOption<Key extends keyof SessionOptions>(key: Key, value: SessionOptions[Key]): void;
  setOptions(change: Partial<SessionOptions>): void;
  setPermissionMode(mode: SessionOptions['permissionMode']): void;
  isSafeModeActive: boolean;
}

/** What the composer of a session shows and changes. @contract */
export function useSessionOptions(sessionId: string): SessionOptionsAccess {
  const shell = useAppShell();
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
