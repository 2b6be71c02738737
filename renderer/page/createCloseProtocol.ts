import type { CloseConfirmationRequest } from '../../shared/records/app.ts';
import { hasUnfinishedItems } from '../works/generationQueue.ts';
import { requestPersonalCanvasSaveBeforeNavigation } from './requestPersonalCanvasSaveBeforeNavigation.ts';
import type { AppState } from './AppState.ts';
import { combineStops } from '../utils/combineStops.ts';
import type { AppConfirmationRequest } from '../works/dialogRequests.ts';
import { saveOpenScreens } from './leavingSaves.ts';
import type { PageContext } from './PageContext.ts';
import type { WorkspaceKeeper } from './createWorkspaceKeeper.ts';

export function listDirtyCanvasLabels({ canvasDirty }: Pick<AppState, 'canvasDirty'>): string[] {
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

export type CloseProtocol = ReturnType<typeof createCloseProtocol>;

/** The app's one question at a time, among them the one before closing. */
export function createCloseProtocol({ store, bridge }: PageContext, workspaceKeeper: WorkspaceKeeper) {
  let lastId = 0;

  /** A question that is still open is taken back first. */
  function requestAppConfirmation(request: AppConfirmationRequest): void {
    const takeBack = async (): Promise<void> => store.get().confirmation?.onCancel?.();
    takeBack().catch(() => undefined);
    lastId += 1;
    store.set({ confirmation: { ...request, id: lastId } });
  }

  function settleAppConfirmation(id: number): void {
    if (store.get().confirmation?.id === id) store.set({ confirmation: null });
  }

  function askBeforeClosing(request: CloseConfirmationRequest): void {
    const { requestId, detailLines } = request;
    requestAppConfirmation({
      title: request.message,
      message: detailLines[0] ?? '退出后未完成任务和当前状态可能无法恢复。',
      detailLines: detailLines.slice(1),
      cancelLabel: request.cancelLabel,
      confirmLabel: request.confirmLabel,
      tone: request.hasUnfinishedWork ? 'danger' : 'warning',
      onCancel: () => bridge.respondToAppClose({ requestId, confirmed: false }),
      onConfirm: async () => {
        await saveOpenScreens().catch(() => undefined);
        await workspaceKeeper.saveNow();
        await bridge.respondToAppClose({ requestId, confirmed: true });
      },
    });
  }

  /** Runs an action that would leave the retouch editor; with unsaved edits in it the user is asked first. */
  function guardPersonalCanvasLeave(action: () => Promise<void> | void): void {
    const { page, galleryViewMode, canvasDirty } = store.get();
    if (page !== 'gallery' || galleryViewMode !== 'personalCanvas' || !canvasDirty.personal) {
      void action();
      return;
    }
    const leave = async (): Promise<void> => {
      store.set((state) => ({ canvasDirty: { ...state.canvasDirty, personal: false } }));
      await action();
    };
    requestAppConfirmation({
      title: '保存 AI修图修改？',
      message: '当前图片还有未保存的修改，离开前请选择如何处理。',
      detailLines: ['保存并离开会更新唯一的最新版本；不保存离开会丢弃本次未保存修改。'],
      cancelLabel: '继续编辑',
      alternateLabel: '不保存离开',
      confirmLabel: '保存并离开',
      tone: 'warning',
      onAlternate: leave,
      onConfirm: async () => {
        if (!(await requestPersonalCanvasSaveBeforeNavigation())) {
          throw new Error('AI修图保存失败，已留在当前页面，请重试。');
        }
        await leave();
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

  return { requestAppConfirmation, settleAppConfirmation, guardPersonalCanvasLeave, start };
}
