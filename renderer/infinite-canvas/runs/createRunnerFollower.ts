import type { CanvasRunnerProgress, CanvasRunStep } from '../../../shared/records/workflow.ts';
import type { CanvasContext } from '../CanvasContext.ts';
import { noRuns } from '../CanvasState.ts';
import { mergeCanvasRunStep, mergeRunSteps } from './canvasRunSteps.ts';
import { findActiveRunId, findSelectedRunId } from './runSelection.ts';

/** Keeps queue, runner state and steps of the open project as the main process has them. */
export function createRunnerFollower({ store, bridge, showCanvasMessage }: CanvasContext) {
  let queueReloads = 0;
  let stepLoads = 0;

  const isOpen = (projectId: string): boolean => store.get().project.id === projectId;

  /** `keepState`: don't ask for the runner's state, which would make the main process report it once more. */
  async function reloadCanvasQueue(projectId: string, { keepState = false } = {}): Promise<void> {
    queueReloads += 1;
    const reload = queueReloads;
    try {
      const [queueItems, runnerState] = await Promise.all([
        bridge.listCanvasQueue(projectId),
        keepState ? undefined : bridge.getCanvasRunnerState(projectId),
      ]);
      if (reload !== queueReloads || !isOpen(projectId)) return;
      store.set(({ selectedQueueItemId }) => ({
        queueItems,
        ...(runnerState && { runnerState }),
        selectedQueueItemId: (queueItems.find(({ id }) => id === selectedQueueItemId) ?? queueItems[0])?.id ?? null,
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

  async function loadPersistedSteps(): Promise<void> {
    stepLoads += 1;
    const load = stepLoads;
    const runId = findSelectedRunId(store.get());
    const persistedSteps = runId ? await bridge.listCanvasRunSteps(runId).catch(() => []) : [];
    if (load === stepLoads) store.set({ persistedSteps });
  }

  async function loadShownWorkflow(): Promise<void> {
    const runId = findSelectedRunId(store.get());
    const runs = runId ? await bridge.listCanvasRuns(store.get().project.id).catch(() => []) : [];
    if (findSelectedRunId(store.get()) !== runId) return;
    store.set({ shownWorkflow: runs.find(({ id }) => id === runId)?.workflowSnapshot ?? null });
  }

  async function loadLiveSteps(): Promise<void> {
    const runId = findActiveRunId(store.get());
    if (!runId) {
      store.set({ liveSteps: [] });
      return;
    }
    const steps = await bridge.listCanvasRunSteps(runId).catch(() => []);
    if (findActiveRunId(store.get()) !== runId) return;
    store.set(({ liveSteps }) => ({ liveSteps: mergeRunSteps(ofRun(liveSteps, runId), steps) }));
  }

  /** Nothing goes on until the user does something about it. */
  function tellWhyBlocked(): void {
    const { runnerState } = store.get();
    if (runnerState?.status === 'blocked')
      showCanvasMessage(`工作流已停下：${runnerState.blockedReason ?? '请查看生产看板。'}`);
  }

  function start(): () => void {
    const stops = [
      bridge.onCanvasRunnerProgress(follow),
      store.watch(({ project: { id, draft } }) => [id, draft], followProject, true),
      store.watch(({ runnerState }) => [runnerState?.status, runnerState?.blockedReason], tellWhyBlocked),
      store.watch(
        (state) => [findSelectedRunId(state), state.runnerState?.updatedAt],
        () => void loadPersistedSteps(),
      ),
      store.watch(
        (state) => [findSelectedRunId(state)],
        () => void loadShownWorkflow(),
      ),
      store.watch(
        (state) => [findActiveRunId(state), state.runnerState?.updatedAt],
        () => void loadLiveSteps(),
      ),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }

  return { reloadCanvasQueue, start };
}

const ofRun = (steps: readonly CanvasRunStep[], id: string): CanvasRunStep[] =>
  steps.filter(({ runId }) => runId === id);
