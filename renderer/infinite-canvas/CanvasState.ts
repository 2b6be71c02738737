import type { CanvasPoint, CanvasRect, CanvasSize } from '../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { CanvasProject, CanvasProjectSummary } from '../../shared/records/canvas.ts';
import type {
  AgreedPoints,
  CanvasQueueItem,
  CanvasRunnerState,
  CanvasRunStep,
  CanvasWorkflowRun,
  WorkflowPortId,
  WorkflowPortType,
} from '../../shared/records/workflow.ts';
import type { InfiniteCanvasWorkspaceProps } from './InfiniteCanvasWorkspaceProps.ts';
import type { CanvasContent } from './project/mergeCanvasProjects.ts';
import type { NodeWish } from './runs/chooseResults.ts';

/** Everything the canvas knows. Only `props` comes from outside. */
export interface CanvasState extends ProjectState, StageState, RunState {
  /** What the app around the canvas gives it; the newest. */
  props: InfiniteCanvasWorkspaceProps;
}

/** `draft`: never saved, its id is one of the page's own. */
export type OpenCanvasProject = CanvasProject & { draft: boolean };

interface ProjectState {
  /** The user's saved workflows, newest first. */
  projects: CanvasProjectSummary[];
  renamingProjectId: string | null;
  titleDraft: string;
  /** Changes of its graph go through `canvas.editing`, which keeps them undoable and marks them unsaved. */
  project: OpenCanvasProject;
  /** Whose text is being typed. */
  typedNodeId: string | null;
  /** Has changes that are not stored. */
  dirty: boolean;
  /** A project is being opened, renamed, copied, deleted or saved by hand. */
  busy: boolean;
  saveStatus: 'idle' | 'saving' | 'saved' | 'failed';
  statusMessage: string;
  /** Raised by every message, so that the same text shown twice is announced twice. */
  statusMessageSerial: number;
  undoStack: CanvasUndoSnapshot[];
  redoStack: CanvasUndoSnapshot[];
}

export interface CanvasUndoSnapshot extends CanvasContent {
  workflowQueue: unknown[];
  viewport: CanvasViewport;
  selectedNodeId: string | null;
  selectedNodeIds: string[];
  /** For an edit of what the project doesn't hold, such as the choices among the results of a run. */
  elsewhere?: { undo: () => Promise<void>; redo: () => Promise<void> };
}

/** Point on the stage = point in the world × zoom + pan. */
export interface CanvasViewport {
  panX: number;
  panY: number;
  zoom: number;
}

export interface StageState {
  canvasViewMode: 'workflow' | 'production';
  viewport: CanvasViewport;
  /** The view of the open project has been fitted or restored. */
  viewInitialized: boolean;
  /** 0 × 0 until it is measured. */
  stageSize: CanvasSize;
  /** The primary one; normally the last of `selectedNodeIds`. */
  selectedNodeId: string | null;
  selectedNodeIds: string[];
  /** Selected by the canvas to show what it has added or runs: the user has not chosen these cards together. */
  offeredNodeIds: string[];
  selectedEdgeId: string | null;
  /** The output that the next click on an input connects. */
  connectingPort: { nodeId: string; port: WorkflowPortId; dataType: WorkflowPortType } | null;
  /** On the stage, not in the world. */
  marqueeRect: CanvasRect | null;
  /**
   * Menus stand at the pointer's place in the window. This one also knows the place in the world; the keyboard points at
   * none.
   */
  stageMenu: (CanvasPoint & { worldPoint?: CanvasPoint }) | null;
  nodeMenu: (CanvasPoint & { nodeId: string }) | null;
  edgeMenu: (CanvasPoint & { edgeId: string }) | null;
  /** "node id:output index" of an output whose choice is being stored. */
  pendingCandidateKey: string | null;
}

