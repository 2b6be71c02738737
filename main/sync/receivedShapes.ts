/*
 * Checks payloads that come from the cloud and gives them back as typed records; a value that
 * doesn't fit reads as undefined. Small readers for numbers, times and texts are put together into
 * readers for results, jobs, nodes and runs, and these into payloadShapes, the only export, which
 * is looked up by an item's kind. The string of names handed to a shape lists what a record can't
 * do without, and the table beside it has the reader of each member. The tables are built once, as
 * the module loads, so a reader that goes into a table has to stand above it. No state is kept
 * between two payloads.
 */
import type {
  CanvasAiEditTask,
  CanvasKind,
  CanvasManualOverride,
  CanvasProject,
  CanvasProjectVersion,
  CanvasRepairSource,
} from '../../shared/records/canvas.ts';
import type {
  GenerationJob,
  GenerationJobStatus,
  ImageGenerationJob,
  ImageGenerationResult,
  ProductShotRequest,
  ProviderError,
  TrashedJobResult,
  VideoGenerationJob,
  VideoGenerationRequest,
  VideoGenerationResult,
} from '../../shared/records/generation.ts';
import type { ImageDerivative, ImageDimensions } from '../../shared/records/images.ts';
import type { CloudSyncKind, GalleryItem } from '../../shared/records/library.ts';
import type {
  CanvasNodeGroup,
  CanvasQueueItem,
  CanvasQueueStatus,
  CanvasRunStep,
  CanvasWorkflowRun,
  OrderedModel,
  WorkflowEdge,
  WorkflowNode,
  WorkflowNodeKind,
  WorkflowNodeStatus,
  WorkflowSettings,
  WorkflowSnapshot,
} from '../../shared/records/workflow.ts';
import { isPlainObject } from '../../shared/isPlainObject.ts';
import {
  choice,
  each,
  flag,
  listOf,
  mapped,
  membersOf,
  number as anyNumber,
  oneOf,
  opaque,
  or,
  type Reader,
  record,
  shape,
  text,
} from '../../shared/node/recordReaders.ts';
import type { CloudCanvasSnapshot } from '../library/createCloudCanvasSnapshots.ts';
import { isCanvasProjectVersionReason } from '../library/createCanvasVersions.ts';
import { restWorkflow } from '../library/workflowActivity.ts';

// What the page and the runner rely on in records from the cloud. A new member of a record doesn't compile before it
// stands here; those that only a later version knows pass as they are. Nothing is added that would count as a change.

/** Revisions, versions and places are counted on from here, which the largest numbers don't let anybody do. */
const largest = 1e12;
/**
 * NaN fails the comparison, so 'abc' and a missing value are refused here, as are Infinity and
 * whatever lies beyond 1e12 on either side; 1e12 itself passes. Number() serves the range check
 * alone: '12' is in range, but it still goes to anyNumber as it came, and that decides on its
 * type.
 */
const number: Reader<number> = (value) => (Math.abs(Number(value)) <= largest ? anyNumber(value) : undefined);
/**
 * Parsing is only the test. The value goes on to text as it came and not as a normalized date,
 * because times are part of the digests in recordParts.ts and a rewritten one would look like a
 * change.
 */
const time: Reader<string> = (value) => (Number.isNaN(Date.parse(String(value))) ? undefined : text(value));
const texts = listOf(text);
const numbers = listOf(number);

// Works

const dimensions = shape<ImageDimensions>()('width height', each(number, 'width height'));
/** Nobody compares the details of results, so what the page can't do without is completed. */
const madeResult = {
  ...each(text, 'providerId modelId promptUsed'),
  warnings: or(texts, []),
  createdAt: time,
};
/**
 * A result whose dimensions can't be read gets 0 by 0 instead of being lost. This doesn't disturb
 * the comparison of jobs, since describeParts takes only the ids and places of results and leaves
 * their other members out of the digests.
 */
const imageResult = shape<ImageGenerationResult>()('imagePath dimensions warnings', {
  ...madeResult,
  ...each(text, 'resultId presetId imagePath'),
  dimensions: or(dimensions, { width: 0, height: 0 }),
});
/**
 * There is no resultId here: identifyResult falls back to the videoPath for such results, which is
 * why the path is needed.
 */
const videoResult = shape<VideoGenerationResult>()('videoPath warnings', {
  ...madeResult,
  ...each(text, 'videoPath aspectRatio resolution'),
  durationSeconds: number,
});
/**
 * Wraps a whole image result, so one that is brought back from the bin has the same guarantees as
 * one that was never there. The flag autoTrashedJob has true as its single value; false is not
 * among the choices.
 */
