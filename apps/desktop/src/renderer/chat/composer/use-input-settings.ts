/*
 * Reads three writing preferences over the bridge once, when the component mounts, and gives out
 * defaults until they are there.
 */
import type { SendMessageKey } from '@orvik/shared/config/stored-config';
import { useEffect, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';

export interface InputSettings {
  sendKey: SendMessageKey;
  spellCheck: boolean;
  autoCapitalize: boolean;
}

const DEFAULTS: InputSettings = { sendKey: 'enter', spellCheck: false, autoCapitalize: true };

/** How the user wants to write; read when the composer appears. */
export function useInputSettings(): InputSettings {
  const [settings, setSettings] = useState(DEFAULTS);
  useEffect(() => {
    const api = bridge();
    // All or nothing: if one of the three can't be read, the others aren't applied either, and the
    // defaults stay.
    Promise.all([api.getSendMessageKey(), api.getSpellCheck(), api.getAutoCapitalisation()]).then(
      ([sendKey, spellCheck, autoCapitalize]) => setSettings({ sendKey, spellCheck, autoCapitalize }),
      (error) => console.error('[Composer] Failed to read the input settings:', error),
    );
  }, []);
  return settings;
}
