/*
 * Starts the update check if the preference allows it, and raises a toast and a system
 * notification when an update has been downloaded. The preference is watched, so switching it on
 * later can still start the check.
 */
import { combineStops } from '../utils/combineStops.ts';
import type { PageCore } from '../page/createPageCore.ts';
import { startupUpdateCheckOnce } from '../page/taskNotices.ts';

/** Looks for a new version when the app starts, and tells when one is ready. */
export function createUpdateNotices({ store, bridge, notices: { showToast } }: PageCore) {
  function checkForUpdateOnce(): void {
    // The preference is asked first: while it is off, startupUpdateCheckOnce is not called and its
    // one chance is not used up.
    if (!store.get().preferences.updates.autoCheckOnStartup || !startupUpdateCheckOnce()) return;
    bridge.checkForAppUpdate().catch(() => undefined);
  }

  function start(): () => void {
    return combineStops(
      bridge.onAppUpdateStatusChanged(({ phase, availableVersion, currentVersion }) => {
        if (phase !== 'downloaded' || !store.get().preferences.updates.notifyWhenDownloaded) return;
        showToast('新版本已下载，可在“更新与帮助”中重启并安装。', 'success');
        const id = `update:${availableVersion ?? currentVersion}:downloaded`;
        const body = '新版本已准备好，你可以在“更新与帮助”中选择重启并安装。';
        bridge.showSystemNotification({ id, title: '更新已下载', body }).catch(() => undefined);
      }),
      store.watch(({ preferences }) => [preferences.updates.autoCheckOnStartup], checkForUpdateOnce, true),
    );
  }

  return { start };
}
