import type { CanvasRunnerProgress, CanvasRunnerState, CanvasRunStep } from '../../../shared/records/workflow.ts';
import { combineStops } from '../../utils/combineStops.ts';
import { keepReferences } from '../../utils/keepReferences.ts';
import type { CanvasContext } from '../CanvasContext.ts';
import { noRuns } from '../CanvasState.ts';
import { mergeCanvasRunStep, mergeRunSteps } from './canvasRunSteps.ts';
import { findActiveRunId, findSelectedRunId } from './runSelection.ts';

/** Keeps queue, runner state and steps of the open project as the main process has them. */
export function createRunnerFollower({ store, bridge, showCanvasMessage }: CanvasContext) {
  let queueReloads = 0;
  let stepLoads = 0;
  let toldStatus: CanvasRunnerState['status'] | undefined;

  const isOpen = (projectId: string): boolean => store.get().project.id === projectId;

  /** `keepState`: don't ask for the runner's state, which would make the main process report it once more. */
  async function reloadCanvasQueue(projectId: string, { keepState = false } = {}): Promise<void> {
    queueReloads += 1;
    const reload = queueReloads;
    try {
      const [items, runnerState] = await Promise.all([
        bridge.listCanvasQueue(projectId),
        keepState ? undefined : bridge.getCanvasRunnerState(projectId),
      ]);
      if (reload !== queueReloads || !isOpen(projectId)) return;
      store.set(({ queueItems, selectedQueueItemId }) => ({
        queueItems: keepReferences(queueItems, items),
        ...(runnerState && { runnerState }),
        selectedQueueItemId: (items.find(({ id }) => id === selectedQueueItemId) ?? items[0])?.id ?? null,
      }));
    } catch {
      // What is known stays; the next report asks again.
    }
  }

  function follow({ projectId, state, queueItem, step }: CanvasRunnerProgress): void {
    if (!isOpen(projectId)) return;
    store.set(({ selectedRunIdByQueueItemId, liveSteps, stepsByRunId }) => ({
      runnerState: state,
      ...(queueItem?.activeRunId && {
        selectedRunIdByQueueItemId: { ...selectedRunIdByQueueItemId, [queueItem.id]: queueItem.activeRunId },
      }),
      ...(step && {
        liveSteps: mergeCanvasRunStep(ofRun(liveSteps, step.runId), step),
        stepsByRunId: { ...stepsByRunId, [step.runId]: mergeCanvasRunStep(stepsByRunId[step.runId] ?? [], step) },
      }),
    }));
    void reloadCanvasQueue(projectId, { keepState: true });
  }

  function followProject(): void {
    const { project } = store.get();
    queueReloads += 1;
    store.set(noRuns);
    if (!project.draft) void reloadCanvasQueue(project.id);
  }

  const readSteps = async (runId: string | undefined): Promise<CanvasRunStep[]> =>
    runId ? bridge.listCanvasRunSteps(runId).catch(() => []) : [];

  /** Of the run that is shown and of the one under way, which mostly are the same. */
  async function loadSteps(): Promise<void> {
    stepLoads += 1;
    const load = stepLoads;
    const shownRunId = findSelectedRunId(store.get());
    const activeRunId = findActiveRunId(store.get());
    const shownSteps = readSteps(shownRunId);
    const activeSteps = activeRunId === shownRunId ? shownSteps : readSteps(activeRunId);
    const [shown, active] = await Promise.all([shownSteps, activeSteps]);
    if (load !== stepLoads) return;
    store.set(({ persistedSteps, liveSteps }) => ({
      persistedSteps: keepReferences(persistedSteps, shown),
      liveSteps: activeRunId ? mergeRunSteps(ofRun(liveSteps, activeRunId), active) : [],
    }));
  }

  /** For whoever has let the main process change the outputs of a run. */
  async function reloadRunSteps(runId: string): Promise<void> {
    const steps = await bridge.listCanvasRunSteps(runId);
    store.set(({ persistedSteps, liveSteps, stepsByRunId }) => ({
      persistedSteps: ofRun(persistedSteps, runId).length > 0 ? steps : persistedSteps,
      liveSteps: ofRun(liveSteps, runId).length > 0 ? mergeRunSteps(liveSteps, steps) : liveSteps,
      stepsByRunId: { ...stepsByRunId, [runId]: steps },
    }));
  }

  async function loadShownWorkflow(): Promise<void> {
    const runId = findSelectedRunId(store.get());
    const runs = runId ? await bridge.listCanvasRuns(store.get().project.id).catch(() => []) : [];
    if (findSelectedRunId(store.get()) !== runId) return;
    store.set({ shownWorkflow: runs.find(({ id }) => id === runId)?.workflowSnapshot ?? null });
  }

  /** Also when nothing goes on until the user does something about it. */
  function tellHowItGoesOn(): void {
    const { runnerState } = store.get();
    const before = toldStatus;
    toldStatus = runnerState?.status;
    if (toldStatus === 'blocked') {
      showCanvasMessage(`工作流已停下：${runnerState?.blockedReason ?? '请查看生产看板。'}`);
    } else if (before === 'blocked' && toldStatus === 'running') {
      showCanvasMessage('工作流已继续运行。');
    } else if (before === 'running' && toldStatus === 'waiting') {
      showCanvasMessage('本次图片已全部处理，工作流正在等待新图片。');
    }
  }

  function start(): () => void {
    return combineStops(
      bridge.onCanvasRunnerProgress(follow),
      store.watch(({ project: { id, draft } }) => [id, draft], followProject, true),
      store.watch(({ runnerState }) => [runnerState?.status, runnerState?.blockedReason], tellHowItGoesOn),
      store.watch(
        (state) => [findSelectedRunId(state), findActiveRunId(state), state.runnerState?.updatedAt],
        () => void loadSteps(),
      ),
      store.watch(
        (state) => [findSelectedRunId(state)],
        () => void loadShownWorkflow(),
      ),
    );
  }

  return { reloadCanvasQueue, reloadRunSteps, start };
}

const ofRun = (steps: readonly CanvasRunStep[], id: string): CanvasRunStep[] =>
  steps.filter(({ runId }) => runId === id);