const trashedResult = shape<TrashedJobResult>()('result originalIndex deletedAt', {
  ...each(text, 'resultId cloudItemId cloudAssetId sha256 cloudState cloudError'),
  result: imageResult,
  originalIndex: number,
  deletedAt: time,
  autoTrashedJob: oneOf([true] as const),
});
const imageDerivative = shape<ImageDerivative>()('kind sourceImagePath targetAspectRatio', {
  ...each(text, 'kind sourceImagePath targetAspectRatio'),
  createdAt: time,
  billedPoints: number,
});
/**
 * Only providerId is needed. Settings such as quality or exportFormat are read as plain text, so a
 * value that this version doesn't know is no reason to refuse the job.
 */
const imageRequest = shape<ProductShotRequest>()('providerId', {
  ...each(
    text,
    'providerId modelId sourceImagePath maskImagePath referenceImagePath idempotencyKey purpose background',
  ),
  ...each(text, 'generationCapability fidelity quality sizePresetId productBrief styleGuide posterCopy aspectRatio'),
  ...each(texts, 'referenceImagePaths presetIds'),
  productName: text,
  sourceDerivative: imageDerivative,
  outputCount: number,
  exportFormat: text,
});
const videoRequest = shape<VideoGenerationRequest>()('providerId', {
  ...each(text, 'sourceImagePath productName idempotencyKey providerId modelId prompt aspectRatio resolution'),
  ...each(flag, 'watermark enableAudio'),
  durationSeconds: number,
});
const providerError = shape<ProviderError>()('message', {
  ...each(text, 'providerId presetId code message'),
  retryable: flag,
});
const jobStatus = { queued: 1, running: 1, completed: 1, partial: 1, failed: 1, canceled: 1 } as const;
/**
 * Shared by image and video jobs. Unreadable errors become an empty list, so a job isn't refused
 * for them although neededOfJobs names them.
 */
const job = {
  ...each(text, 'id userId sourceImagePath remoteJobId'),
  ...each(time, 'createdAt updatedAt cancelRequestedAt'),
  status: choice<GenerationJobStatus>(jobStatus),
  errors: or(listOf(providerError), []),
  chargedPoints: number,
};
const neededOfJobs = 'id request results status errors sourceImagePath createdAt updatedAt';
/**
 * The mediaType isn't among the needed members, so a job without one counts as an image job. Only
 * this kind has trashedResults, whose entries hold image results.
 */
const imageJob = shape<ImageGenerationJob>()(neededOfJobs, {
  ...job,
  mediaType: choice({ image: 1 }),
  request: imageRequest,
  results: listOf(imageResult),
  trashedResults: listOf(trashedResult),
  promptSnapshots: membersOf(text),
  browserRecoveredMetadata: opaque,
  seriesGenerationStrategy: text,
});
/**
 * Any text will do as mediaType, because payloadShapes sends a job here only after it has found
 * 'video' there.
 */
const videoJob = shape<VideoGenerationJob>()(neededOfJobs, {
  ...job,
  mediaType: text,
  request: videoRequest,
  results: listOf(videoResult),
});

const mediaType = choice<GalleryItem['mediaType']>({ image: 1, video: 1 });
/**
 * Dimensions have no fallback here, unlike those of a result. All members of an item but sortOrder
 * go into its content digest, so an added 0 by 0 would count as an edit.
 */
const galleryItem = shape<GalleryItem>()('id imagePath mediaType title sortOrder createdAt', {
  ...each(text, 'id userId imagePath title providerId modelId jobId presetId'),
  mediaType,
  sortOrder: number,
  createdAt: time,
  dimensions,
});

// Canvases

const repairSource = shape<CanvasRepairSource>()('imagePath', {
  ...each(text, 'kind imagePath originalPath title providerId modelId jobId presetId projectId nodeId runId stepId'),
  ...each(number, 'naturalWidth naturalHeight outputIndex graphRevision documentRevision'),
  cropRect: opaque,
});
const manualOverride = shape<CanvasManualOverride>()('outputIndex imagePath source', {
  ...each(number, 'outputIndex graphRevision'),
  ...each(text, 'imagePath originalPath repairProjectId'),
  source: repairSource,
  appliedAt: time,
  enabled: flag,
});
/**
 * Spread into both nodes and run steps, so a member added here is accepted in both.
 */
