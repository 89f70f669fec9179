import { useCallback, useEffect, useRef, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';

/**
 * What the server keeps under one name, such as the list of labels, and a function that asks for it anew. Follows the
 * changes that it announces. `load` and `listen` must stay the same functions.
 */
export function useServerValue<Value>(
  initial: Value,
  load: () => Promise<Value>,
  listen?: (reload: () => void) => () => void,
): [Value, () => Promise<void>] {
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
  return [value, reload];
}
