import { isLeftOut } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { isUnasked } from '../../../shared/infiniteCanvas/isUnasked.ts';
import type { CanvasQueueItem, CanvasRunnerProgress, CanvasRunnerState } from '../../../shared/records/workflow.ts';
import type { CanvasContext } from '../CanvasContext.ts';
import type { CanvasState } from '../CanvasState.ts';
import { deriveWorkflow } from '../unplacedNodes.ts';
import { isRunnerSwitchedOn, isStartSure } from './runSelection.ts';

const mostNames = 3;
const howToStop = '要停止，请在“运行范围”中选择“停止全部运行”。';
const howToGoOn = '可在“生产看板”中重试，或在“运行范围”中选择“停止全部运行”。';

interface Told {
  status?: CanvasRunnerState['status'];
  /** Each with the try that it ended. */
  stops: string[];
  /** The pictures that the last stop was about. */
  stoppedIds: string[];
  stopNews?: string;
  endNews?: string;
}

/** Says when the workflow stops until the user does something about it, when it goes on, and when it begins by itself. */
export function tellRunnerNews({ store, showCanvasMessage }: CanvasContext): () => void {
  let told: Told = { stops: [], stoppedIds: [] };

  function tellHowItGoesOn(): void {
    const { runnerState, queueItems, statusMessage } = store.get();
    // The queue is only known later when a canvas is opened.
    const { status, intent, blockedReason, pendingCount: left = 0 } = runnerState ?? {};
    const before = told;
    const stopped = queueItems.filter((item) => item.status === 'blocked');
    const blocked = stopped.filter((item) => !isUnasked(item));
    // A retry that meets the same wall is a stop of its own.
    const stops = stopped.map(({ id, attempt }) => `${id}:${attempt}`);
    // Whoever stops a workflow, or opens one that rests, is told nothing of what has stopped before.
    const isAtRest = status === undefined || status === 'paused';
    const hasStopped = !isAtRest && stops.some((stop) => !before.stops.includes(stop));
    const lastStoppedIds = isAtRest ? [] : before.stoppedIds;
    const stoppedIds = hasStopped ? blocked.map(({ id }) => id) : lastStoppedIds;
    // As soon as one of them got through, the reason is no longer true for the others.
    const isOvercome = queueItems.some((item) => item.status === 'completed' && stoppedIds.includes(item.id));
    const reason = blocked[0]?.error ?? blockedReason;
    const advice = blocked.length > 0 && intent === 'running' ? howToGoOn : '';
    const waiting = queueItems.filter((item) => item.status === 'pending' || blocked.includes(item));
    const stopNews = isOvercome
      ? `还有图片停着，可在“生产看板”中重试。${describeWaiting(waiting)}`
      : reason || status === 'blocked'
        ? `工作流已停下：${reason ?? '请查看生产看板。'}${advice}${describeWaiting(waiting)}`
        : `有图片停着：${stopped[0]?.error}${describeWaiting(stopped)}其他图片照常生成并扣除积分。`;
    const failures = queueItems.filter((item) => ['failed', 'partial', 'blocked'].includes(item.status)).length;
    const leftNews = left > 0 ? `另有 ${left} 张图片尚未在本机启动；停止后再选择“全部运行”即可生成。` : '';
    const endNews =
      failures > 0
        ? `工作流正在等待新图片。有 ${failures} 张图片未全部完成，可在“生产看板”中重试。${leftNews}`
        : `本次图片已全部处理，可在“生产看板”和“个人中心”查看。工作流正在等待新图片。${leftNews}`;
    told = { status, stops, stoppedIds, stopNews, endNews };
    const isHeldUp = status === 'blocked' && before.status !== 'blocked' && blocked.length === 0;
    if (hasStopped || isHeldUp) {
      showCanvasMessage(stopNews);
      void store.get().props.onRefreshStatus(); // it may have stopped at a balance or a price that is not known here
    } else if (blocked.length > 0) {
      // Others may still be ending; nothing goes on before the user has seen to these.
      if (statusMessage === before.stopNews && stopNews !== statusMessage) showCanvasMessage(stopNews);
    } else if (status === 'running' && (isOvercome || (before.status === 'blocked' && stoppedIds.length === 0))) {
      told.stoppedIds = [];
      showCanvasMessage('工作流已继续运行。');
    } else if (status === 'waiting') {
      // Of pictures that end together, the last report comes after the end.
      const isOutdated = statusMessage === before.endNews && endNews !== statusMessage;
      if (before.status === 'running' || isOutdated) showCanvasMessage(endNews);
      // Opened again, perhaps days later: it looks like one that is switched off.
      else if (!before.status)
        showCanvasMessage(`工作流仍在等待新图片，加入后会立即生成并扣除积分；${howToStop}${leftNews}`);
    }
  }

  function describeWaiting(waiting: readonly CanvasQueueItem[]): string {
    const names = waiting.slice(0, mostNames).map(({ displayName }) => displayName);
    const rest = waiting.length > mostNames ? ` 等 ${waiting.length} 张` : '';
    return waiting.length > 0 ? `等待处理：${names.join('、')}${rest}。` : '';
  }

  return store.watch(({ runnerState, queueItems }) => [runnerState?.status, queueItems], tellHowItGoesOn);
}

export function tellDiscovery(
  { showCanvasMessage }: Pick<CanvasContext, 'showCanvasMessage'>,
  { state, discoveredCount = 0 }: CanvasRunnerProgress,
): void {
  if (state.intent === 'paused' || discoveredCount === 0) return;
  showCanvasMessage(`监听文件夹中有 ${discoveredCount} 张新图片。${describeStart(discoveredCount)}`);
}

/** Why no node is run by itself now: what the workflow makes as soon as it goes on would be paid twice. */
export function describeStop(state: CanvasState): string | undefined {
  const { runnerState, queueItems } = state;
  const isOwed = (item: CanvasQueueItem): boolean =>
    (item.status === 'pending' || (item.status === 'blocked' && !isUnasked(item))) &&
    !isLeftOut(deriveWorkflow(state), item);
  if (!isRunnerSwitchedOn(state) || runnerState?.status !== 'blocked' || !queueItems.some(isOwed)) return undefined;
  return isStartSure(state)
    ? runnerState.blockedReason
    : `工作流已停下，还有图片等待生成；单独运行可能会重复扣费。${howToGoOn}`;
}

/** For whatever adds pictures to a workflow that is switched on: they are paid without a further question. */
export const describeStart = (count: number): string => (count > 0 ? `已开始生成其中 ${count} 张；${howToStop}` : '');
