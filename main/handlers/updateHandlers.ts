/*
 * Lets the page follow, fetch and install an update of the app. The first three requests go
 * straight to the update service, while installing passes a chain of gates: the update must be
 * downloaded, no work may be running, the user must agree, and again no work may be running.
 * Whoever stops at a gate gets the current status back instead of an error.
 */
import type { MessageBoxOptions, ShellWindow } from '../../platform/index.ts';
import type { AppUpdateService } from '../updates/AppUpdateService.ts';
import type { IpcHandlers } from './IpcHandlers.ts';

interface UpdateDependencies {
  appUpdateService: AppUpdateService;
  collectUpdateInstallBlockers: () => string[];
  getMainWindow: () => ShellWindow | null;
  showMessageBox: (window: ShellWindow | null, question: MessageBoxOptions) => Promise<number>;
  /** Lets the app end without its question. */
  allowAppShutdown: () => void;
}

export function createUpdateHandlers(dependencies: UpdateDependencies): IpcHandlers<'app-update'> {
  const { appUpdateService, collectUpdateInstallBlockers, getMainWindow, showMessageBox, allowAppShutdown } =
    dependencies;

  async function showUpdateInstallBlockedDialog(runningWork: string[]): Promise<void> {
    await showMessageBox(getMainWindow(), {
      kind: 'warning',
      title: '暂时无法安装更新',
      message: 'Tovira正在处理任务',
      detail: `${runningWork.join('、')}仍在运行，请等待任务完成后再安装更新。`,
      buttons: ['我知道了'],
      defaultId: 0,
      cancelId: 0,
    });
  }

  /** Paid work must not be cut off; it may also start while the question is open. */
  async function isBlocked(): Promise<boolean> {
    // The list is taken once, so the dialog names the same work that the answer is based on.
    const runningWork = collectUpdateInstallBlockers();
    if (runningWork.length > 0) await showUpdateInstallBlockedDialog(runningWork);
    return runningWork.length > 0;
  }

  return {
    'app-update:get-status': () => appUpdateService.getStatus(),
    'app-update:check': () => appUpdateService.checkForUpdates(),
    'app-update:download': () => appUpdateService.downloadUpdate(),
    'app-update:install': async () => {
      const status = appUpdateService.getStatus();
      // The order matters: in another phase than `downloaded` the work isn't looked at, and no
      // warning appears.
      if (status.phase !== 'downloaded' || (await isBlocked())) return status;
      const answer = await showMessageBox(getMainWindow(), {
        kind: 'info',
        title: '安装Tovira更新',
        message: `准备安装Tovira ${status.availableVersion ?? '新版本'}`,
        detail: '软件将关闭并重新启动。请先确认生成任务已完成，并保存正在编辑的画布。',
        buttons: ['重启并安装', '暂不安装'],
        defaultId: 0,
        cancelId: 1,
      });
      // The answer is a button's index: 0 installs, 1 declines, and `cancelId` gives dismissal
      // that same 1. Status is read afresh, since it may have changed while the dialog was open.
      if (answer !== 0 || (await isBlocked())) return appUpdateService.getStatus();
      // Must come before the installation, which ends the app.
      allowAppShutdown();
      return appUpdateService.installUpdate();
    },
  };
}
