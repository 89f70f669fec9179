/*
 * Keeps the latest update info in state, fed by a first query, by bridge events and by manual
 * checks, and derives the returned flags from it. When a version is ready, a toast offers a
 * restart, which leads to `installUpdate`; refusing the toast stores that version as dismissed, so
 * later events don't offer it again. `offeredVersion` is shared by the whole module and tells a
 * refused toast from an accepted one, while `noticedVersion` belongs to one use of the hook and
 * prevents repeats.
 */
import type { UpdateInfo } from '@orvik/shared/protocol/areas/desktop';
import { useCallback, useEffect, useRef, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { t } from '../../ui/i18n.ts';
import { toast } from '../../ui/toast/toast.ts';
import { useServerChannels } from './channels.ts';

const READY_TOAST = 'update-ready';

/** What the toast offers until it is taken or refused. All who follow the updates in this window share it. */
let offeredVersion: string | null = null;

export interface UpdateChecker {
  updateInfo: UpdateInfo | null;
  updateAvailable: boolean;
  isDownloading: boolean;
  isReadyToInstall: boolean;
  downloadProgress: number;
  checkForUpdates: () => Promise<void>;
  installUpdate: () => Promise<void>;
}

/** Follows the application's updates and offers to restart once one is ready. */
export function useUpdateChecker(): UpdateChecker {
  const [updateInfo, setUpdateInfo] = useState<UpdateInfo | null>(null);
  const noticedVersion = useRef<string | null>(null);
  const isSupported = useServerChannels()('update:getInfo');

  const installUpdate = useCallback(async () => {
    // Must be cleared before the toast is dismissed: `onDismiss` then sees another value than its
    // version and doesn't record the accepted update as refused.
    offeredVersion = null;
    toast.dismiss(READY_TOAST);
    toast.info(t('toast.installingUpdate'), { description: t('toast.appWillRestart'), duration: 5000 });
    try {
      await bridge().installUpdate();
    } catch (error) {
      console.error('[useUpdateChecker] Install failed:', error);
      toast.failure(error, t('toast.failedToInstallUpdate'));
    }
  }, []);

  const noticeReady = useCallback(
    (version: string) => {
      // Update events can repeat for the same version; the toast is raised for the first one.
      if (noticedVersion.current === version) return;
      noticedVersion.current = version;
      offeredVersion = version;
      toast.info(t('toast.updateReady', { version }), {
        id: READY_TOAST,
        description: t('toast.restartToApply'),
        duration: 10_000,
        action: { label: t('toast.restart'), onClick: () => void installUpdate() },
        onDismiss: () => {
          // It goes too when its offer is taken.
          if (offeredVersion !== version) return;
          // Cleared before the call, so a second dismissal of this toast sends nothing.
          offeredVersion = null;
          bridge()
            .dismissUpdate(version)
            .catch((error) => console.error('[useUpdateChecker] Dismiss failed:', error));
        },
      });
    },
    [installUpdate],
  );

  useEffect(() => {
    if (!isSupported) return;
    const take = async (info: UpdateInfo) => {
      setUpdateInfo(info);
      const version = getReadyVersion(info);
      // The info is already in state by now, so a dismissed version still shows as ready to
      // install; it just raises no toast.
      if (version && (await bridge().getDismissedUpdateVersion()) !== version) noticeReady(version);
    };
    const fail = (error: unknown) => console.error('[useUpdateChecker] Failed to follow updates:', error);
    bridge().getUpdateInfo().then(take).catch(fail);
    // A progress event brings just a number, which is merged into the info already held. While
    // that is still null, the event is dropped.
    const stops = [
      bridge().onUpdateAvailable((info) => void take(info).catch(fail)),
      bridge().onUpdateDownloadProgress((downloadProgress) =>
        setUpdateInfo((info) => info && { ...info, downloadProgress }),
      ),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [isSupported, noticeReady]);

  // Unlike the events, a manual check doesn't ask for the dismissed version, so a refused update
  // is offered again. An update that is available but not yet ready gives no toast here, and the
  // up-to-date message is kept for when none is available.
  const checkForUpdates = useCallback(async () => {
    try {
      const info = await bridge().checkForUpdates();
      setUpdateInfo(info);
      const version = getReadyVersion(info);
      if (version) {
        // Whoever asks hears of it again.
        noticedVersion.current = null;
        noticeReady(version);
      } else if (!info.available) {
        const description = t('toast.versionIsLatest', { version: info.currentVersion });
        toast.success(t('toast.upToDate'), { description, duration: 3000 });
      }
    } catch (error) {
      console.error('[useUpdateChecker] Check failed:', error);
      toast.failure(error, t('toast.failedToCheckUpdates'));
    }
  }, [noticeReady]);

  return {
    updateInfo,
    updateAvailable: updateInfo?.available ?? false,
    isDownloading: updateInfo?.downloadState === 'downloading',
    isReadyToInstall: updateInfo?.downloadState === 'ready',
    downloadProgress: updateInfo?.downloadProgress ?? 0,
    checkForUpdates,
    installUpdate,
  };
}

/**
 * Null means there is nothing to offer: no update, or one whose download hasn't reached `ready`.
 */
function getReadyVersion({ available, latestVersion, downloadState }: UpdateInfo): string | null {
  return available && downloadState === 'ready' ? latestVersion : null;
}
