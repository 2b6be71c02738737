import type { CanvasQueueItem, CanvasRunStep, CanvasWorkflowRun } from '../../../shared/records/workflow.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';

export type ProductionBoard = ReturnType<typeof createProductionBoard>;

/** Keeps the board's runs as the main process has them, and takes the user from the board to the stage. */
export function createProductionBoard({ store, bridge }: CanvasCore) {
  let loads = 0;

  /** Steps of a run that has ended and isn't newer than what is known are not read again. */
  async function readSteps(runId: string, run: CanvasWorkflowRun | undefined): Promise<CanvasRunStep[]> {
    const { runs, stepsByRunId } = store.get();
    const known = runs.find(({ id }) => id === runId);
    const isSettled = run?.finishedAt && known?.updatedAt === run.updatedAt;
    return (isSettled && stepsByRunId[runId]) || bridge.listCanvasRunSteps(runId);
  }

  async function loadProductionBoardRuns(): Promise<void> {
    loads += 1;
    const load = loads;
    const { project, canvasViewMode, queueItems } = store.get();
    if (project.draft || canvasViewMode !== 'production') return;
    try {
      const runs = await bridge.listCanvasRuns(project.id);
      const runIds = new Set([
        ...runs.map(({ id }) => id),
        ...queueItems.flatMap(({ activeRunId }) => activeRunId ?? []),
      ]);
      const steps = await Promise.all(
        [...runIds].map(
          async (runId) =>
            [
              runId,
              await readSteps(
                runId,
                runs.find(({ id }) => id === runId),
              ),
            ] as const,
        ),
      );
      if (load !== loads || store.get().project.id !== project.id) return;
      store.set(({ selectedRunIdByQueueItemId }) => ({
        runs,
        stepsByRunId: Object.fromEntries(steps),
        selectedRunIdByQueueItemId: chooseRuns(queueItems, runs, selectedRunIdByQueueItemId),
      }));
    } catch {
      // The board keeps what it shows; the next change reads again.
    }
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
