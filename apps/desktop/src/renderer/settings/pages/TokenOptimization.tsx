/*
 * Offers a switch for rtk and shows what is known about the installed program. The switch is
 * loaded and saved through `useSetting`, apart from the status, which `check` fetches on mount and
 * whenever a button asks for it. The status decides which rows appear: one when the program isn't
 * installed, one when it is outdated, and one with the savings when there are figures.
 */
import type { RtkGain, RtkStatus } from '@orvik/shared/agent/core/rtk-detector';
import { appSettings } from '@orvik/shared/config/app-settings';
import { useCallback, useEffect, useState } from 'react';
import { openUrl } from '../../app/root/open-file.ts';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { SettingsRow, SettingsToggleRow } from '../primitives/SettingsRow.tsx';
import { SettingsCard, SettingsSection } from '../primitives/SettingsSection.tsx';
import { type Setting, useSetting } from '../use-setting.ts';

/**
 * Kept outside the component so that `useSetting` gets the same object on every render. The arrow
 * functions put off the call to `bridge()` until a value is loaded or saved.
 */
const ENABLED: Setting<boolean> = {
  initial: false,
  load: () => bridge().getRtkEnabled(),
  save: (enabled) => bridge().setRtkEnabled(enabled),
};

/** Shortens the output of commands with a program that the user installs. */
export function TokenOptimization() {
  const t = useT();
  const name = t('settings.ai.rtk.title');
  const [isEnabled, setEnabled] = useSetting(ENABLED, name);
  const [status, setStatus] = useState<RtkStatus | null>(null);
  const [gain, setGain] = useState<RtkGain | null>(null);
  const [isBusy, setBusy] = useState(false);
  // Fetches the status and then the savings, which depend on it. A failure is only logged and
  // leaves the earlier values on screen; the busy flag is cleared after the catch, so it ends in
  // both cases.
  const check = useCallback(async (forceRecheck: boolean) => {
    setBusy(true);
    try {
      const found = await bridge().getRtkStatus({ forceRecheck });
      setStatus(found);
      // Savings are asked for only when a path was found. Otherwise null removes figures left from
      // an earlier check.
      setGain(found.path ? await bridge().getRtkGain() : null);
    } catch (error) {
      console.error('[Settings] Failed to check rtk:', error);
    }
    setBusy(false);
  }, []);
  // `void` matters here: React would take a returned promise for a cleanup function. `check` keeps
  // its identity, so the effect doesn't run again after each render.
  useEffect(() => void check(false), [check]);

  // Shared by the rows for a missing and an outdated program. It passes true to force a new look,
  // unlike the first check and the refresh of the savings.
  const recheck = (
    <Button isLoading={isBusy} onClick={() => void check(true)}>
      {t('settings.ai.rtk.recheck')}
    </Button>
  );
  return (
    <SettingsSection title={name}>
      <SettingsCard>
        <SettingsToggleRow
          label={name}
          description={t('settings.ai.rtk.description')}
          checked={isEnabled}
          onCheckedChange={setEnabled}
        />
        {status && !status.installed && (
          <SettingsRow label={t('settings.ai.rtk.notInstalledDesc')} action={recheck}>
            <Button onClick={() => void openUrl(appSettings.rtkPage)}>{t('settings.ai.rtk.getRtk')}</Button>
          </SettingsRow>
        )}
        {status?.outdated && (
          <SettingsRow
            label={t('settings.ai.rtk.outdated', { version: status.version ?? '?' })}
            description={t('settings.ai.rtk.outdatedDesc', { min: status.minSafeVersion })}
            action={recheck}
          />
        )}
        {gain && (
          <SettingsRow
            label={t('settings.ai.rtk.gainSummary', {
              saved: gain.totalSaved.toLocaleString(),
              count: gain.totalCommands,
              pct: Math.round(gain.avgSavingsPct),
            })}
          >
            <Button isLoading={isBusy} onClick={() => void check(false)}>
              {t('settings.ai.rtk.gainRefresh')}
            </Button>
          </SettingsRow>
        )}
      </SettingsCard>
    </SettingsSection>
  );
}
