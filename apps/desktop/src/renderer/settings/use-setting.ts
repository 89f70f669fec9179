import { useCallback, useEffect, useState } from 'react';
import { t } from '../ui/i18n.ts';
import { toast } from '../ui/toast/toast.ts';

/** A value that the application keeps. */
export interface Setting<Value> {
  /** Shows until the stored value is there, and when it can't be read. */
  initial: Value;
  load: () => Promise<Value>;
  save: (value: Value) => Promise<unknown>;
}

/** What settings held when a page last showed them: it opens with them, and no switch moves by itself. */
const known = new Map<unknown, unknown>();

/** Reads a setting, and changes it on the screen first. The setting must stay the same object. */
export function useSetting<Value>(setting: Setting<Value>, name: string): [Value, (value: Value) => void] {
  // The entry was made with this setting's value.
  const [value, setValue] = useState(() => (known.has(setting) ? (known.get(setting) as Value) : setting.initial));
  const show = useCallback(
    (next: Value) => {
      known.set(setting, next);
      setValue(next);
    },
    [setting],
  );
  useEffect(() => {
    let isCurrent = true;
    setting.load().then(
      (loaded) => isCurrent && show(loaded),
      (error) => console.error(`Failed to load the setting "${name}":`, error),
    );
    return () => {
      isCurrent = false;
    };
  }, [setting, name, show]);
  const change = (next: Value) => {
    show(next);
    setting.save(next).catch((error) => {
      show(value);
      reportFailedSave(name, error);
    });
  };
  return [value, change];
}

export function reportFailedSave(setting: string, error: unknown): void {
  console.error(`Failed to save the setting "${setting}":`, error);
  toast.failure(error, t('toast.failedToSaveSetting', { setting }));
}