const outputChoice = {
  selectedOutputIndex: number,
  ...each(numbers, 'selectedOutputIndices dismissedOutputIndices'),
  manualOverrides: listOf(manualOverride),
};
/** A card of a later version stays on the canvas. No kind is called like a member that every object has. */
const nodeKind: Reader<WorkflowNodeKind> = (value) =>
  typeof value === 'string' && !(value in {}) ? (value as WorkflowNodeKind) : undefined;
const nodeStatus = choice<WorkflowNodeStatus>({ idle: 1, ready: 1, running: 1, done: 1, failed: 1 });
/**
 * Needed are only the identity, the kind and the place on the canvas. The status may be missing,
 * but unlike the kind it is limited to the five that are known here.
 */
const workflowNode = shape<WorkflowNode>()('id kind title x y width height', {
  ...outputChoice,
  ...each(text, 'id title error presetId prompt negativePrompt note generatedPrompt providerId modelId quality'),
  ...each(text, 'sizePresetId generationCapability aspectRatio exportFormat referenceImagePath promptProviderId'),
  ...each(text, 'promptModelId resolution sourcePath resultPath runId runProduct jobId mediaDisplayMode'),
  ...each(number, 'x y width height outputCount durationSeconds orderCount'),
  ...each(flag, 'manualPromptEdited enableAudio stale'),
  ...each(texts, 'queueImagePaths selectedQueueImagePaths resultPaths filledOrders productsTogether passedResults'),
  kind: nodeKind,
  status: nodeStatus,
  queueImageNames: membersOf(text),
  resultChoices: membersOf(texts),
  resultProducts: membersOf(text),
  resultWishes: membersOf(text),
  resultPoints: membersOf(number),
  orderedModel: shape<OrderedModel>()('insteadOf', each(text, 'insteadOf providerId modelId quality sizePresetId')),
  sourceDimensions: dimensions,
  resultMediaType: mediaType,
  repairSource,
});
/** Graphs of older versions get their ports when they are read here. */
const workflowEdge = shape<WorkflowEdge>()(
  'id fromNodeId toNodeId',
  each(text, 'id fromNodeId fromPort toNodeId toPort dataType'),
);
const nodeGroup = shape<CanvasNodeGroup>()('id title nodeIds', {
  ...each(text, 'id title'),
  nodeIds: texts,
  collapsed: flag,
});
/**
 * The satisfies clause lists every key of WorkflowSettings, so a setting that is added to the type
 * breaks the build until it has a reader here.
 */
const workflowSettings = record<WorkflowSettings>({}, {
  ...each(text, 'templateId runnerIntent watchDirectory outputDirectory typedNodeId promptProviderId promptModelId'),
  ...each(number, 'templateLayoutVersion maxParallelNodes'),
  ...each(flag, 'continueOnError watchEnabled'),
  agreedPoints: opaque,
  groups: listOf(nodeGroup),
} satisfies Record<keyof WorkflowSettings, unknown>);
/**
 * The nodes have to be a list, but their entries are not looked into, whereas workflowNodes and
 * workflowEdges are read member by member. These two aren't needed, so a canvas without a workflow
 * passes.
 */
const canvasProject = shape<CanvasProject>()('id canvasKind title width height background nodes createdAt updatedAt', {
  ...each(text, 'id userId title background thumbnailPath'),
  ...each(number, 'width height workflowSchemaVersion graphRevision'),
  ...each(listOf(opaque), 'nodes workflowQueue legacyWorkflowActivity'),
  ...each(opaque, 'personalCanvasHistory viewport'),
  ...each(flag, 'gridEnabled snapEnabled'),
  ...each(time, 'createdAt updatedAt'),
  canvasKind: choice<CanvasKind>({ personal: 1, infinite: 1 }),
  workflowNodes: listOf(workflowNode),
  workflowEdges: listOf(workflowEdge),
  workflowSettings,
  repairSource,
  selectedNodeIds: texts,
});

const queueStatus = choice<CanvasQueueStatus>({
  pending: 1,
  running: 1,
  completed: 1,
  partial: 1,
  failed: 1,
  blocked: 1,
  canceled: 1,
});
/** Other apps also send what they are at work on. Nobody here is. */
const restingStatus = mapped(queueStatus, (status) => (status === 'running' ? 'pending' : status));
/**
 * An item that arrives as 'running' is read as 'pending'; the other six statuses stay as they are.
 */
