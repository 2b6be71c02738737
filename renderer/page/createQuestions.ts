import type { AppConfirmationRequest } from '../works/dialogRequests.ts';
import type { PageContext } from './PageContext.ts';
import { requestPersonalCanvasSaveBeforeNavigation } from './requestPersonalCanvasSaveBeforeNavigation.ts';

export type Questions = ReturnType<typeof createQuestions>;

/** What the app asks the user, one question at a time. */
export function createQuestions({ store }: Pick<PageContext, 'store'>) {
  let lastId = 0;

  /** A question that is still open is taken back first. Answers the number of the new one. */
  function requestAppConfirmation(request: AppConfirmationRequest): number {
    const takeBack = async (): Promise<void> => store.get().confirmation?.onCancel?.();
    takeBack().catch(() => undefined);
    lastId += 1;
    store.set({ confirmation: { ...request, id: lastId } });
    return lastId;
  }

  function settleAppConfirmation(id: number): void {
    if (store.get().confirmation?.id === id) store.set({ confirmation: null });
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

  return { requestAppConfirmation, settleAppConfirmation, guardPersonalCanvasLeave };
}
