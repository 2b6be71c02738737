import type { ImageGenerationCapability } from '../domesticImageModels.ts';
import type { CanvasManualOverride, CanvasRepairSource } from './canvas.ts';
import type { ImageDimensions } from './images.ts';

export type WorkflowNodeKind =
  | 'imageQueue'
  | 'loop'
  | 'upload'
  | 'repairResult'
  | 'prompt'
  | 'promptExtract'
  | 'collection'
  | 'result'
  | 'detailPage'
  | 'export'
  | 'note'
  | 'video'
  | 'productShot'
  | 'imageToImage'
  | 'textToImage';

export type WorkflowNodeStatus = 'idle' | 'ready' | 'running' | 'done' | 'failed';
export type WorkflowPortType = 'image' | 'prompt' | 'bundle' | 'video';
export type WorkflowPortId = WorkflowPortType | 'sourceImage' | 'items';

export interface OrderedModel {
  insteadOf: string;
  providerId?: string;
  modelId?: string;
  quality?: string;
  sizePresetId?: string;
}

/** One node of a workflow. Which of the optional fields it carries depends on its kind. */
export interface WorkflowNode {
  id: string;
  kind: WorkflowNodeKind;
  title: string;
  x: number;
  y: number;
  width: number;
  height: number;
  status: WorkflowNodeStatus;
  error?: string;
  presetId?: string;
  prompt?: string;
  negativePrompt?: string;
  manualPromptEdited?: boolean;
  note?: string;
  generatedPrompt?: string;
  providerId?: string;
  modelId?: string;
  quality?: string;
  sizePresetId?: string;
  /** What its card shows, and what is ordered, while the cloud doesn't offer the choice that is named with it. */
  orderedModel?: OrderedModel;
  generationCapability?: ImageGenerationCapability;
  outputCount?: number;
  aspectRatio?: string;
  exportFormat?: string;
  referenceImagePath?: string;
  promptProviderId?: string;
  promptModelId?: string;
  durationSeconds?: number;
  resolution?: string;
  enableAudio?: boolean;
  sourcePath?: string;
  sourceDimensions?: ImageDimensions;
  queueImagePaths?: string[];
  /** What the user calls them, by the names of the copies, which say nothing. */
  queueImageNames?: Record<string, string>;
  /** Absent: every queue image counts as ticked. */
  selectedQueueImagePaths?: string[];
  resultPath?: string;
  resultPaths?: string[];
  resultMediaType?: 'image' | 'video';
  /** The last run of the node alone, outside a run of the workflow. The keys of what it has ordered begin with it. */
  runId?: string;
  /** What that run consists of. */
  orderCount?: number;
  /** The keys of those orders that have brought results. */
  filledOrders?: string[];
  /** The only product that it was for, by the name of the queue's copy. */
  runProduct?: string;
  /** The products that its results were made for, by the names of the files. */
  resultProducts?: Record<string, string>;
  /** What they were to show, likewise: equal where the same was asked for, however often. */
  resultWishes?: Record<string, string>;
  /** What they have cost, by the names of the files; that of a text by no name. */
  resultPoints?: Record<string, number>;
  jobId?: string;
  selectedOutputIndex?: number;
  selectedOutputIndices?: number[];
  dismissedOutputIndices?: number[];
  /** What was ticked by hand, by what the card was asked for then, as `resultWishes` name it. */
  resultChoices?: Record<string, string[]>;
  /** The products that were ticked by hand last: together they make one picture behind. */
  productsTogether?: string[];
  /** What follows from these, by name. Ticks that differ were set by hand, or by an earlier version. */
  passedResults?: string[];
  manualOverrides?: CanvasManualOverride[];
  /** An input changed after the results were made. */
  stale?: boolean;
  repairSource?: CanvasRepairSource;
  mediaDisplayMode?: 'scroll' | 'expanded';
}

export interface WorkflowEdge {
  id: string;
  fromNodeId: string;
  fromPort: WorkflowPortId;
  toNodeId: string;
  toPort: WorkflowPortId;
  dataType: WorkflowPortType;
}

