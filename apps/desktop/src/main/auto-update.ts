import { join } from 'node:path';
import type { ShellHost } from '@orvik/desktop-shell/shell-host';
import { appSettings } from '@orvik/shared/config/app-settings';
import { clearDismissedUpdateVersion } from '@orvik/shared/config/settings';
import type { UpdateInfo } from '@orvik/shared/protocol/areas/desktop';
import type { EventSink } from '@orvik/shared/protocol/rpc';
import { messageOf } from '@orvik/shared/utils/errors';
import { APP_VERSION } from '@orvik/shared/version';
import { autoUpdateLog, mainLog } from './logger.ts';
import { type Release, SignedFileFeed, type UpdateFeed } from './update-feed.ts';

export interface AutoUpdaterOptions {
  shell: ShellHost;
  push: EventSink;
  /** Null keeps the updater off; {@link openUpdateFeed} gives the one that is configured. */
  feed: UpdateFeed | null;
  /** An update can be installed from now on. */
  onReady(): void;
  /** Saves the windows' places and runs the clean-up of a quit. */
  prepareToEnd(): Promise<void>;
  /** The installer did not start, after the clean-up: the application can only start anew. */
  onInstallFailed(): Promise<void>;
}

/** The feed that the maker has set, when the user has switched updates on. */
export function openUpdateFeed(shell: ShellHost): UpdateFeed | null {
  const { updateFeed } = appSettings;
  if (process.env.QUENLOW_ENABLE_UPDATER === '1' && updateFeed) {
    return new SignedFileFeed({ ...updateFeed, folder: join(shell.folders.cache, 'pending-update') });
  }
  mainLog.info('[auto-update] Disabled until a trusted Quenlow update feed is configured');
  return null;
}

/** Looks for a newer release, downloads it in the background, and installs it when the user wants or quits. */
export class AutoUpdater {
  readonly #options: AutoUpdaterOptions;
  readonly #downloads = new AbortController();
  #info: UpdateInfo = {
    available: false,
    currentVersion: APP_VERSION,
    latestVersion: null,
    downloadState: 'idle',
    downloadProgress: 0,
  };
  #release: Release | null = null;
  #check: Promise<void> | null = null;

  constructor(options: AutoUpdaterOptions) {
    this.#options = options;
  }

  getInfo(): UpdateInfo {
    return { ...this.#info };
  }

  /** The application is about to end for an update. */
  get isUpdating(): boolean {
    return this.#info.downloadState === 'installing';
  }

  /** Starts the download of a newer release; answers what is known then, also after a failure. */
  async check(): Promise<UpdateInfo> {
    const { feed } = this.#options;
    const isBusy = this.isUpdating || this.#info.downloadState === 'downloading';
    if (feed && !isBusy) {
      this.#check ??= this.#checkFeed(feed).finally(() => {
        this.#check = null;
      });
      await this.#check;
    }
    return this.getInfo();
  }

  async #checkFeed(feed: UpdateFeed): Promise<void> {
    mainLog.info('[auto-update] Checking for updates...');
    try {
      const release = await feed.getLatest();
      const latestVersion = release.version;
      if (APP_VERSION.localeCompare(latestVersion, 'en', { numeric: true }) >= 0) {
        this.#change({ available: false, latestVersion, downloadState: 'idle' });
        return;
      }
      autoUpdateLog.info(`Update available: ${APP_VERSION} → ${latestVersion}`);
      this.#release = release;
      if (await feed.isDownloaded(release)) {
        this.#becomeReady(latestVersion);
      } else {
        this.#change({ available: true, latestVersion, downloadState: 'downloading', downloadProgress: 0 });
        void this.#download(feed, release);
      }
    } catch (error) {
      this.#fail('Update check failed', error);
    }
  }

  async #download(feed: UpdateFeed, release: Release): Promise<void> {
    const tellProgress = (progress: number) => {
      const percent = Math.round(progress);
      if (percent === this.#info.downloadProgress) return;
      this.#info.downloadProgress = percent;
      this.#options.push('update:downloadProgress', { to: 'all' }, percent);
    };
    try {
      await feed.download(release, tellProgress, this.#downloads.signal);
      autoUpdateLog.info(`Update downloaded: v${release.version}`);
      this.#becomeReady(release.version);
    } catch (error) {
      if (!this.#downloads.signal.aborted) this.#fail('Update download failed', error);
    }
  }

  /** Ends the application; the installer starts it again. */
  async install(): Promise<void> {
    const { feed, shell, prepareToEnd, onInstallFailed } = this.#options;
    if (!feed) throw new Error('Auto-update is disabled until a trusted Quenlow update feed is configured');
    if (this.#info.downloadState !== 'ready' || !this.#release) throw new Error('No update ready to install');
    autoUpdateLog.info('Installing update and restarting...');
    this.#change({ downloadState: 'installing' });
    clearDismissedUpdateVersion();
    await prepareToEnd().catch((error: unknown) => autoUpdateLog.error('Clean-up before the update failed', error));
    try {
      await feed.install(this.#release, 'restart');
    } catch (error) {
      this.#fail('The installer did not start', error);
      await onInstallFailed();
      throw error;
    }
    await shell.exit(0);
  }

  /** For the end of a quit that is no restart: installs what is ready. */
  async installOnQuit(): Promise<void> {
    const { feed } = this.#options;
    if (!feed || this.#info.downloadState !== 'ready' || !this.#release) return;
    try {
      await feed.install(this.#release, 'stay-closed');
    } catch (error) {
      autoUpdateLog.error('The installer did not start', error);
    }
  }

  dispose(): void {
    this.#downloads.abort();
  }

  #becomeReady(latestVersion: string): void {
    this.#change({ available: true, latestVersion, downloadState: 'ready', downloadProgress: 100 });
    this.#options.onReady();
  }

  #fail(what: string, error: unknown): void {
    autoUpdateLog.error(what, error);
    this.#change({ downloadState: 'error', error: messageOf(error) });
  }

  #change(change: Partial<UpdateInfo>): void {
    const { error: _outdated, ...info } = this.#info;
    this.#info = { ...info, ...change };
    this.#options.push('update:available', { to: 'all' }, this.getInfo());
  }
}
