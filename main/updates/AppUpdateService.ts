/*
 * Leads an installed app from looking for an update to installing it, and keeps one status that
 * tells the user where this stands. The usual path is checkForUpdates, then downloadUpdate once
 * the phase is 'available', then installUpdate once it is 'downloaded'; a call in another phase
 * just returns the status. The client's promises only tell when a step has ended or failed, while
 * its events bring the outcome. Events, log lines and failures all end in updateStatus, which
 * merges them into the status and informs the listener.
 */
import { clamp } from '../../shared/clamp.ts';
import type { AppUpdateStatus } from '../../shared/records/app.ts';
import { systemClock } from '../../shared/node/systemClock.ts';

interface UpdateInfo {
  version: string;
  releaseName?: string | null;
}

interface UpdateProgress {
  percent: number;
  transferred: number;
  total: number;
  bytesPerSecond: number;
}

interface UpdateClientEvents {
  'checking-for-update': () => void;
  'update-available': (info: UpdateInfo) => void;
  'update-not-available': (info: UpdateInfo) => void;
  'download-progress': (progress: UpdateProgress) => void;
  'update-downloaded': (info: UpdateInfo) => void;
  error: (error: Error) => void;
}

type LogLevel = 'info' | 'warn' | 'error' | 'debug';

/** What an installed build brings to renew itself. */
export interface UpdateClient {
  autoDownload: boolean;
  autoInstallOnAppQuit: boolean;
  disableDifferentialDownload: boolean;
  disableWebInstaller: boolean;
  logger: Record<LogLevel, (message: unknown) => void> | null;
  /**
   * Ties the listener's parameters to the event's name, so a handler for 'download-progress' can't
   * be registered for 'update-available'.
   */
  on<Name extends keyof UpdateClientEvents>(name: Name, listener: UpdateClientEvents[Name]): unknown;
  checkForUpdates(): Promise<unknown>;
  downloadUpdate(): Promise<unknown>;
  quitAndInstall(isSilent: boolean, isForceRunAfter: boolean): void;
}

export interface AppUpdateServiceOptions {
  /** Absent in builds that cannot renew themselves. */
  updater?: UpdateClient;
  isPackaged: boolean;
  /** Updates are installed by hand. */
  manualMode: boolean;
  currentVersion: string;
  unsupportedMessage?: string;
  onStatusChange?: (status: AppUpdateStatus) => void;
  now?: () => number | Date;
}

const checkFailure = '检查更新失败，请确认网络连接后重试。';
const downloadFailure = '更新下载失败，请稍后重试。';
/**
 * The undefined values are meant: updateStatus removes such members, so spreading this into a
 * patch clears the figures of an earlier download.
 */
const noProgress = { percent: undefined, transferred: undefined, total: undefined, bytesPerSecond: undefined };
const downloadNames = {
  unknown: '正在下载更新',
  differential: '正在差分下载更新',
  full: '正在下载完整更新包',
};

/** Looks for a newer version, fetches it and installs it: each step only when it is asked for. */
export class AppUpdateService {
  readonly #updater: UpdateClient | undefined;
  readonly #onStatusChange: (status: AppUpdateStatus) => void;
  readonly #now: () => number | Date;
  #status: AppUpdateStatus;
  /**
   * Set while a step is running and null otherwise. Callers who ask again meanwhile get the same
   * promise, so the client isn't started twice.
   */
  #checkInFlight: Promise<AppUpdateStatus> | null = null;
  #downloadInFlight: Promise<AppUpdateStatus> | null = null;

