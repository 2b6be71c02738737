/*
 * Handles the life of a session: loading, adopting and ending it, along with the account name,
 * feedback, prompt model and manual refresh. `epochs.session` is the shared number that rises
 * whenever the user changes, so slow work can tell that its answer comes too late. Sign-out saves
 * first, then tells the bridge, and only then clears the user's state. `logoutWithGuards` is the
 * way with checks, `logoutSession` the one without, and `start` watches for an expired session and
 * reacts to it.
 */
import type { FeedbackSubmission, SessionSummary } from '../../shared/records/account.ts';
import { hasUnfinishedItems } from '../works/generationQueue.ts';
import { type PromptModelSelection, resolvePromptModel, storePromptModelSelection } from '../page/promptModels.ts';
import type { PromptGeneratorRequest } from '../page/AppState.ts';
import { combineStops } from '../utils/combineStops.ts';
import { createUserState } from '../page/createAppState.ts';
import { isCanvasNodeRunning } from './createNavigation.ts';
import { errorMessage } from '../utils/errorMessage.ts';
import { saveOpenScreens } from '../page/leavingSaves.ts';
import type { PageCore } from '../page/createPageCore.ts';
import { takeMigrationNotice } from '../page/pageStorage.ts';
import { uiTexts } from '../ui/uiTexts.ts';

/**
 * In milliseconds, counted from the end of the refresh, so that the flag stays visible even when
 * the answer comes at once.
 */
const refreshFlagTime = 450;
/**
 * `logoutSession` compares the current toast with this text to know whether it is still its own,
 * so both places must use the constant.
 */
const signingOut = '正在退出登录…';

