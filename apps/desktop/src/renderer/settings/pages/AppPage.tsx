/*
 * Renders the settings of the application as a whole: notifications, keeping the computer awake,
 * the network proxy, and the version with its updates. The first three appear only if the server
 * offers the matching channel, and they read and write through settings declared as constants. The
 * proxy fields differ in that they collect typed text in a draft and save it when a field loses
 * focus. The update section takes its data from the update checker instead.
 */
import type { NetworkProxySettings } from '@orvik/shared/config/stored-config';
import { useState } from 'react';
import { useServerChannels } from '../../app/shell/channels.ts';
import { useUpdateChecker } from '../../app/shell/use-update-checker.ts';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { SettingsInputRow } from '../primitives/SettingsInput.tsx';
import { SettingsRow, SettingsToggleRow } from '../primitives/SettingsRow.tsx';
import { SettingsCard, SettingsSection } from '../primitives/SettingsSection.tsx';
import { type Setting, useSetting } from '../use-setting.ts';

const NOTIFICATIONS: Setting<boolean> = {
  initial: true,
  load: () => bridge().getNotificationsEnabled(),
  save: (enabled) => bridge().setNotificationsEnabled(enabled),
};
const KEEP_AWAKE: Setting<boolean> = {
  initial: false,
  load: () => bridge().getKeepAwakeWhileRunning(),
  save: (enabled) => bridge().setKeepAwakeWhileRunning(enabled),
};
/**
 * All proxy fields are stored as one object, so every save has to pass the complete settings and
 * not just the field that changed.
 */
const PROXY: Setting<NetworkProxySettings> = {
  initial: { enabled: false },
  // Where nothing is stored yet the proxy counts as switched off, so the section can read its
  // fields without a test for null.
  load: async () => (await bridge().getNetworkProxySettings()) ?? { enabled: false },
  save: (settings) => bridge().setNetworkProxySettings(settings),
};

/** What concerns the application as a whole. A server without windows has less of it. */
export function AppPage() {
  // A section is left out when the server lacks the channel, as its switch would have nothing to
  // act on.
  const hasChannel = useServerChannels();
  return (
    <>
      {hasChannel('notification:setEnabled') && <Notifications />}
      {hasChannel('power:setKeepAwake') && <Power />}
      {hasChannel('settings:setNetworkProxy') && <Network />}
      <About />
    </>
  );
}

function Notifications() {
  const t = useT();
  const name = t('settings.app.notifications');
  const [isEnabled, setEnabled] = useSetting(NOTIFICATIONS, name);
  return (
    <SettingsSection title={name}>
      <SettingsCard>
        <SettingsToggleRow
          label={name}
          description={t('settings.app.notificationsDesc')}
          checked={isEnabled}
          onCheckedChange={setEnabled}
        />
      </SettingsCard>
    </SettingsSection>
  );
}

function Power() {
  const t = useT();
  const name = t('settings.app.keepAwake');
  const [isEnabled, setEnabled] = useSetting(KEEP_AWAKE, name);
  return (
    <SettingsSection title={t('settings.app.power')}>
      <SettingsCard>
        <SettingsToggleRow
          label={name}
          description={t('settings.app.keepAwakeDesc')}
          checked={isEnabled}
          onCheckedChange={setEnabled}
        />
      </SettingsCard>
    </SettingsSection>
  );
}

/**
 * Lays the unsaved draft over the stored settings. The switch saves the draft along with its own
 * new value, so text typed just before isn't lost; the fields themselves show only while the proxy
 * is on.
 */
function Network() {
  const t = useT();
  const [proxy, saveProxy] = useSetting(PROXY, t('settings.app.network'));
  /** Typed and not saved yet: every save makes new connections. */
  const [draft, setDraft] = useState<Partial<NetworkProxySettings>>({});
  const save = () => {
    // An empty draft means that nobody typed: tabbing through the fields must not save, as that
    // would make new connections for nothing.
    if (Object.keys(draft).length > 0) saveProxy({ ...proxy, ...draft });
    // From here on the fields show the stored settings again.
    setDraft({});
  };
  // Gives the three text fields the same behaviour; the key says which part of the settings a
  // field edits.
  const field = (key: 'httpProxy' | 'httpsProxy' | 'noProxy') => ({
    value: draft[key] ?? proxy[key] ?? '',
    // Other keys of the draft are kept, so edits that wait for a save don't displace each other.
    onChange: (value: string) => setDraft({ ...draft, [key]: value }),
    onBlur: save,
  });
  return (
    <SettingsSection title={t('settings.app.network')}>
      <SettingsCard>
        <SettingsToggleRow
          label={t('settings.app.useProxy')}
          description={t('settings.app.useProxyDesc')}
          checked={proxy.enabled}
          onCheckedChange={(enabled) => saveProxy({ ...proxy, ...draft, enabled })}
        />
        {proxy.enabled && (
          <>
            <SettingsInputRow
              label={t('settings.app.httpProxy')}
              placeholder="http://host:port"
              {...field('httpProxy')}
            />
            <SettingsInputRow
              label={t('settings.app.httpsProxy')}
              placeholder="http://host:port"
              {...field('httpsProxy')}
            />
            <SettingsInputRow
              label={t('settings.app.bypassProxy')}
              description={t('settings.app.bypassProxyDesc')}
              placeholder="localhost, *.example.com"
              {...field('noProxy')}
            />
          </>
        )}
      </SettingsCard>
    </SettingsSection>
  );
}

/**
 * Shows the running version and below it one of two rows: the restart button once an update is
 * ready, otherwise the button to check, which is disabled during a download.
 */
function About() {
  const t = useT();
  const { updateInfo, isDownloading, isReadyToInstall, downloadProgress, ...updates } = useUpdateChecker();
  const [isChecking, setChecking] = useState(false);
  // Until the version is known there is no section at all. The return comes after the hooks, which
  // have to run on every render.
  if (!updateInfo) return null;
  const { currentVersion } = updateInfo;
  // The version named in the update texts. It falls back to the running one while no newer version
  // is known.
  const version = updateInfo.latestVersion ?? currentVersion;
  // The button shows that it is busy until the checker has answered; this flag is separate from
  // the one for the download.
  const check = async () => {
    setChecking(true);
    await updates.checkForUpdates();
    setChecking(false);
  };
  return (
    <SettingsSection title={t('settings.about.title')}>
      <SettingsCard>
        <SettingsRow label={t('settings.about.version')}>
          <span className="text-tertiary tabular-nums select-text">{currentVersion}</span>
        </SettingsRow>
        {isReadyToInstall ? (
          <SettingsRow label={t('settings.about.updateReady')}>
            <Button variant="primary" onClick={() => void updates.installUpdate()}>
              {t('settings.about.restartToUpdate', { version })}
            </Button>
          </SettingsRow>
        ) : (
          <SettingsRow
            label={t('settings.about.checkForUpdates')}
            description={
              isDownloading && t('settings.about.downloading', { version, percent: Math.round(downloadProgress) })
            }
          >
            <Button isLoading={isChecking} disabled={isDownloading} onClick={() => void check()}>
              {t(isChecking ? 'common.checking' : 'settings.about.checkNow')}
            </Button>
          </SettingsRow>
        )}
      </SettingsCard>
    </SettingsSection>
  );
}
