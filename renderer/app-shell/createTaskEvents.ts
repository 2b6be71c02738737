/*
 * Turns the bridge's events about image jobs, videos, outpaint tasks and received works into store
 * updates, toasts, system notifications and background refreshes. Progress that passes
 * isUntrackedTerminalProgress is not announced from the event itself: a delayed check reads the
 * history and announces the end recorded there. Outpaint tasks are announced straight from their
 * record, once it has passed a check of the user and of its age. Sets of ends already told keep
 * repeated events quiet. Nothing listens until start is called, and the function it returns ends
 * the subscriptions and the pending timers.
 */
import type { GenerationJob, VideoProgress } from '../../shared/records/generation.ts';
import type { AiRatioAdaptationTask } from '../../shared/records/images.ts';
import { type ImageGeneration, imageJobOutcomeText } from '../workspaces/createImageGeneration.ts';
import type { VideoGeneration } from '../workspaces/createVideoGeneration.ts';
import { isActiveJob, isImageJob, isStoppingJob, isVideoJob } from '../works/jobRecords.ts';
import { ratioAdaptationKey } from '../works/workspaceValues.ts';
import type { ToastTone } from '../ui/StatusToast.tsx';
import { combineStops } from '../utils/combineStops.ts';
import { errorMessage } from '../utils/errorMessage.ts';
import type { PageCore } from '../page/createPageCore.ts';
import { describeDivision } from '../page/describeDivision.ts';
import { announceReceivedWorks } from '../page/receivedWorks.ts';
import {
  collectTerminalFingerprints,
  isNewerTaskRecord,
  isUntrackedTerminalProgress,
  terminalTaskFingerprint,
  videoOutcomeNotice,
} from '../page/taskNotices.ts';
import { uiTexts } from '../ui/uiTexts.ts';

/**
 * Milliseconds, counted from the last report that asked for a check, since a new one restarts the
 * wait.
 */
const jobCheckDelay = 600;
const videoRefreshDelay = 250;
const unfinishedStatuses: readonly string[] = ['queued', 'running'];
/**
 * Keyed by job status. The lookup in scheduleVideoJobCheck asserts that an entry exists, so a
 * status to which videoOutcomeNotice gives a tone needs a text here.
 */
const videoNotices: Record<string, string> = {
  completed: uiTexts.videoComplete,
  partial: '视频已生成，但包含部分警告。',
  failed: uiTexts.videoFailed,
};

