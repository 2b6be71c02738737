import type { CloseConfirmationRequest } from '../../shared/records/app.ts';
import { hasUnfinishedItems } from '../works/generationQueue.ts';
import type { AppState } from './AppState.ts';
import { combineStops } from '../utils/combineStops.ts';
import type { Questions } from './createQuestions.ts';
import { saveOpenScreens } from './leavingSaves.ts';
import type { PageContext } from './PageContext.ts';
import type { WorkspaceKeeper } from './createWorkspaceKeeper.ts';

function listDirtyCanvasLabels({ canvasDirty }: Pick<AppState, 'canvasDirty'>): string[] {
  return [...(canvasDirty.personal ? ['AI修图'] : []), ...(canvasDirty.infinite ? ['无限画布'] : [])];
}

/** Names what closing the window would interrupt. */
function listUnsavedWork(state: AppState): string[] {
  const labels: [boolean, string][] = [
    [state.importedImages.length > 0 || state.imagePrompt.trim() !== '', '图片生成工作区'],
    [state.firstFrames.length > 0 || state.videoPrompt.trim() !== '', '视频生成工作区'],
    [hasUnfinishedItems(state.imageQueue), '图片生成队列'],
    [hasUnfinishedItems(state.videoQueue), '视频生成队列'],
  ];
  return [...listDirtyCanvasLabels(state), ...labels.flatMap(([applies, label]) => (applies ? [label] : []))];
}

/** Why an update must wait; empty when it need not. */
export function updateInstallBlockedReason(state: AppState): string {
  if (state.isGeneratingImages || hasUnfinishedItems(state.imageQueue)) {
    return '图片生成队列仍有任务，请等待任务完成或移除待生成项目后再安装更新。';
  }
  if (state.isGeneratingVideo || hasUnfinishedItems(state.videoQueue)) {
    return '视频生成队列仍有任务，请等待任务完成或移除待生成项目后再安装更新。';
  }
  if (state.exportPhase === 'running') return '导出任务正在运行，请等待导出完成后再安装更新。';
  const dirty = listDirtyCanvasLabels(state);
  return dirty.length > 0 ? `${dirty.join('、')}有未保存更改，请先保存后再安装更新。` : '';
}

/** Keeps the main process informed of what closing would lose, and asks when the window is to close. */
export function createCloseProtocol(
  { store, bridge }: PageContext,
  { requestAppConfirmation }: Questions,
  workspaceKeeper: WorkspaceKeeper,
) {
  function askBeforeClosing(request: CloseConfirmationRequest): void {
    const { requestId, detailLines, confirmLabel } = request;
    let isLossAccepted = false;
    /** Edits that can't be saved are lost only to those who press again. */
    const saveScreens = (): Promise<void> =>
      saveOpenScreens().catch(() => {
        if (isLossAccepted) return;
        isLossAccepted = true;
        const unsaved = listDirtyCanvasLabels(store.get()).join('、');
        throw new Error(`${unsaved}未能保存。再次点击“${confirmLabel}”会放弃这些修改。`);
      });
    requestAppConfirmation({
      title: request.message,
      message: detailLines[0] ?? '退出后未完成任务和当前状态可能无法恢复。',
      detailLines: detailLines.slice(1),
      cancelLabel: request.cancelLabel,
      confirmLabel,
      tone: request.hasUnfinishedWork ? 'danger' : 'warning',
      onCancel: () => bridge.respondToAppClose({ requestId, confirmed: false }),
      onConfirm: async () => {
        await workspaceKeeper.saveNow();
        await saveScreens();
        await bridge.respondToAppClose({ requestId, confirmed: true });
      },
    });
  }

  function start(): () => void {
    const report = (): void => {
      const unsavedContentLabels = listUnsavedWork(store.get());
      bridge
        .setAppCloseState({ hasUnsavedContent: unsavedContentLabels.length > 0, unsavedContentLabels })
        .catch(() => undefined);
    };
    return combineStops(
      store.watch((state) => [listUnsavedWork(state).join('|')], report, true),
      bridge.onAppCloseRequested(askBeforeClosing),
    );
  }

  return { start };
}