const queueItem = shape<CanvasQueueItem>()(
  'id sourcePath originalPath displayName contentHash status sortOrder attempt createdAt updatedAt',
  {
    ...each(text, 'id projectId userId sourcePath originalPath displayName contentHash activeRunId error'),
    ...each(number, 'sortOrder attempt'),
    ...each(time, 'createdAt updatedAt'),
    agreedPoints: opaque,
    status: restingStatus,
  },
);
const workflowSnapshot = shape<WorkflowSnapshot>()('nodes edges settings', {
  nodes: listOf(workflowNode),
  edges: listOf(workflowEdge),
  settings: workflowSettings,
});
/**
 * The snapshot is needed. The earlier runs that packRuns moves under item carry a workflow number
 * in its place, so they fit this reader only after unpackRuns has given each its snapshot back.
 */
const workflowRun = shape<CanvasWorkflowRun>()(
  'id queueItemId graphRevision status workflowSnapshot createdAt updatedAt',
  {
    ...each(text, 'id projectId queueItemId userId error'),
    ...each(time, 'createdAt startedAt finishedAt updatedAt'),
    graphRevision: number,
    status: queueStatus,
    workflowSnapshot,
  },
);
/**
 * The runId leads to the run that the step belongs to; listEarlierSteps and packRuns sort steps by
 * it, so a step without one would have no run to travel with.
 */
const runStep = shape<CanvasRunStep>()(
  'id runId nodeId nodeTitle status attempt idempotencyKey outputPaths stale createdAt updatedAt',
  {
    ...outputChoice,
    ...each(text, 'id runId nodeId nodeTitle idempotencyKey remoteJobId prompt error'),
    ...each(number, 'attempt estimatedPoints chargedPoints'),
    ...each(time, 'createdAt startedAt finishedAt updatedAt'),
    status: restingStatus,
    outputPaths: texts,
    stale: flag,
  },
);
const canvasVersion = shape<CanvasProjectVersion>()('id version reason snapshot createdAt', {
  ...each(text, 'id projectId userId thumbnailPath'),
  // Versions are whole numbers from 1 on. 0, 2.5 and the text '3' give undefined, since
  // Number.isInteger doesn't convert text, and the bounded reader then also refuses 1e12 + 1.
  version: (version) => (Number.isInteger(version) && Number(version) > 0 ? number(version) : undefined),
  // The known reasons are kept in createCanvasVersions.ts, so a new one is added there and is
  // accepted here without another list.
  reason: (reason) => (isCanvasProjectVersionReason(reason) ? reason : undefined),
  snapshot: canvasProject,
  createdAt: time,
});
/**
 * Only the project is needed; the five lists may be missing. Its settings are put to rest after
 * the project has been read, so restWorkflow gets settings that have passed their reader, or
 * undefined if there are none. Of an AI task just the requestId is checked.
 */
const canvas = shape<CloudCanvasSnapshot>()('project', {
  // Other apps send what they have started. That is no edit.
  project: mapped(canvasProject, (project) => ({
    ...project,
    workflowSettings: restWorkflow(project.workflowSettings),
  })),
  queue: listOf(queueItem),
  runs: listOf(workflowRun),
  steps: listOf(runStep),
  versions: listOf(canvasVersion),
  aiTasks: listOf(record<CanvasAiEditTask>({ requestId: text })),
});

/** A canvas with such extensions is refused, and asked for again. */
const hasOddLists = (payload: unknown): payload is object =>
  isPlainObject(payload) &&
  [payload.versions, payload.aiTasks].some((list) => list !== undefined && !Array.isArray(list));

/** What an item holds, by its kind. */
export const payloadShapes: Record<CloudSyncKind, Reader<object>> = {
  history_job: shape<{ job: GenerationJob }>()('job', {
    // Only 'video' leads to the video reader. A missing or unknown mediaType, or a job that is no
    // object at all, goes to imageJob and is judged there.
    job: (value) => (isPlainObject(value) && value.mediaType === 'video' ? videoJob : imageJob)(value),
  }),
  gallery_item: shape<{ item: GalleryItem }>()('item', { item: galleryItem }),
  // Odd lists are looked for before anything is read, and such a payload is handed on as it came.
  // With versions set to {} or null it takes this way; with versions left out it goes through the
  // canvas reader.
  canvas_project: (payload) => (hasOddLists(payload) ? payload : canvas(payload)),
};
