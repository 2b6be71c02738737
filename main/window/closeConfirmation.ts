/*
 * Words the question that is put to the user before the app ends, from the names of running work
 * and the page's report of unsaved content. `CloseProtocol` stores that report in its normalized
 * form and passes it back in for each question. The page's dialog and the native box share one
 * builder, so both say the same.
 */
import type { MessageBoxOptions } from '../../platform/index.ts';
import type { AppCloseState, CloseConfirmationRequest } from '../../shared/records/app.ts';

export type UnsavedContent = Required<Omit<AppCloseState, 'requestId'>>;

export function shouldConfirmAppClose(hasAuthenticatedSession: boolean): boolean {
  return hasAuthenticatedSession;
}

/** Keeps what the page may say of its unsaved work within bounds. */
export function normalizeCloseState(state: AppCloseState | undefined): UnsavedContent {
  // Blank labels go before the cut to eight, so they take no places: `[' a ', '', 'b']` becomes
  // `['a', 'b']`.
  const labels = Array.isArray(state?.unsavedContentLabels) ? state.unsavedContentLabels : [];
  return {
    hasUnsavedContent: Boolean(state?.hasUnsavedContent),
    unsavedContentLabels: labels
      .map((label) => String(label).trim())
      .filter(Boolean)
      .slice(0, 8),
  };
}

export function createCloseConfirmationRequest(
  requestId: string,
  activeWork: string[],
  closeState: AppCloseState,
): CloseConfirmationRequest {
  const hasUnfinishedWork = activeWork.length > 0 || closeState.hasUnsavedContent;
  // Labels count only together with the flag; a report with labels but `hasUnsavedContent` false
  // adds no line.
  const unsaved = closeState.hasUnsavedContent
    ? (closeState.unsavedContentLabels ?? []).filter((label) => label.trim())
    : [];
  return {
    requestId,
    title: '退出Tovira AI',
    message: hasUnfinishedWork ? '当前还有未完成任务，确定退出吗？' : '确认退出Tovira AI？',
    detailLines: [
      '退出后未完成任务和当前状态可能无法恢复。',
      ...(activeWork.length ? [`正在运行：${activeWork.join('、')}`] : []),
      ...(unsaved.length ? [`尚未保存：${unsaved.join('、')}`] : []),
    ],
    cancelLabel: '取消',
    confirmLabel: '退出软件',
    hasUnfinishedWork,
  };
}

/** The same question for the system's own message box, where the page cannot ask. */
export function createCloseConfirmationOptions(activeWork: string[], closeState: AppCloseState): MessageBoxOptions {
  const request = createCloseConfirmationRequest('native-fallback', activeWork, closeState);
  // The order of the buttons matters: `CloseProtocol` takes index 1 as the yes to quitting, and
  // index 0 is both the default and the cancel choice.
  return {
    kind: request.hasUnfinishedWork ? 'warning' : 'question',
    title: request.title,
    message: request.message,
    detail: request.detailLines.join('\n'),
    buttons: [request.cancelLabel, request.confirmLabel],
    defaultId: 0,
    cancelId: 0,
  };
}
