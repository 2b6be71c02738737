import type { LensmoraApi } from '../../bridge/createLensmoraApi.ts';
import { keep } from '../page/pageStorage.ts';
import { combineStops } from '../utils/combineStops.ts';
import { createStore } from '../utils/createStore.ts';
import { errorMessage } from '../utils/errorMessage.ts';
import { createArrangement } from './arrangement/createArrangement.ts';
import type { CanvasContext } from './CanvasContext.ts';
import { type CanvasState, createCanvasState } from './CanvasState.ts';
import { createCanvasEditing } from './createCanvasEditing.ts';
import { createDrawing } from './createDrawing.ts';
import { createRunGuards } from './createRunGuards.ts';
import type { InfiniteCanvasWorkspaceProps } from './InfiniteCanvasWorkspaceProps.ts';
import { createNodeCards } from './nodes/createNodeCards.ts';
import { createCanvasProjects } from './project/createCanvasProjects.ts';
import { createCanvasSaving } from './project/createCanvasSaving.ts';
import { createPreferredDraft } from './project/createInfiniteCanvasDraft.ts';
import { createTemplates } from './project/createTemplates.ts';
import { followReceivedProjects } from './project/followReceivedProjects.ts';
import { createNodeCancels } from './runs/createNodeCancels.ts';
import { createNodeRuns } from './runs/createNodeRuns.ts';
import { createQueueNodes } from './runs/createQueueNodes.ts';
import { createRangeRuns } from './runs/createRangeRuns.ts';
import { createRunnerFollower } from './runs/createRunnerFollower.ts';
import { createRunnerQueue, type RunnerQueue } from './runs/createRunnerQueue.ts';
import { settleResults } from './runs/settleResults.ts';
import { createWorkflowRun } from './runs/createWorkflowRun.ts';
import { tellRunnerNews } from './runs/tellRunnerNews.ts';
import { createCanvasSelection } from './stage/createCanvasSelection.ts';
import { createCanvasView } from './stage/createCanvasView.ts';
import { createConnections } from './stage/createConnections.ts';
import { createNodeAdditions } from './stage/createNodeAdditions.ts';
import { createNodeCopies } from './stage/createNodeCopies.ts';
import { createNodeDrag } from './stage/createNodeDrag.ts';
import { createStageFrame } from './stage/createStageFrame.ts';
import { createStageGestures } from './stage/createStageGestures.ts';
import { createStageKeys } from './stage/createStageKeys.ts';

export type CanvasWorkspace = ReturnType<typeof createCanvasWorkspace>;
export type CanvasCore = ReturnType<typeof createCanvasCore>;

/**
 * The infinite canvas without its looks: one state, and the controllers that change it.
 *
 * The core opens, edits and saves the project. What works on it is built on the core and added below, each in a folder
 * of its own: `stage/` (view, selection, gestures, edges), `nodes/` (cards with their settings and results), `runs/`
 * (nodes, queues, the whole workflow). A controller is a function `createX(core, …)` that answers its operations, and a
 * `start` when it listens to something; `start` answers the function that stops it. Components reach all of it through
 * `useCanvas` and `useCanvasState`.
 *
 * The view changes with each movement of the pointer, so select no more of the state than you draw.
 */
export function createCanvasWorkspace(bridge: LensmoraApi, props: InfiniteCanvasWorkspaceProps) {
  const core = createCanvasCore(bridge, props);
  settleResults(core);
  const queue = createRunnerQueue(core);
  const stage = createCanvasStage(core, queue);
  const nodes = createNodeCards(core);
  const runs = createCanvasRuns(core, queue);

  /** Brings the canvas to life, until the returned function is called. */
  function start(): () => void {
    const { listCanvasProjects, saveCanvasProject }: Partial<LensmoraApi> = bridge;
    if (!listCanvasProjects || !saveCanvasProject) {
      // The page is newer than the program behind it. Nothing that needs it can be pressed.
      core.store.set({ busy: true });
      core.showCanvasMessage('无限画布接口还未加载。请重新构建主进程并重启软件。');
      return () => undefined;
    }
    const parts = [core.runner, core.frame, stage, runs, core.projects, core.saving];
    return combineStops(keepCanvasViewMode(core), followReceivedProjects(core), ...parts.map((part) => part.start()));
  }

  return { ...core, stage, nodes, runs, start };
}

/** Moves the view, the selection and the nodes with the pointer and the keyboard, and connects the nodes. */
function createCanvasStage(core: CanvasCore, queue: RunnerQueue) {
  const view = createCanvasView(core);
  const selection = createCanvasSelection(core, view);
  const copies = createNodeCopies(core, selection, queue);
  return {
    ...view,
    ...selection,
    ...copies,
    ...createStageGestures(core, view, selection),
    ...createNodeDrag(core),
    ...createNodeAdditions(core, view, selection),
    ...createConnections(core, selection),
    start: createStageKeys(core, selection, copies).start,
  };
}

/** Runs single nodes in the page and the whole workflow in the main process, and fills the queues that feed them. */
function createCanvasRuns(core: CanvasCore, queue: RunnerQueue) {
  const cancels = createNodeCancels(core);
  const workflowRun = createWorkflowRun(core, queue);
  const nodeRuns = createNodeRuns(core, cancels, workflowRun);

  const start = (): (() => void) => combineStops(cancels.start(), nodeRuns.start(), tellRunnerNews(core));

  return {
    ...cancels,
    ...nodeRuns,
    ...createRangeRuns(core, nodeRuns),
    ...queue,
    ...createQueueNodes(core, queue, workflowRun),
    ...workflowRun,
    start,
  };
}

/** All but what the user touches: enough to open, change and save projects. */
export function createCanvasCore(bridge: LensmoraApi, props: InfiniteCanvasWorkspaceProps) {
  const store = createStore<CanvasState>(createCanvasState(props, createPreferredDraft(props)));
  const showCanvasMessage = (text: string): void =>
    store.set(({ statusMessageSerial }) => ({
      statusMessage: text,
      statusMessageSerial: text ? statusMessageSerial + 1 : statusMessageSerial,
    }));
  const context: CanvasContext = {
    store,
    bridge,
    elements: { stage: null },
    localGenerations: new Map(),
    showCanvasMessage,
    tellFailure: (action) =>
      void action.catch((error: unknown) => showCanvasMessage(errorMessage(error, '操作未完成，请重试。'))),
  };
  const guards = createRunGuards(context);
  const drawing = createDrawing(store);
  const editing = createCanvasEditing(context, guards);
  const frame = createStageFrame(context);
  const arrangement = createArrangement(context, editing, frame);
  const saving = createCanvasSaving(context);
  const projects = createCanvasProjects(context, guards, editing, saving);
  const templates = createTemplates(context, guards, editing);
  const runner = createRunnerFollower(context);
  return { ...context, drawing, guards, editing, frame, arrangement, saving, projects, templates, runner };
}

const viewModeKey = 'lensmora.infiniteCanvasViewMode';

/** Shows the view that was last chosen on this computer, and remembers each choice. */
function keepCanvasViewMode({ store }: Pick<CanvasContext, 'store'>): () => void {
  store.set({ canvasViewMode: localStorage.getItem(viewModeKey) === 'production' ? 'production' : 'workflow' });
  return store.watch(
    ({ canvasViewMode }) => [canvasViewMode],
    () => keep(viewModeKey, store.get().canvasViewMode),
    true,
  );
}
