import { deriveOnce } from '../deriveOnce.ts';
import type { WorkflowNode } from '../records/workflow.ts';

/**
 * What each field of a node is about; a new one doesn't compile before it stands here.
 * - `setting`: what the node makes follows from it. With another one it is another run, and earlier results are outdated.
 * - `company`: outdates results too, but a queued picture is made alike whichever others lie beside it.
 * - `choice`: which of its results the node passes on.
 * - `run`: its last run, by itself. A copy that knew it would go on with it, and order only what is missing.
 * - `work`: the files that it has made, and for whom.
 * - `result`: what else has become of it.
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
  resultChoices: 'choice',
  productsTogether: 'choice',
  passedResults: 'choice',
  status: 'result',
  error: 'run',
  runId: 'run',
  orderCount: 'run',
  filledOrders: 'run',
  runProduct: 'work',
  resultProducts: 'work',
  resultWishes: 'work',
  resultPoints: 'work',
  resultPath: 'work',
  resultPaths: 'work',
  resultMediaType: 'result',
  jobId: 'run',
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
} satisfies Record<
  keyof WorkflowNode,
  'setting' | 'company' | 'choice' | 'run' | 'work' | 'result' | 'words' | 'other'
>;

type Field = keyof WorkflowNode;
type FieldKind = (typeof fieldKinds)[Field];

/** What is ordered where an image node says nothing. */
export const orderDefaults = {
  presetId: 'scene',
  quality: 'standard',
  outputCount: 1,
  aspectRatio: '1:1',
  exportFormat: 'png',
} as const satisfies Partial<WorkflowNode>;

export const listNodeFields = (...kinds: FieldKind[]): Field[] =>
  (Object.keys(fieldKinds) as Field[]).filter((field) => kinds.includes(fieldKinds[field]));

export function withoutFields(node: WorkflowNode, ...kinds: FieldKind[]): WorkflowNode {
  const left: string[] = listNodeFields(...kinds);
  return Object.fromEntries(Object.entries(node).filter(([field]) => !left.includes(field))) as unknown as WorkflowNode;
}

/** What the page has ticked by itself follows from the rest of the canvas: it is nobody's edit. */
export const withoutOwnTicks = deriveOnce((node: WorkflowNode): WorkflowNode => {
  if (!node.passedResults) return node;
  const { selectedOutputIndex: _, selectedOutputIndices: __, passedResults: ___, ...others } = node;
  return others;
});