export interface CanvasNodeGroup {
  id: string;
  title: string;
  nodeIds: string[];
  collapsed: boolean;
}

export interface WorkflowSettings {
  templateId: string;
  templateLayoutVersion?: number;
  runnerIntent: 'running' | 'paused';
  /** What the user has agreed to last. It holds for all that is added while the workflow runs. */
  agreedPoints?: AgreedPoints;
  /** The node whose text is being typed while the workflow runs: it may hold half a sentence. */
  typedNodeId?: string;
  /** 1 to 5. */
  maxParallelNodes: number;
  continueOnError: boolean;
  watchEnabled?: boolean;
  watchDirectory?: string;
  outputDirectory?: string;
  promptProviderId?: string;
  promptModelId?: string;
  groups?: CanvasNodeGroup[];
}

export interface WorkflowGraph {
  nodes: readonly WorkflowNode[];
  edges: readonly WorkflowEdge[];
}

export interface WorkflowSnapshot extends WorkflowGraph {
  nodes: WorkflowNode[];
  edges: WorkflowEdge[];
  settings: WorkflowSettings;
}

export type CanvasQueueStatus = 'pending' | 'running' | 'completed' | 'partial' | 'failed' | 'blocked' | 'canceled';

/** One product image queued in one workflow project. */
export interface CanvasQueueItem {
  id: string;
  projectId: string;
  userId: string;
  sourcePath: string;
  originalPath: string;
  displayName: string;
  contentHash: string;
  status: CanvasQueueStatus;
  sortOrder: number;
  attempt: number;
  activeRunId?: string;
  error?: string;
  /** What was agreed to on this computer. Only the page is told. */
  agreedPoints?: AgreedPoints;
  createdAt: string;
  updatedAt: string;
}

/**
 * What may be made of a picture, and for how much: the credits by node, null where nobody knew a price. How it is made, the
 * workflow says when its turn comes.
 */
export type AgreedPoints = Record<string, number | null>;

/** One execution of a frozen copy of a project's graph for one queue item. */
export interface CanvasWorkflowRun {
  id: string;
  projectId: string;
  queueItemId: string;
  userId: string;
  graphRevision: number;
  status: CanvasQueueStatus;
  workflowSnapshot: WorkflowSnapshot;
  error?: string;
  createdAt: string;
  startedAt?: string;
  finishedAt?: string;
  updatedAt: string;
}

/** One node within a run. */
export interface CanvasRunStep {
  id: string;
  runId: string;
  nodeId: string;
  nodeTitle: string;
  status: CanvasQueueStatus;
  attempt: number;
  idempotencyKey: string;
  remoteJobId?: string;
  outputPaths: string[];
  selectedOutputIndex?: number;
  selectedOutputIndices?: number[];
  dismissedOutputIndices?: number[];
  manualOverrides?: CanvasManualOverride[];
  estimatedPoints?: number;
  chargedPoints?: number;
  stale: boolean;
  prompt?: string;
  error?: string;
  createdAt: string;
  startedAt?: string;
  finishedAt?: string;
  updatedAt: string;
}

/** Which outputs of a step go on, and which steps of its run are outdated with that. */
export interface RunStepChoice extends Pick<
  CanvasRunStep,
  'selectedOutputIndex' | 'selectedOutputIndices' | 'dismissedOutputIndices'
> {
  staleNodeIds: string[];
}

export interface CanvasRunnerState {
  projectId: string;
  status: 'paused' | 'running' | 'blocked' | 'waiting';
  intent: 'running' | 'paused';
  activeQueueItemId?: string;
  activeRunId?: string;
  pendingCount: number;
  runningCount: number;
  completedCount: number;
  failedCount: number;
  blockedReason?: string;
  updatedAt: string;
}

export interface CanvasRunnerProgress {
  projectId: string;
  state: CanvasRunnerState;
  queueItem?: CanvasQueueItem;
  run?: CanvasWorkflowRun;
  step?: CanvasRunStep;
  source?: 'manual' | 'watch-folder';
  discoveredCount?: number;
}