/** Signing in and out, and what belongs to the signed-in user. */
export function createSessionActions(core: PageCore) {
  const { store, bridge, epochs, workspaceKeeper } = core;
  const { showToast, closeToast } = core.notices;
  const { refreshStatus } = core.status;
  const { guardPersonalCanvasLeave, requestAppConfirmation, settleAppConfirmation } = core.questions;
  // The sign-out under way, shared by all who ask for one meanwhile; undefined when none runs.
  let ending: Promise<void> | undefined;
  /** The question whether to sign in again. */
  let questionId = 0;

  /** A page that is loaded anew goes on with the user whom the main process knows. */
  async function loadSession(): Promise<void> {
    // A failed request is treated like nobody being signed in, and the state stays as it is.
    const session = await bridge.getSession().catch(() => null);
    if (!session) return;
    store.set({ session });
    await refreshStatus();
  }

  // Only returns the session; it enters the state through `adoptSession`.
  function authenticate(mode: 'login' | 'signup', username: string, password: string): Promise<SessionSummary> {
    return mode === 'login' ? bridge.login({ username, password }) : bridge.signUp({ username, password });
  }

  async function adoptSession(session: SessionSummary): Promise<void> {
    // Raised before the new session is set, so that work begun under the old number can no longer
    // pass as current.
    epochs.session += 1;
    store.set({ session });
    await refreshStatus();
  }

  function resetUserState(): void {
    epochs.session += 1;
    store.set(createUserState());
  }

  // The user's state is cleared only after the bridge has logged out. If a step before that fails,
  // the user's data stays on the page, though the epoch may already have risen. A full run raises
  // it twice, for example from 4 to 5 here and to 6 in `resetUserState`.
  async function endSession(): Promise<void> {
    showToast(signingOut);
    await saveOpenScreens();
    epochs.session += 1;
    await workspaceKeeper.saveNow(); // afterwards the main process takes nothing more for this user
    await bridge.logout();
    resetUserState();
  }

  /** With a slow cloud it takes seconds. Who presses again must not end the session that follows. */
  function logoutSession(): Promise<void> {
    // A second call during a sign-out gets the same promise. It is cleared on failure too, so the
    // user can try again.
    ending ??= endSession().finally(() => {
      ending = undefined;
      if (store.get().toast.text === signingOut) closeToast(); // else something has failed meanwhile
    });
    return ending;
  }

  function askToSignInAgain(): void {
    // The id is kept so that the watcher in `start` can settle this very question once the session
    // is no longer over. Confirming goes straight to `logoutSession`, past the checks for queues
    // and canvases.
    questionId = requestAppConfirmation({
      title: '登录已过期',
      message: '请重新登录后继续。工作区和画布会原样保留。',
      cancelLabel: '稍后',
      confirmLabel: '重新登录',
      onConfirm: logoutSession,
    });
  }

  function logoutWithGuards(): void {
    const { imageQueue, videoQueue, historyJobs, isSessionOver } = store.get();
    // An expired session comes first: the question is asked even if nodes or queues are
    // unfinished, which would otherwise refuse the sign-out.
    if (isSessionOver) return askToSignInAgain();
    if (isCanvasNodeRunning(store.get())) {
      return showToast('单节点生成仍在处理中；请等待完成或先取消，再退出登录。', 'warn');
    }
    const refuse = (queue: string): void =>
      showToast(`${queue}生成队列仍有待准备或运行中的项目；请先完成或从队列移除，再退出登录。`, 'warn');
    // The queues are tested one after the other, and the refusing one is opened so that the user
    // sees what is left. If both have unfinished items, only the image queue is reported until it
    // is done.
    if (hasUnfinishedItems(imageQueue, historyJobs)) {
      refuse('图片');
      store.set({ isImageQueueOpen: true });
    } else if (hasUnfinishedItems(videoQueue, historyJobs)) {
      refuse('视频');
      store.set({ isVideoQueueOpen: true });
    } else {
      // On failure the progress toast is closed first, by the `finally` in `logoutSession`, and
      // then this catch shows the error.
      guardPersonalCanvasLeave(() =>
        logoutSession().catch((error: unknown) => showToast(errorMessage(error, '退出登录失败，请重试。'), 'error')),
      );
    }
  }

  async function saveAccountName(name: string): Promise<void> {
    const { session } = store.get();
    if (!session) throw new Error('请先登录后再修改账户名称。');
    // Remembered before the request, to be compared after it.
    const epoch = epochs.session;
    const updated = await bridge.updateAccountName(name);
    const isSameAccount = updated.userId === session.userId && updated.accountId === session.accountId;
    // The epoch catches a sign-out or another sign-in during the request; the ids catch an answer
    // that belongs to another account. Either way the name is not taken over.
    if (epoch !== epochs.session || !isSameAccount) {
      throw new Error('账户状态已变化，请重新打开个性化设置后确认名称。');
    }
    // Works on the session as it is now and replaces only the name, so other fields updated
    // meanwhile survive.
    store.set((state) => ({ session: state.session && { ...state.session, username: updated.username } }));
  }

  async function submitFeedbackFromDialog(submission: FeedbackSubmission): Promise<void> {
    // Thrown rather than shown as a toast, so the caller learns that the submission failed. The
    // flag and the thanks below are reached only after the bridge has accepted it.
    if (!store.get().session) throw new Error('请先登录账号后再提交反馈。');
    await bridge.submitFeedback(submission);
    store.set({ isFeedbackOpen: false });
    showToast('反馈已发送，感谢你的建议。', 'success');
  }

  function openPromptGenerator(promptGenerator: PromptGeneratorRequest): void {
    if (store.get().session) store.set({ promptGenerator });
    else showToast('请先登录账号后再使用 AI 生成提示词。', 'warn');
  }

  function selectPromptModel(selection: PromptModelSelection): void {
    // The state keeps just the two ids, while the storage function gets the whole selection.
    store.set({ promptModel: { providerId: selection.providerId, modelId: selection.modelId } });
    storePromptModelSelection(selection);
  }

  async function manualRefresh(): Promise<void> {
    store.set({ isRefreshing: true });
    showToast(uiTexts.refreshing);
    try {
      const { stale, failedKeys } = await refreshStatus();
      // Success is announced only for a complete and current refresh. With one failed key, or a
      // stale result, nothing more is said here.
      if (!stale && failedKeys.length === 0) showToast(uiTexts.refreshed);
    } finally {
      // In `finally`, so that a refresh that throws can't leave the flag standing.
      setTimeout(() => store.set({ isRefreshing: false }), refreshFlagTime);
    }
  }

  function start(): () => void {
    return combineStops(
      store.watch(
        ({ session }) => [session?.userId],
        () => {
          // With nobody signed in, the notice is not even asked for, so a sign-out shows none.
          const notice = store.get().session && takeMigrationNotice();
          if (notice) showToast(notice, 'warn');
        },
      ),
      store.watch(
        ({ isSessionOver }) => [isSessionOver],
        () => {
          if (store.get().isSessionOver) askToSignInAgain();
          else settleAppConfirmation(questionId);
        },
      ),
      store.watch(
        ({ promptConfig, promptModel }) => [promptConfig, promptModel],
        () => {
          const { promptConfig, promptModel } = store.get();
          const model = resolvePromptModel(promptConfig, promptModel);
          // Compared by ids, since the resolved object may be a different one for the same model.
          // Selecting changes `promptModel`, which is watched here: if m1 is replaced by m2, the
          // watcher runs again, finds m2 on both sides and stops. Without this test it would go on
          // selecting.
          const isKnown = model?.providerId === promptModel?.providerId && model?.modelId === promptModel?.modelId;
          if (model && !isKnown) selectPromptModel(model);
        },
      ),
    );
  }

  return {
    loadSession,
    authenticate,
    adoptSession,
    logoutSession,
    logoutWithGuards,
    resetUserState,
    saveAccountName,
    submitFeedbackFromDialog,
    openPromptGenerator,
    selectPromptModel,
    manualRefresh,
    start,
  };
}
