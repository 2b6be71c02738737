/*
 * Handles the closing of the window between the page and the main process. Whenever the list of
 * unsaved work changes, it is reported; when a request to close arrives, the page either saves and
 * agrees, if the matter is decided, or asks the user first. Both paths share the id of the request
 * in hand, which goes along with each report for as long as it is set.
 */
import type { CloseConfirmationRequest } from '../../shared/records/app.ts';
import { withTimeLimit } from '../../shared/withTimeLimit.ts';
import { hasUnfinishedItems } from '../works/generationQueue.ts';
import type { AppState } from './AppState.ts';
import { combineStops } from '../utils/combineStops.ts';
import type { Questions } from './createQuestions.ts';
import { listDirtyCanvasLabels } from './listDirtyCanvasLabels.ts';
import { saveOpenScreens } from './leavingSaves.ts';
import type { PageContext } from './PageContext.ts';
import type { WorkspaceKeeper } from './createWorkspaceKeeper.ts';

/** Nobody waits longer for a save before the app ends. */
const savePatience = 20_000;

/** Names what closing the window would interrupt. */
function listUnsavedWork(state: AppState): string[] {
  // A workspace counts once it holds a picture or a prompt; a prompt of nothing but blanks
  // doesn't.
  const labels: [boolean, string][] = [
    [state.importedImages.length > 0 || state.imagePrompt.trim() !== '', '图片生成工作区'],
    [state.firstFrames.length > 0 || state.videoPrompt.trim() !== '', '视频生成工作区'],
    [hasUnfinishedItems(state.imageQueue, state.historyJobs), '图片生成队列'],
    [hasUnfinishedItems(state.videoQueue, state.historyJobs), '视频生成队列'],
  ];
  return [...listDirtyCanvasLabels(state), ...labels.flatMap(([applies, label]) => (applies ? [label] : []))];
}

/** Keeps the main process informed of what closing would lose, and asks when the window is to close. */
export function createCloseProtocol(
  { store, bridge }: PageContext,
  { requestAppConfirmation }: Questions,
  workspaceKeeper: WorkspaceKeeper,
) {
  /** The main process's request that the page deals with. */
  let requestId: string | undefined;

  // Without a request in hand the id is left out altogether. A failed report is dropped.
  function report(): void {
    const unsavedContentLabels = listUnsavedWork(store.get());
    const hasUnsavedContent = unsavedContentLabels.length > 0;
    bridge
      .setAppCloseState({ hasUnsavedContent, unsavedContentLabels, ...(requestId && { requestId }) })
      .catch(() => undefined);
  }

  function takeUp(request: CloseConfirmationRequest | null): void {
    requestId = request?.requestId;
    report();
  }

  // The 20 seconds cover both saves together, not each.
  const saveAll = (): Promise<void> =>
    withTimeLimit(savePatience, new Error('The page takes too long to save.'), async () => {
      await workspaceKeeper.saveNow();
      await saveOpenScreens();
    });

  // The end is already decided here, so a save that fails or takes too long is only logged, and
  // the answer is sent all the same.
  async function saveBeforeEnd(request: CloseConfirmationRequest): Promise<void> {
    takeUp(request);
    await saveAll().catch(console.warn);
    await bridge.respondToAppClose({ requestId: request.requestId, confirmed: true });
  }

  function askBeforeClosing(request: CloseConfirmationRequest): void {
    const { detailLines, confirmLabel } = request;
    const answer = (confirmed: boolean): Promise<void> =>
      bridge.respondToAppClose({ requestId: request.requestId, confirmed });
    // Belongs to this one question: a later request to close starts with a warning again.
    let isLossAccepted = false;
    requestAppConfirmation({
      title: request.message,
      message: detailLines[0] ?? '退出后未完成任务和当前状态可能无法恢复。',
      detailLines: detailLines.slice(1),
      cancelLabel: request.cancelLabel,
      confirmLabel,
      tone: request.hasUnfinishedWork ? 'danger' : 'warning',
      // The request counts as taken up only while its question is on the screen.
      onShown: (isShown) => takeUp(isShown ? request : null),
      onCancel: () => answer(false),
      onConfirm: async () => {
        // The first failure throws, so that the closing isn't confirmed and the user learns what
        // is unsaved. If saving fails again after another press, the error is swallowed and the
        // window may close.
        await saveAll().catch(() => {
          if (isLossAccepted) return;
          isLossAccepted = true; // by those who press again
          const unsaved = listDirtyCanvasLabels(store.get()).join('、') || '生成工作区';
          throw new Error(`${unsaved}未能保存。再次点击“${confirmLabel}”会放弃这些修改。`);
        });
        await answer(true);
      },
    });
  }

  function start(): () => void {
    // Joined into one string, the labels change only when the list does, not with every letter
    // typed into a prompt.
    return combineStops(
      store.watch((state) => [listUnsavedWork(state).join('|')], report, true),
      bridge.onAppCloseRequested((request) => {
        if (request.isDecided) void saveBeforeEnd(request);
        else askBeforeClosing(request);
      }),
    );
  }

  return { start };
}
