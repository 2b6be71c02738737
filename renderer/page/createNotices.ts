/*
 * Sends messages to the user in three ways: toasts and export notices are fields of the store,
 * which timers clear again, and system notifications go through the bridge, where a failure is
 * ignored. The two reminders load a protection state kept per user, have it judged, save the
 * result and only then speak up. The timers and the balance check depend on start() having been
 * called; showing a message does not.
 */
import { formatCredits } from '../../shared/creditPricing.ts';
import type { PartialImport } from '../../shared/importPictures.ts';
import type { ImageGenerationJob, VideoGenerationJob } from '../../shared/records/generation.ts';
import { getAvailablePoints } from './walletPoints.ts';
import {
  applyReminderSwitches,
  evaluateLowBalanceReminder,
  loadProtectionState,
  recordGenerationSubmission,
  saveProtectionState,
} from './generationProtection.ts';
import type { ToastTone } from '../ui/StatusToast.tsx';
import { combineStops } from '../utils/combineStops.ts';
import type { PageContext } from './PageContext.ts';
import { type NotificationCategory, notificationBody, videoOutcomeNotice } from './taskNotices.ts';

/**
 * In milliseconds, counted from the last change of the toast's key.
 */
const toastTimes: Record<ToastTone, number> = { normal: 5200, success: 4400, warn: 4400, error: 4400 };
const exportNoticeTimes = { error: 8000, success: 6200 };

export type Notices = ReturnType<typeof createNotices>;

