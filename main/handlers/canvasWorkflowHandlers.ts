/*
 * Hands the requests about queue, runs, runner and watched folder to the workflow runner, with the
 * signed-in user's id in front. Optional trailing arguments are spread on as they came, so one the
 * page left out stays left out and the runner's own defaults apply.
 */
import type { IpcRequestChannel } from '../../shared/ipcContract.ts';
import type { ShellWindow } from '../../platform/index.ts';
import type { CanvasWorkflowRunner } from '../workflow/CanvasWorkflowRunner.ts';
import { type IpcHandlers, requireSignedIn } from './IpcHandlers.ts';

/**
 * The prefix 'canvas:run' takes in runs, run steps and the runner alike. createCanvasHandlers
 * omits the same pattern, so change both together, or a channel ends up with two handlers or none.
 */
type WorkflowChannel = Extract<IpcRequestChannel, `canvas:${'queue' | 'run' | 'watch'}${string}`>;

interface CanvasWorkflowDependencies {
  canvasWorkflowRunner: CanvasWorkflowRunner;
  showFolderDialog: (window: ShellWindow, title: string) => Promise<string>;
}

export function createCanvasWorkflowHandlers({
  canvasWorkflowRunner: runner,
  showFolderDialog,
}: CanvasWorkflowDependencies): Pick<IpcHandlers, WorkflowChannel> {
  return {
    'canvas:queue-list': ({ userId }, projectId) => runner.listQueue(userId, projectId),
    'canvas:queue-enqueue': async ({ userId }, { projectId, ...wish }) => {
      // A wish comes in two shapes: new files by path, or an earlier item that is to return, known
      // by its id. The presence of filePaths decides.
      if ('filePaths' in wish) return runner.enqueueFiles(userId, projectId, wish.filePaths, 'manual', wish.isWanted);
      await runner.restoreQueueItem(userId, projectId, wish.returningItemId, wish.isWanted);
      // Read again after the restore, so that both shapes of the request answer from the queue as
      // it now stands.
      return runner.listQueue(userId, projectId);
    },
    'canvas:queue-reorder': ({ userId }, { projectId, itemIds }) => runner.reorderQueue(userId, projectId, itemIds),
    'canvas:queue-remove': ({ userId }, projectId, itemId) => runner.removeQueueItem(userId, projectId, itemId),
    'canvas:queue-cancel': ({ userId }, projectId, itemId) => runner.cancelQueueItem(userId, projectId, itemId),
    'canvas:queue-retry': ({ userId }, projectId, ...wish) => runner.retryQueueItem(userId, projectId, ...wish),
    'canvas:runs-list': ({ userId }, projectId, ...itemIds) => runner.listRuns(userId, projectId, ...itemIds),
    'canvas:run-steps-list': ({ userId }, runId) => runner.listRunSteps(userId, runId),
    'canvas:runner-get-state': ({ userId }, projectId) => runner.getState(userId, projectId),
    'canvas:runner-start': ({ userId }, projectId, ...wish) => runner.start(userId, projectId, ...wish),
    'canvas:runner-pause': ({ userId }, projectId) => runner.pause(userId, projectId),
    'canvas:watch-select-directory': async (context) => {
      // Nothing below needs the user id, so this check keeps the dialog from opening when nobody
      // is signed in.
      requireSignedIn(context);
      return showFolderDialog(context.sender, '选择持续监听的商品图文件夹');
    },
    'canvas:watch-set-directory': ({ userId }, { projectId, directory, enabled }) =>
      runner.setWatchDirectory(userId, projectId, directory, enabled),
  };
}