/** Listens to what the main process reports of jobs and tasks, also of those that this page did not start. */
export function createTaskEvents(
  { store, bridge, notices, status: { refreshInBackground, loadHistory } }: PageCore,
  imageGeneration: ImageGeneration,
  videoGeneration: VideoGeneration,
) {
  const { showToast, showTaskNotification, tellPartialImport, notifyImageJobOutcome, notifyVideoJobOutcome } = notices;
  /** Ends that have been announced; each is announced once. */
  const announced = new Set<string>();
  // Keyed by job id, so that a new report postpones only the check of its own job. An entry is
  // removed as soon as its check begins.
  const checkTimers = new Map<string, ReturnType<typeof setTimeout>>();
  let refreshTimer: ReturnType<typeof setTimeout> | undefined;

  /** Reports of one job come in bursts; the history knows how it ended. */
  function scheduleJobCheck<Job extends GenerationJob>(
    jobId: string,
    isWanted: (job: GenerationJob) => job is Job,
    announce: (job: Job, tone: ToastTone) => void,
  ): void {
    // The first report of a job finds no timer here, and clearTimeout ignores undefined.
    clearTimeout(checkTimers.get(jobId));
    const check = async (): Promise<void> => {
      checkTimers.delete(jobId);
      // A failed read counts as an empty history: the job is not found and its end is not marked,
      // so a later report can still lead to the announcement.
      const jobs: GenerationJob[] = await bridge.listHistory('without-prompts').catch(() => []);
      const job = jobs.filter(isWanted).find(({ id }) => id === jobId);
      const tone = job && videoOutcomeNotice(job.status)?.tone;
      // The update time is part of the key, so a job that ends a second time is told again:
      // j1:failed:10 and j1:failed:20 are two ends.
      const end = `${jobId}:${job?.status}:${job?.updatedAt}`;
      // A job that the history still holds as active is left unmarked; it takes another report to
      // schedule a new check.
      if (!job || isActiveJob(job) || announced.has(end)) return;
      announced.add(end);
      if (tone) announce(job, tone); // one that was stopped may have made something all the same
      refreshInBackground();
    };
    checkTimers.set(
      jobId,
      setTimeout(() => void check(), jobCheckDelay),
    );
  }

  const scheduleImageJobCheck = (jobId: string): void =>
    scheduleJobCheck(jobId, isImageJob, (job, tone) => {
      showToast(imageJobOutcomeText(job), tone);
      notifyImageJobOutcome(job);
    });
  const scheduleVideoJobCheck = (jobId: string): void =>
    scheduleJobCheck(jobId, isVideoJob, (job, tone) => {
      showToast(videoNotices[job.status]!, tone);
      notifyVideoJobOutcome(job);
    });

  const followed = new Set<string>();

  /** From the first report on the history follows the job, and tells when the cloud has taken it. */
  function followJob({ jobId, status }: VideoProgress): void {
    // A queued report loads nothing. The id is kept from the first running report on, so the many
    // that follow do not load the history again.
    if (status !== 'running' || followed.has(jobId)) return;
    followed.add(jobId);
    loadHistory().catch(() => undefined);
  }

  function handleVideoProgress(progress: VideoProgress): void {
    const { requestId, status, jobId } = progress;
    const currentRequestId = store.get().currentVideoRequestId;
    // A report with a request id must match the one in the store, and one without counts as
    // current only while the store holds none. With r1 in the store, a report for r2 or one
    // without an id leaves the fields of the current job alone.
    const isCurrent = requestId ? requestId === currentRequestId : !currentRequestId;
    store.set({ videoProgress: progress });
    followJob(progress);
    videoGeneration.attachProgress(progress);
    if (unfinishedStatuses.includes(status)) {
      // One that was stopped, and goes on for as long as the cloud refuses that, holds up no other.
      const isStopping = !requestId && store.get().historyJobs.some((job) => job.id === jobId && isStoppingJob(job));
      // The request id stays in the store here, because the reports still to come are matched
      // against it; the branch for ended jobs below clears it.
      if (isCurrent) store.set({ currentVideoJobId: isStopping ? null : jobId, isGeneratingVideo: !isStopping });
      return;
    }
    if (isCurrent) store.set({ currentVideoJobId: null, currentVideoRequestId: null, isGeneratingVideo: false });
    if (isUntrackedTerminalProgress(progress)) scheduleVideoJobCheck(jobId);
    else if (status === 'canceled' && !requestId) showToast(uiTexts.canceled);
    clearTimeout(refreshTimer);
    // Ends that follow each other within 250 ms share one refresh, which runs after the last of
    // them.
    refreshTimer = setTimeout(refreshInBackground, videoRefreshDelay);
  }

  const announcedTasks = new Set<string>();
  // The newest record seen for each source image and ratio; emptied together with announcedTasks
  // when the user changes.
  const knownTasks = new Map<string, AiRatioAdaptationTask>();

  // Completed and failed tasks get a toast and a system notification. Whatever other final status
  // arrives is told as canceled, with a toast alone.
  function announceOutpaint(task: AiRatioAdaptationTask, fingerprint: string): void {
    const id = `ai-ratio:${fingerprint}`;
    const { targetAspectRatio: ratio, errorMessage: reason, derivative } = task;
    if (task.status === 'completed') {
      showToast(`AI 扩图已完成并适配为 ${ratio}，实际扣除 ${task.chargedPoints} 积分。`, 'success');
      const path = derivative?.sourceImagePath;
      showTaskNotification('imageCompleted', id, 'AI 扩图完成', `图片已适配为 ${ratio}。`, path);
    } else if (task.status === 'failed') {
      showToast(reason ?? 'AI 扩图失败，可在比例设置中重试。', 'error');
      const body = reason ?? 'AI 扩图未完成，可返回比例设置重试。';
      showTaskNotification('failureOrPartial', id, 'AI 扩图失败', body);
    } else {
      showToast('AI 扩图任务已取消。', 'warn');
    }
    refreshInBackground();
  }

  function handleOutpaintTask(task: AiRatioAdaptationTask, { isAnnounced = true } = {}): void {
    // Drops the tasks of another account, and also those that arrive while nobody is signed in.
    if (task.userId !== store.get().session?.userId) return;
    const key = ratioAdaptationKey(task.sourceImagePath, task.targetAspectRatio, 'ai-outpaint');
    // Events and the list read at sign-in can arrive in either order, so a record that is not
    // newer is dropped before it can bring back an older state.
    if (!isNewerTaskRecord(knownTasks.get(key), task)) return;
    knownTasks.set(key, task);
    const { derivative } = task;
    // The store's task is compared separately from knownTasks, so a newer one already held there
    // is kept, while the image of a completed task is entered either way.
    store.set(({ outpaintTasks, ratioAdaptedImages }) => ({
      outpaintTasks: isNewerTaskRecord(outpaintTasks[key], task) ? { ...outpaintTasks, [key]: task } : outpaintTasks,
      ratioAdaptedImages:
        task.status === 'completed' && derivative ? { ...ratioAdaptedImages, [key]: derivative } : ratioAdaptedImages,
    }));
    const fingerprint = terminalTaskFingerprint(task);
    // A final task whose stop is still open is not marked, so a newer record without that flag can
    // still be announced.
    if (!fingerprint || task.isStopOpen || announcedTasks.has(fingerprint)) return;
    // Marked even when nothing is shown, so that a later event about the same end stays quiet too.
    announcedTasks.add(fingerprint);
    if (isAnnounced) announceOutpaint(task, fingerprint);
  }

  /** What ended while the page was closed is taken over without a word. */
  async function loadOutpaintTasks(userId: string): Promise<void> {
    const isCurrent = (): boolean => store.get().session?.userId === userId;
    try {
      const tasks = (await bridge.listAiRatioAdaptationTasks()).filter((task) => task.userId === userId);
      // A list that arrives after the user has changed is dropped, since both collections then
      // serve the next user.
      if (!isCurrent()) return;
      for (const fingerprint of collectTerminalFingerprints(tasks)) announcedTasks.add(fingerprint);
      for (const task of tasks) handleOutpaintTask(task, { isAnnounced: false });
    } catch (error) {
      if (isCurrent()) showToast(errorMessage(error, '无法恢复 AI 扩图任务。'), 'warn');
    }
  }

  /** Of canvases that were saved here, but not yet in the cloud when the other computer's changes arrived. */
  async function tellOfCopies(copyIds: Readonly<Record<string, string>>): Promise<void> {
    // Each pair holds the id of a canvas and the id of its copy. Without pairs the projects are
    // not read at all, and a pair of which either title cannot be found is passed over.
    const copies = Object.entries(copyIds);
    const canvases = copies.length > 0 ? await bridge.listCanvasProjects().catch(() => []) : [];
    const findTitle = (id: string): string | undefined => canvases.find((canvas) => canvas.id === id)?.title;
    for (const [title, copyTitle] of copies.map((ids) => ids.map(findTitle))) {
      if (title && copyTitle) showToast(describeDivision(title, copyTitle));
    }
  }

  function start(): () => void {
    return combineStops(
      bridge.onGenerationProgress((progress) => {
        // Two other kinds of message come through the same event and are recognized by their
        // property. Both return early, so only job progress reaches the lines below.
        if ('receivedIds' in progress) {
          announceReceivedWorks(progress.receivedIds, progress.copyIds);
          void tellOfCopies(progress.copyIds);
          return refreshInBackground();
        }
        if ('partialImport' in progress) return tellPartialImport(progress.partialImport);
        imageGeneration.attachProgress(progress);
        followJob(progress);
        if (isUntrackedTerminalProgress(progress)) scheduleImageJobCheck(progress.jobId);
      }),
      bridge.onVideoProgress(handleVideoProgress),
      bridge.onAiRatioAdaptationProgress(({ task }) => handleOutpaintTask(task)),
      // The retouch editor tells how its edits end; the balance shows what they cost.
      bridge.onCanvasAiEditTaskUpdated(({ status }) => {
        if (status === 'completed' || status === 'failed') refreshInBackground();
      }),
      store.watch(
        ({ session }) => [session?.userId],
        () => {
          const userId = store.get().session?.userId;
          // Emptied before the load, so that the new user's tasks are not compared with those of
          // the former one.
          announcedTasks.clear();
          knownTasks.clear();
          if (userId) void loadOutpaintTasks(userId);
        },
        true,
      ),
      () => clearTimeout(refreshTimer),
      () => {
        // A check that has already begun is no longer in the map and runs to its end.
        for (const timer of checkTimers.values()) clearTimeout(timer);
      },
    );
  }

  return { start };
}