  constructor(options: AppUpdateServiceOptions) {
    const { updater, isPackaged, manualMode, currentVersion, onStatusChange, now } = options;
    // Without a packaged build, or in manual mode, the client is dropped even if one was given.
    // The other methods then need to test only #updater, and no listener is ever bound.
    this.#updater = isPackaged && !manualMode ? updater : undefined;
    this.#onStatusChange = onStatusChange ?? (() => undefined);
    this.#now = now ?? systemClock.now;
    const unsupportedMessage =
      options.unsupportedMessage ??
      (manualMode
        ? 'Mac 测试版暂不支持自动更新，请从Tovira官网下载新版并手动替换应用。'
        : '开发模式不执行在线更新，请使用正式安装版验证。');
    this.#status = this.#updater
      ? { phase: 'idle', currentVersion, message: '可检查是否有新版本。' }
      : { phase: 'unsupported', currentVersion, message: unsupportedMessage };
    if (this.#updater) this.bindUpdaterEvents(this.#updater);
  }

  getStatus(): AppUpdateStatus {
    // A copy, so a caller who changes it doesn't change the status kept here.
    return { ...this.#status };
  }

  checkForUpdates(): Promise<AppUpdateStatus> {
    if (this.#checkInFlight) return this.#checkInFlight;
    // A new check would replace the phase, and with it the way to a download that is under way or
    // ready to be installed.
    if (!this.#updater || ['downloading', 'downloaded'].includes(this.#status.phase)) {
      return Promise.resolve(this.getStatus());
    }
    this.#checkInFlight = this.#check(this.#updater).finally(() => (this.#checkInFlight = null));
    return this.#checkInFlight;
  }

  downloadUpdate(): Promise<AppUpdateStatus> {
    if (this.#downloadInFlight) return this.#downloadInFlight;
    // After a failed download the phase is 'error', so another check has to find the version again
    // before a second try.
    if (!this.#updater || this.#status.phase !== 'available') return Promise.resolve(this.getStatus());
    this.#downloadInFlight = this.#download(this.#updater).finally(() => (this.#downloadInFlight = null));
    return this.#downloadInFlight;
  }

  /** Ends the app, which comes back in its new version. */
  installUpdate(): AppUpdateStatus {
    if (this.#status.phase === 'downloaded') this.#updater?.quitAndInstall(true, true);
    return this.getStatus();
  }

  async #check(updater: UpdateClient): Promise<AppUpdateStatus> {
    // The time is set as the check starts, so a failed check counts as well. Later patches don't
    // mention it and leave it in place.
    this.updateStatus({
      phase: 'checking',
      lastCheckedAt: new Date(this.#now()).toISOString(),
      message: '正在检查更新…',
    });
    try {
      // The returned value is ignored. The listeners for 'update-available' and
      // 'update-not-available' set the phase, and the status returned below has the outcome only
      // if they have run by then.
      await updater.checkForUpdates();
    } catch {
      this.setUpdateError(checkFailure);
    }
    return this.getStatus();
  }

  async #download(updater: UpdateClient): Promise<AppUpdateStatus> {
    // Clears the old figures first and then starts from zero. The phase has to be 'downloading'
    // before the client begins, because handleUpdaterLog ignores lines that come in any other
    // phase.
    this.updateStatus({
      ...noProgress,
      phase: 'downloading',
      downloadMode: 'unknown',
      percent: 0,
      transferred: 0,
      message: '正在下载更新…',
    });
    try {
      await updater.downloadUpdate();
    } catch {
      this.setUpdateError(downloadFailure);
    }
    return this.getStatus();
  }

  bindUpdaterEvents(updater: UpdateClient): void {
    // With these two off, the client neither fetches a version it has found nor installs one when
    // the app quits; both wait for the methods above.
    updater.autoDownload = false;
    updater.autoInstallOnAppQuit = false;
    updater.disableDifferentialDownload = false;
    updater.disableWebInstaller = true;
    const log =
      (level: LogLevel) =>
      (message: unknown): void =>
        this.handleUpdaterLog(level, message);
    // The client's log is read here for what its events don't tell. Only certain info and error
    // lines have an effect.
    updater.logger = { info: log('info'), warn: log('warn'), error: log('error'), debug: log('debug') };

    // A name that is missing, null or blank becomes undefined, which also removes the name of a
    // version found earlier.
    const describe = ({ version, releaseName }: UpdateInfo): Partial<AppUpdateStatus> => ({
      availableVersion: version,
      releaseName: releaseName?.trim() || undefined,
    });
    const nothingLoaded = { ...noProgress, downloadMode: undefined };
    updater.on('checking-for-update', () => this.updateStatus({ phase: 'checking', message: '正在检查更新…' }));
    updater.on('update-available', (info) => {
      const message = `发现新版本 ${info.version}，可立即下载。`;
      this.updateStatus({ ...nothingLoaded, ...describe(info), phase: 'available', message });
    });
    updater.on('update-not-available', (info) =>
      this.updateStatus({
        ...nothingLoaded,
        ...describe(info),
        phase: 'not-available',
        message: '当前已是最新版本。',
      }),
    );
    updater.on('download-progress', (progress) => this.#showProgress(progress));
    updater.on('update-downloaded', (info) => {
      const message = '更新已下载完成，重启软件即可安装。';
      this.updateStatus({ ...describe(info), phase: 'downloaded', percent: 100, message });
    });
    updater.on('error', () =>
      this.setUpdateError(this.#status.phase === 'downloading' ? downloadFailure : checkFailure),
    );
  }

  #showProgress({ percent, transferred, total, bytesPerSecond }: UpdateProgress): void {
    // A percentage that is no number counts as 0, and the rest is kept between 0 and 100. With
    // 37.6 the status holds 37.6 and the message says 38%.
    const share = clamp(Number(percent) || 0, 0, 100);
    this.updateStatus({
      phase: 'downloading',
      percent: share,
      transferred: toByteCount(transferred),
      total: toByteCount(total),
      bytesPerSecond: toByteCount(bytesPerSecond),
      message: `${downloadNames[this.#status.downloadMode ?? 'unknown']} ${Math.round(share)}%`,
    });
  }

  setUpdateError(message: string): void {
    // The version found and the download mode stay in the status; only the figures go.
    this.updateStatus({ ...noProgress, phase: 'error', message });
  }

  /** Only the client's log tells whether the whole package comes or just what has changed. */
  handleUpdaterLog(level: string, message: unknown): void {
    if (typeof message !== 'string' || this.#status.phase !== 'downloading') return;
    if (level === 'info' && message.includes('Full:') && message.includes('To download:')) {
      const share = parseDifferentialDownloadRatio(message);
      if (share === undefined) return;
      // A share of 15 means that 15% of the package is fetched, so the mode is 'differential'; at
      // 100 nothing is saved and it is 'full'. Later progress messages take their wording from
      // this mode.
      this.updateStatus(
        share < 100
          ? { downloadMode: 'differential', message: `已启用差分更新，预计下载新版本的 ${share}%。` }
          : { downloadMode: 'full', message: '本次差异较大，正在下载完整更新包。' },
      );
    }
    if (level === 'error' && message.startsWith('Cannot download differentially, fallback to full download:')) {
      // The phase stays 'downloading', because this line reports a change of method and not the
      // end of the download.
      this.updateStatus({ downloadMode: 'full', message: '差分更新不可用，已安全切换为完整更新包。' });
    }
  }

  updateStatus(patch: Partial<AppUpdateStatus>): void {
    // A member left out of the patch keeps its value, while one given as undefined is removed.
    // Required members such as phase must therefore never be patched with undefined.
    const entries = Object.entries({ ...this.#status, ...patch }).filter(([, value]) => value !== undefined);
    this.#status = Object.fromEntries(entries) as unknown as AppUpdateStatus;
    this.#onStatusChange(this.getStatus());
  }
}

export function parseDifferentialDownloadRatio(message: string): number | undefined {
  // The share has to be a whole number in brackets at the end: 'Full: 80 MB, To download: 12 MB
  // (15%)' gives 15, while '(15.5%)' or a share above 100 gives undefined and leaves the mode as
  // it was.
  const [, share] = /To download:.*\((\d+)%\)\s*$/i.exec(message) ?? [];
  return share !== undefined && Number(share) <= 100 ? Number(share) : undefined;
}

function toByteCount(value: unknown): number | undefined {
  // Zero is a valid count. Negative, infinite or non-numeric values become undefined, so the
  // figure disappears from the status.
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined;
}
