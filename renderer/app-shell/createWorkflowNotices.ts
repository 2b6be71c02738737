/*
 * Turns the progress events of the canvas runner into toasts, system notifications and delayed
 * background refreshes. An event is looked at in turn for files found in a watched folder, for a
 * queue item that has ended and for the state of a step. The last status of each project's runner
 * is remembered, in order to notice when it stops running.
 */
import type { CanvasQueueItem, CanvasQueueStatus, CanvasRunnerProgress } from '../../shared/records/workflow.ts';
import { combineStops } from '../utils/combineStops.ts';
import type { PageCore } from '../page/createPageCore.ts';

const refreshDelay = 350;
/**
 * The type admits undefined so that an event without a queue item or step can be asked about as
 * well; the answer is then false.
 */
const finalStatuses: readonly (CanvasQueueStatus | undefined)[] = ['completed', 'partial', 'failed', 'canceled'];

/** Tells how the workflows get on that the main process runs, on every page of the app. */
export function createWorkflowNotices({ store, bridge, notices, status: { refreshInBackground } }: PageCore) {
  const { showToast, showTaskNotification } = notices;
  let refreshTimer: ReturnType<typeof setTimeout> | undefined;
  /** By project. */
  const runnerStatuses = new Map<string, string>();

  function announceItem(projectId: string, { id, displayName, status, sourcePath, error }: CanvasQueueItem): void {
    // The status is part of the id, so an item that fails and later completes gets two:
    // canvas:p1:q1:failed and canvas:p1:q1:completed.
    const noticeId = `canvas:${projectId}:${id}:${status}`;
    if (status === 'completed') {
      showToast(`${displayName} 的无限画布队列已完成。`, 'success');
      const body = `${displayName} 已完成全部节点。`;
      return showTaskNotification('canvasQueueCompleted', noticeId, '无限画布队列已完成', body, sourcePath);
    }
    const isPartial = status === 'partial';
    showToast(`${displayName} 的无限画布队列${isPartial ? '部分完成' : '未完成'}。`, 'warn');
    const detail = isPartial ? '部分节点失败。' : error || '任务未完成。';
    showTaskNotification('failureOrPartial', noticeId, '无限画布队列需要查看', `${displayName}：${detail}`);
  }

  function follow({ projectId, state, queueItem, step, source, discoveredCount = 0 }: CanvasRunnerProgress): void {
    if (!store.get().session) return;
    if (source === 'watch-folder' && discoveredCount > 0) {
      showToast(`监听文件夹已新增 ${discoveredCount} 个文件。`, 'success');
      const id = `watch:${projectId}:${state.updatedAt}`;
      const body = `已新增 ${discoveredCount} 个文件到无限画布队列。`;
      showTaskNotification('watchFolderDiscovered', id, '监听文件夹发现新图片', body);
    }
    const isItemFinal = finalStatuses.includes(queueItem?.status);
    if (queueItem && isItemFinal) announceItem(projectId, queueItem);
    // A running step counts once it has a remote job id, before it has ended.
    const isOrdered = step?.status === 'running' && step.remoteJobId !== undefined;
    // A stop by the user ends its orders without a word on each.
    const hasStopped = runnerStatuses.get(projectId) === 'running' && state.status !== 'running';
    // Must follow hasStopped, which needs the status of the event before. After running, the first
    // event with another status gives true and the next one false.
    runnerStatuses.set(projectId, state.status);
    if (!isItemFinal && !isOrdered && !hasStopped && !finalStatuses.includes(step?.status)) return;
    clearTimeout(refreshTimer);
    refreshTimer = setTimeout(refreshInBackground, refreshDelay);
  }

  const start = (): (() => void) =>
    combineStops(bridge.onCanvasRunnerProgress(follow), () => clearTimeout(refreshTimer));

  return { start };
}
