import { type Dispatch, type SetStateAction, useCallback, useEffect, useRef, useState } from 'react';
import { bridge } from './bridge.ts';

/**
 * What the server keeps under one name, such as the list of labels, and functions that ask for it anew and that show a
 * change before the server has it. Follows the changes that it announces. `load` and `listen` must stay the same
 * functions.
 */
export function useServerValue<Value>(
  initial: Value,
  load: () => Promise<Value>,
  listen?: (reload: () => void) => () => void,
): [Value, reload: () => Promise<void>, show: Dispatch<SetStateAction<Value>>] {
  const [value, setValue] = useState(initial);
  const requests = useRef(0);
  const reload = useCallback(async () => {
    requests.current += 1;
    const request = requests.current;
    try {
      const loaded = await load();
      // A later answer is newer.
      if (request === requests.current) setValue(loaded);
    } catch (error) {
      console.error('[App] Failed to load what the window shows:', error);
    }
  }, [load]);
  useEffect(() => {
    void reload();
    const listeners = [listen?.(reload), bridge().onReconnected((isStale) => isStale && void reload())];
    return () => {
      requests.current += 1;
      for (const stop of listeners) stop?.();
    };
  }, [reload, listen]);
  return [value, reload, setValue];
}