interface RunState {
  /** The queue that the main process works off for the open project. */
  queueItems: CanvasQueueItem[];
  /** The user's choice; it gives way to others while it sits out of the next run. */
  selectedQueueItemId: string | null;
  /** It sat out already when it was chosen. */
  isLeftOutShown: boolean;
  /** The products that were shown when a node was last run. */
  heldItemIds: string[];
  isQueueRead: boolean;
  areRunsRead: boolean;
  runnerState: CanvasRunnerState | null;
  /** The newest first. */
  runs: CanvasWorkflowRun[];
  /** As far as they are shown. */
  stepsByRunId: Record<string, CanvasRunStep[]>;
  selectedRunIdByQueueItemId: Record<string, string>;
  /** The user asked for this run: its results are shown even where a node has newer ones of its own. */
  isRunPinned: boolean;
  /** The whole workflow is being started or stopped: nothing may be edited or saved meanwhile. */
  runTransitionActive: boolean;
  /** Several nodes are being run one after another by the page. */
  rangeRunActive: boolean;
  rangeView: RangeView | null;
  /** What the nodes have ordered for it, or would have when it began: whatever is changed meanwhile, that flows on. */
  rangeWishes: Record<string, readonly NodeWish[]>;
  runConfirmation: WorkflowRunConfirmation | null;
  runConfirming: boolean;
  /** Nodes that the page itself runs, in the order in which they started; mirrors `localGenerations`. */
  localRunningNodeIds: string[];
}

/** What a range began with: it ends with the same, whatever is ticked, taken out or looked at meanwhile. */
export interface RangeView extends Pick<RunState, 'queueItems' | 'selectedRunIdByQueueItemId' | 'isRunPinned'> {
  /** By the ids of the queue nodes. */
  photos: Record<string, string[]>;
}

/** What a run of the whole workflow will do and cost, for the user to confirm. */
export interface WorkflowRunConfirmation {
  projectId: string;
  projectTitle: string;
  agreedPoints: AgreedPoints;
  /** The state of each in words. */
  images: { queueItemId: string; path: string; name: string; status: string; estimatedPoints?: number }[];
  /** Without an estimate where no price is known. */
  nodes: { id: string; title: string; parameters: string[]; prompt?: string; estimatedPoints?: number }[];
  /** What is there already and would come out alike is neither made nor paid again. */
  keptResultCount?: number;
  /** Products that were ticked, too, and stay as they are. */
  finishedCount?: number;
  /** Products that are finished, and are made and paid anew all the same. */
  remadeCount?: number;
  /** Only these products are run again: the workflow itself stays as it is. */
  isRetry?: boolean;
  estimatedPointsPerImage: number;
  estimatedTotalPoints: number;
}

export const noMenus = { stageMenu: null, nodeMenu: null, edgeMenu: null } satisfies Partial<StageState>;

export const noSelection = {
  ...noMenus,
  selectedNodeId: null,
  selectedNodeIds: [],
  offeredNodeIds: [],
  selectedEdgeId: null,
  connectingPort: null,
  marqueeRect: null,
} satisfies Partial<StageState>;

export const noRuns = {
  queueItems: [],
  selectedQueueItemId: null,
  isLeftOutShown: false,
  heldItemIds: [],
  isQueueRead: false,
  areRunsRead: false,
  runnerState: null,
  runs: [],
  stepsByRunId: {},
  selectedRunIdByQueueItemId: {},
  isRunPinned: false,
} satisfies Partial<RunState>;

export const originalViewport: CanvasViewport = { panX: 0, panY: 0, zoom: 1 };

export function createCanvasState(props: InfiniteCanvasWorkspaceProps, project: OpenCanvasProject): CanvasState {
  return {
    props,
    projects: [],
    renamingProjectId: null,
    titleDraft: '',
    project,
    typedNodeId: null,
    dirty: false,
    // The remembered project is opened first.
    busy: props.activeProjectId !== null,
    saveStatus: 'idle',
    statusMessage: '',
    statusMessageSerial: 0,
    undoStack: [],
    redoStack: [],
    canvasViewMode: 'workflow',
    viewport: originalViewport,
    viewInitialized: false,
    stageSize: { width: 0, height: 0 },
    ...noSelection,
    pendingCandidateKey: null,
    ...noRuns,
    runTransitionActive: false,
    rangeRunActive: false,
    rangeView: null,
    rangeWishes: {},
    runConfirmation: null,
    runConfirming: false,
    localRunningNodeIds: [],
  };
}
