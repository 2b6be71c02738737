import type { CanvasQueueItem, CanvasRunStep, CanvasWorkflowRun } from '../../../shared/records/workflow.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';

type RunState = Pick<CanvasWorkflowRun, 'status' | 'updatedAt'>;

/** Keeps the board's runs as the main process has them, and takes the user from the board to the stage. */
export function createProductionBoard({ store, bridge }: CanvasCore) {
  let isLoading = false;
  let isOutdated = false;
  /** When the runs that have ended were read last; their steps are not read again. */
  const readVersions = new Map<string, string>();

  async function readSteps(runId: string, { status, updatedAt }: RunState): Promise<CanvasRunStep[]> {
    const known = store.get().stepsByRunId[runId];
    const hasEnded = status !== 'running' && status !== 'pending';
    if (known && hasEnded && readVersions.get(runId) === updatedAt) return known;
    const steps = await bridge.listCanvasRunSteps(runId);
    if (hasEnded) readVersions.set(runId, updatedAt);
    return steps;
  }

  async function readRuns(): Promise<void> {
    const { project, canvasViewMode, queueItems } = store.get();
    if (project.draft || canvasViewMode !== 'production') return;
    const runs = await bridge.listCanvasRuns(project.id);
    // Of a long queue not every run is listed; then its product tells how it stands.
    const states = new Map<string, RunState>(
      queueItems.flatMap((item) => (item.activeRunId ? [[item.activeRunId, item]] : [])),
    );
    for (const run of runs) states.set(run.id, run);
    const steps = await Promise.all(
      [...states].map(async ([runId, run]) => [runId, await readSteps(runId, run)] as const),
    );
    if (store.get().project.id !== project.id) return;
    store.set((state) => ({
      runs,
      stepsByRunId: Object.fromEntries(steps),
      selectedRunIdByQueueItemId: chooseRuns(state.queueItems, runs, state.selectedRunIdByQueueItemId),
    }));
  }

  /** Reports come in bursts: whatever changes while it reads is read once more at the end. */
  async function loadProductionBoardRuns(): Promise<void> {
    isOutdated = true;
    if (isLoading) return;
    isLoading = true;
    while (isOutdated) {
      isOutdated = false;
      // What can't be read leaves the board as it is; the next change reads again.
      await readRuns().catch(() => undefined);
    }
    isLoading = false;
  }

  const selectQueueItem = (selectedQueueItemId: string): void => store.set({ selectedQueueItemId, isRunPinned: true });

  function selectRun(queueItemId: string, runId: string): void {
    store.set(({ selectedRunIdByQueueItemId }) => ({
      selectedRunIdByQueueItemId: { ...selectedRunIdByQueueItemId, [queueItemId]: runId },
    }));
    selectQueueItem(queueItemId);
  }

  /** Shows on the stage what a node made of a product. */
  function openCell(queueItemId: string, nodeId: string): void {
    selectQueueItem(queueItemId);
    store.set({ selectedNodeId: nodeId, selectedNodeIds: [nodeId], canvasViewMode: 'workflow' });
  }

  const start = (): (() => void) =>
    store.watch(
      ({ project, canvasViewMode, queueItems, runnerState }) => [
        project.id,
        project.draft,
        canvasViewMode,
        queueItems,
        runnerState?.updatedAt,
      ],
      () => void loadProductionBoardRuns(),
      true,
    );

  return { loadProductionBoardRuns, selectQueueItem, selectRun, openCell, start };
}

/** The user's choice stays as long as the run is listed. */
function chooseRuns(
  queueItems: readonly CanvasQueueItem[],
  runs: readonly CanvasWorkflowRun[],
  chosen: Readonly<Record<string, string>>,
): Record<string, string> {
  return Object.fromEntries(
    queueItems.flatMap(({ id, activeRunId }) => {
      const ownRunIds = runs.filter(({ queueItemId }) => queueItemId === id).map((run) => run.id);
      const runId = ownRunIds.find((ownId) => ownId === chosen[id]) ?? activeRunId ?? ownRunIds[0];
      return runId ? [[id, runId]] : [];
    }),
  );
}
