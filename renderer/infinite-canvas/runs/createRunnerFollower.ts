/*
 * Mirrors the main process's view of the open project in the store, fed by pushed reports and by
 * reads over the bridge. A report is applied at once and then followed by a full read of the
 * queue; changes to the queue, the runner, the view or the shown runs in turn trigger a read of
 * runs and steps. Answers can arrive late, so results are checked against the open project, queue
 * reads are numbered, and run reads never overlap.
 */
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import type {
  CanvasQueueItem,
  CanvasRunnerProgress,
  CanvasRunStep,
  CanvasWorkflowRun,
} from '../../../shared/records/workflow.ts';
import { combineStops } from '../../utils/combineStops.ts';
import { keepReferences } from '../../utils/keepReferences.ts';
import type { CanvasContext } from '../CanvasContext.ts';
import { type CanvasState, noRuns } from '../CanvasState.ts';
import { isTerminalRunStep, mergeRunSteps } from './canvasRunSteps.ts';
import { readRunRecords } from './readRunRecords.ts';
import { findActiveRunId, listShownRunIds } from './runSelection.ts';
import { tellDiscovery } from './tellRunnerNews.ts';

type RunState = Pick<CanvasWorkflowRun, 'status' | 'updatedAt'>;

/** Keeps queue, runner, runs and steps of the open project as the main process has them. */
export function createRunnerFollower(context: CanvasContext) {
  const { store, bridge } = context;
  // Number of the newest queue read. If read 3 starts while read 2 still waits, read 2 finds 3
  // here and drops its answer, so a slow reply can't cover a newer one.
  let queueReloads = 0;
  let isLoading = false;
  let isOutdated = false;
  /** The runs whose records were asked for last; one may be missing. */
  let listedRunIds: string | undefined;
  /** When the runs that have ended were read last; their steps are not read again. */
  const readVersions = new Map<string, string>();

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
      // With `keepState` there is no runner state in the answer, and the one in the store stays. A
      // selected item that the new list lacks is deselected.
      store.set(({ queueItems, selectedQueueItemId }) => ({
        queueItems: keepReferences(queueItems, items),
        isQueueRead: true,
        ...(runnerState && { runnerState }),
        selectedQueueItemId: items.find(({ id }) => id === selectedQueueItemId)?.id ?? null,
      }));
    } catch {
      // What is known stays; the next report asks again.
    }
  }

  function follow(report: CanvasRunnerProgress): void {
    const { projectId, state, queueItem, run, step } = report;
    if (!isOpen(projectId)) return;
    // The item in the report replaces the known one, but `agreedPoints` survives when the report
    // has no such field. An item with an active run also loses the run chosen for it before, so
    // that choice no longer holds the view on an older run.
    store.set(({ queueItems, selectedRunIdByQueueItemId, runs, stepsByRunId }) => ({
      runnerState: state,
      ...(queueItem && {
        queueItems: queueItems.map((item) =>
          item.id === queueItem.id ? { agreedPoints: item.agreedPoints, ...queueItem } : item,
        ),
      }),
      ...(queueItem?.activeRunId && {
        selectedRunIdByQueueItemId: Object.fromEntries(
          Object.entries(selectedRunIdByQueueItemId).filter(([id]) => id !== queueItem.id),
        ),
      }),
      ...(run && { runs: putRun(runs, run) }),
      ...(step && { stepsByRunId: addSteps(stepsByRunId, step.runId, [step]) }),
    }));
    tellDiscovery(context, report);
    // A report carries at most one item, and one that the list doesn't have yet is not added
    // above; the full read brings it in.
    void reloadCanvasQueue(projectId, { keepState: true });
  }

  function followProject(): void {
    const { project } = store.get();
    // Voids queue reads still under way. The project id alone would not stop them when only
    // `draft` has changed.
    queueReloads += 1;
    listedRunIds = undefined;
    readVersions.clear();
    store.set(noRuns);
    if (!project.draft) void reloadCanvasQueue(project.id);
  }

  /** The newest, and those of these products: of a long queue they may be older. */
  async function readRuns(project: CanvasProject, products: readonly CanvasQueueItem[]): Promise<CanvasWorkflowRun[]> {
    const known = [...(await readRunRecords(bridge, project)), ...store.get().runs.filter(isTerminalRunStep)];
    // Later entries win in a Map, hence the reversal: a run both freshly read and in the store is
    // set from the store first and then overwritten by the fresh record. Runs in the store that
    // have not ended are not carried over.
    const runs = new Map(known.toReversed().map((run) => [run.id, run]));
    const missing = products.filter(({ activeRunId = '' }) => !runs.has(activeRunId)).map(({ id }) => id);
    const others = missing.length > 0 ? await readRunRecords(bridge, project, ...missing) : [];
    for (const run of others) runs.set(run.id, run);
    return [...runs.values()].toSorted((a, b) => (a.createdAt > b.createdAt ? -1 : 1));
  }

  async function readShownRuns(): Promise<void> {
    const state = store.get();
    const { project, canvasViewMode, queueItems } = state;
    if (project.draft) return;
    const isBoardShown = canvasViewMode === 'production';
    const shownRunIds = listShownRunIds(state);
    // Asking for the same ids twice is pointless even if one was not found, so a repeated list
    // counts as known. Otherwise each shown run must be in the store. An empty list is unknown
    // until it has been read once, since `listedRunIds` starts undefined.
    const isKnown =
      shownRunIds.join() === listedRunIds ||
      (shownRunIds.length > 0 && shownRunIds.every((runId) => state.runs.some(({ id }) => id === runId)));
    const isShown = ({ activeRunId }: CanvasQueueItem): boolean =>
      activeRunId !== undefined && (isBoardShown || shownRunIds.includes(activeRunId));
    const runs = isBoardShown || !isKnown ? await readRuns(project, queueItems.filter(isShown)) : state.runs;
    const runStates = new Map<string, RunState>(runs.map((run) => [run.id, run]));
    const shownIds = isBoardShown
      ? runStates.keys()
      : [...shownRunIds, findActiveRunId(state)].filter((id) => id !== undefined);
    // The Set keeps a run that is both shown and active from being read twice.
    const read = await Promise.all(
      Array.from(new Set(shownIds), async (runId) => [runId, await readSteps(runId, runStates.get(runId))] as const),
    );
    if (!isOpen(project.id)) return;
    // Noted only after the reads have come through, so one that throws is not mistaken for a list
    // already asked for.
    listedRunIds = shownRunIds.join();
    store.set((current) => ({
      runs: keepReferences(current.runs, runs),
      areRunsRead: true,
      stepsByRunId: read.reduce((known, [runId, steps]) => addSteps(known, runId, steps), current.stepsByRunId),
    }));
  }

  async function readSteps(runId: string, run?: RunState): Promise<CanvasRunStep[]> {
    // Only a run that has ended gets a version. One still going has none and is read every time;
    // an ended one is read again once its `updatedAt` differs.
    const version = run && isTerminalRunStep(run) ? run.updatedAt : undefined;
    const known = store.get().stepsByRunId[runId];
    if (known && version && readVersions.get(runId) === version) return known;
    try {
      const steps = await bridge.listCanvasRunSteps(runId);
      // Set after the answer, so that a failed read is tried again next time.
      if (version) readVersions.set(runId, version);
      return steps;
    } catch {
      return []; // It hides no other one.
    }
  }

  /** Reports come in bursts: whatever changes while it reads is read once more at the end. */
  async function loadRuns(): Promise<void> {
    // Raised before the guard, so a call made during a read leaves its mark for the loop and
    // returns. Three calls during one read lead to one more pass, not three.
    isOutdated = true;
    if (isLoading) return;
    isLoading = true;
    while (isOutdated) {
      // Lowered before the read starts; lowering it afterwards would lose a change that came in
      // meanwhile.
      isOutdated = false;
      // What can't be read leaves all that is known as it is; the next change reads again.
      await readShownRuns().catch(() => undefined);
    }
    isLoading = false;
  }

  /** For whoever has let the main process change the outputs of a run. */
  async function reloadRunSteps(runId: string): Promise<void> {
    // Goes past the version check in `readSteps`, which could answer with the known steps of an
    // ended run. A failure reaches the caller.
    const steps = await bridge.listCanvasRunSteps(runId);
    store.set(({ stepsByRunId }) => ({ stepsByRunId: addSteps(stepsByRunId, runId, steps) }));
  }

  function start(): () => void {
    return combineStops(
      bridge.onCanvasRunnerProgress(follow),
      store.watch(({ project: { id, draft } }) => [id, draft], followProject, true),
      store.watch(
        (state) => [
          state.project.id,
          state.canvasViewMode,
          state.queueItems,
          state.runnerState?.updatedAt,
          listShownRunIds(state).join(),
        ],
        () => void loadRuns(),
      ),
    );
  }

  return { reloadCanvasQueue, reloadRunSteps, start };
}

/**
 * A known run is replaced where it stands; an unknown one goes to the front, as the list is kept
 * newest first.
 */
const putRun = (runs: CanvasWorkflowRun[], run: CanvasWorkflowRun): CanvasWorkflowRun[] =>
  runs.some(({ id }) => id === run.id)
    ? keepReferences(
        runs,
        runs.map((known) => (known.id === run.id ? run : known)),
      )
    : [run, ...runs];

/**
 * Merges into the steps that this run already has and carries over the entries of other runs.
 */
function addSteps(
  known: CanvasState['stepsByRunId'],
  runId: string,
  steps: readonly CanvasRunStep[],
): CanvasState['stepsByRunId'] {
  return keepReferences(known, { ...known, [runId]: mergeRunSteps(known[runId] ?? [], steps) });
}
