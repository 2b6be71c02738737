import type { WorkflowEdge, WorkflowNode, WorkflowSnapshot } from '../../../shared/records/workflow.ts';

/** What decides about the pictures that a node makes; where it lies and what it has made don't. */
const nodeFields: (keyof WorkflowNode)[] = [
  'id',
  'kind',
  'prompt',
  'presetId',
  'providerId',
  'modelId',
  'quality',
  'sizePresetId',
  'generationCapability',
  'outputCount',
  'aspectRatio',
  'exportFormat',
  'referenceImagePath',
  'promptProviderId',
  'promptModelId',
  'durationSeconds',
  'resolution',
  'enableAudio',
  'sourcePath',
  'selectedQueueImagePaths',
];
const edgeFields: (keyof WorkflowEdge)[] = ['fromNodeId', 'fromPort', 'toNodeId', 'toPort', 'dataType'];

type Graph = Pick<WorkflowSnapshot, 'nodes' | 'edges'>;

/** Whether two graphs make the same of a picture. */
export function isSameWorkflow(a: Graph, b: Graph): boolean {
  return describe(a) === describe(b);
}

function describe({ nodes, edges }: Graph): string {
  return JSON.stringify([
    nodes.map((node) => nodeFields.map((field) => node[field])),
    edges.map((edge) => edgeFields.map((field) => edge[field])),
  ]);
}