/** Everything by which the page speaks up: toasts, notifications of the system, and reminders. */
export function createNotices({ store, bridge }: PageContext) {
  const ignore = (): void => undefined;

  // The raised key makes the same text shown twice a new toast, whose time begins anew.
  function showToast(text: string, tone: ToastTone = 'normal'): void {
    store.set(({ toast }) => ({ toast: { text, tone, key: toast.key + 1 } }));
  }

  /** Shown by the system only while the window is not in front, and only when the user wants this kind. */
  function showTaskNotification(
    category: NotificationCategory,
    id: string,
    title: string,
    body: string,
    path?: string,
  ): void {
    const { notifications } = store.get().preferences;
    if (!notifications[category]) return;
    // The path is handed on together with the user's choice about file locations, which
    // notificationBody has to respect.
    const text = notificationBody(body, notifications.showFileLocation, path);
    bridge.showSystemNotification({ id, title, body: text }).catch(ignore);
  }

  function notifyGenerationProtection(kind: string, title: string, body: string): void {
    // A window can be visible beside another program without having the focus; then the reminder
    // goes through the system. The toast shows the body alone, so the body must make sense without
    // its title.
    if (document.visibilityState === 'visible' && document.hasFocus()) {
      showToast(body, 'warn');
      return;
    }
    const user = store.get().session?.userId ?? 'anonymous';
    // The time makes each reminder's id a new one, unlike the ids of job outcomes, which stay the
    // same for the same job and status.
    const id = `generation-protection:${user}:${kind}:${Date.now()}`;
    bridge.showSystemNotification({ id, title, body }).catch(ignore);
  }

  /** Before each paid request. */
  function tickContinuousGenerationReminder(): void {
    const { session, preferences } = store.get();
    if (!session) return;
    const enabled = preferences.generation.continuousGenerationReminderEnabled;
    // The switches are applied to the saved state before this submission is recorded, so that a
    // reminder just turned on or off is judged by its present setting.
    const known = applyReminderSwitches(loadProtectionState(session.userId), preferences.generation);
    const { state, shouldNotify } = recordGenerationSubmission({ state: known, enabled });
    // Saved before the early return: the next submission builds on this state whether or not a
    // reminder is due now.
    saveProtectionState(session.userId, state);
    if (!shouldNotify) return;
    notifyGenerationProtection(
      'continuous-generation',
      '连续生成提醒',
      '你已连续提交 20 次生成任务，建议稍作休息后再继续。',
    );
  }

  // Runs whenever the user, the wallet or one of the reminder settings changes.
  function checkLowBalance(): void {
    const { session, wallet, preferences } = store.get();
    if (!session) return;
    const { lowBalanceReminderEnabled: enabled, lowBalanceThresholdPoints: thresholdPoints } = preferences.generation;
    // Saved even while the balance is unknown, so that a changed switch is kept although nothing
    // can be judged yet.
    const known = saveProtectionState(
      session.userId,
      applyReminderSwitches(loadProtectionState(session.userId), preferences.generation),
    );
    if (!wallet) return;
    const availablePoints = getAvailablePoints(wallet);
    const { state, shouldNotify } = evaluateLowBalanceReminder({
      state: known,
      enabled,
      availablePoints,
      thresholdPoints,
    });
    // The next check starts from this state, so it is kept also when there is nothing to tell.
    saveProtectionState(session.userId, state);
    if (!shouldNotify) return;
    const [available, threshold] = [availablePoints, thresholdPoints].map(formatCredits);
    notifyGenerationProtection(
      'low-balance',
      '积分余额提醒',
      `当前可用积分为 ${available}，已低于你设置的 ${threshold}。`,
    );
  }

  // Other statuses are passed over in silence. The status is part of the id, so 'image:7:partial'
  // and 'image:7:completed' are two notifications and not one.
  function notifyImageJobOutcome({ id, status, results }: ImageGenerationJob): void {
    const notify = (category: NotificationCategory, title: string, body: string, path?: string): void =>
      showTaskNotification(category, `image:${id}:${status}`, title, body, path);
    const count = results.length;
    if (status === 'completed')
      notify('imageCompleted', '图片生成完成', `已生成 ${count} 张图片。`, results[0]?.imagePath);
    if (status === 'partial') notify('failureOrPartial', '图片生成部分完成', `已生成 ${count} 张，部分任务未完成。`);
    if (status === 'failed') notify('failureOrPartial', '图片生成失败', '任务未生成可用图片。');
  }

  function notifyVideoJobOutcome({ id, status, results }: VideoGenerationJob): void {
    // videoOutcomeNotice decides which statuses are worth a notice, and under which of the user's
    // switches they fall.
    const category = videoOutcomeNotice(status)?.category;
    if (!category) return;
    const notify = (title: string, body: string, path?: string): void =>
      showTaskNotification(category, `video:${id}:${status}`, title, body, path);
    // Whatever has a category but is neither completed nor partial is told as a failure.
    if (status === 'completed') notify('视频生成完成', `已生成 ${results.length} 个视频。`, results[0]?.videoPath);
    else if (status === 'partial') notify('视频生成部分完成', '部分视频已生成，请查看任务详情。');
    else notify('视频生成失败', '视频任务未完成。');
  }

  /** Beside the toast that says what became of the pictures that could be read. */
  function tellPartialImport({ importedCount, refusedPaths, reason }: PartialImport): void {
    // With 5 pictures imported and 2 refused, the title counts the 2, the message the 5, and the
    // detail has the 2 paths, one to a line. The general hint stands in only where no reason is
    // given.
    const title = `${refusedPaths.length} 个文件未能导入`;
    const message = `其余 ${importedCount} 张图片已导入。${reason ?? '以下文件无法导入，请检查格式和大小后重新选择：'}`;
    store.set({ exportNotice: { tone: 'error', title, message, detail: refusedPaths.join('\n') } });
  }

  /** Takes notices off the screen after their time and watches the balance. Answers the function that stops it. */
  function start(): () => void {
    let toastTimer: ReturnType<typeof setTimeout> | undefined;
    let exportTimer: ReturnType<typeof setTimeout> | undefined;
    return combineStops(
      store.watch(
        ({ toast }) => [toast.key],
        () => {
          // Without this the timer of an earlier toast would take a later one off the screen too
          // soon.
          clearTimeout(toastTimer);
          const { text, tone } = store.get().toast;
          // Closing raises the key as well and so leads here again; the empty text then starts no
          // timer, which ends the round.
          if (text) toastTimer = setTimeout(closeToast, toastTimes[tone]);
        },
      ),
      store.watch(
        ({ exportNotice }) => [exportNotice],
        () => {
          clearTimeout(exportTimer);
          const notice = store.get().exportNotice;
          // The time depends on the tone, so that an error stays longer than a success.
          if (notice) exportTimer = setTimeout(closeExportNotice, exportNoticeTimes[notice.tone]);
        },
      ),
      store.watch(({ session, wallet, preferences }) => {
        const { lowBalanceReminderEnabled, continuousGenerationReminderEnabled, lowBalanceThresholdPoints } =
          preferences.generation;
        const settings = [lowBalanceReminderEnabled, continuousGenerationReminderEnabled, lowBalanceThresholdPoints];
        // The settings are spread out to be compared one by one; as a list within the list they
        // would be a new object at each look.
        return [session?.userId, wallet, ...settings];
      }, checkLowBalance),
      () => clearTimeout(toastTimer),
      () => clearTimeout(exportTimer),
    );
  }

  // Only the text goes; the tone stays, and the raised key makes the watcher clear the timer when
  // the user closes the toast early.
  const closeToast = (): void => store.set(({ toast }) => ({ toast: { ...toast, text: '', key: toast.key + 1 } }));
  const closeExportNotice = (): void => store.set({ exportNotice: null });

  return {
    showToast,
    closeToast,
    closeExportNotice,
    showTaskNotification,
    notifyGenerationProtection,
    tickContinuousGenerationReminder,
    notifyImageJobOutcome,
    notifyVideoJobOutcome,
    tellPartialImport,
    start,
  };
}
