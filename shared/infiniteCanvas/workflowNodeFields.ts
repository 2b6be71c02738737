import type { WorkflowNode } from '../records/workflow.ts';

/**
 * What each field of a node is about; a new one doesn't compile before it stands here.
 * - `setting`: what the node makes follows from it. With another one it is another run, and earlier results are outdated.
 * - `company`: outdates results too, but a queued picture is made alike whichever others lie beside it.
 * - `choice`: which of its results the node passes on.
 * - `result`: what has become of it.
 * - `words`: what people tell each other with it.
 */
const fieldKinds = {
  prompt: 'setting',
  presetId: 'setting',
  providerId: 'setting',
  modelId: 'setting',
  quality: 'setting',
  sizePresetId: 'setting',
  generationCapability: 'setting',
  outputCount: 'setting',
  aspectRatio: 'setting',
  exportFormat: 'setting',
  referenceImagePath: 'setting',
  promptProviderId: 'setting',
  promptModelId: 'setting',
  durationSeconds: 'setting',
  resolution: 'setting',
  enableAudio: 'setting',
  sourcePath: 'setting',
  queueImagePaths: 'company',
  selectedQueueImagePaths: 'company',
  negativePrompt: 'company', // nothing is ordered with it
  selectedOutputIndex: 'choice',
  selectedOutputIndices: 'choice',
  dismissedOutputIndices: 'choice',
  manualOverrides: 'choice',
  status: 'result',
  error: 'result',
  runId: 'result',
  orderCount: 'result',
  filledOrders: 'result',
  runProduct: 'result',
  resultProducts: 'result',
  resultPoints: 'result',
  resultPath: 'result',
  resultPaths: 'result',
  resultMediaType: 'result',
  jobId: 'result',
  generatedPrompt: 'result',
  id: 'other',
  kind: 'other',
  title: 'words',
  x: 'other',
  y: 'other',
  width: 'other',
  height: 'other',
  note: 'words',
  stale: 'other',
  manualPromptEdited: 'other',
  orderedModel: 'other',
  sourceDimensions: 'other',
  queueImageNames: 'other',
  repairSource: 'other',
  mediaDisplayMode: 'other',
} satisfies Record<keyof WorkflowNode, 'setting' | 'company' | 'choice' | 'result' | 'words' | 'other'>;

type Field = keyof WorkflowNode;

/** What is ordered where an image node says nothing. */
export const orderDefaults = {
  presetId: 'scene',
  quality: 'standard',
  outputCount: 1,
  aspectRatio: '1:1',
  exportFormat: 'png',
} as const satisfies Partial<WorkflowNode>;

export const listNodeFields = (...kinds: (typeof fieldKinds)[Field][]): Field[] =>
  (Object.keys(fieldKinds) as Field[]).filter((field) => kinds.includes(fieldKinds[field]));
