import { sameAssetPath } from '../../../shared/assetPathIdentity.ts';
import type { CanvasQueueItem, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { listTickedImages } from './nodeInputs.ts';

/** By the paths of the queue's copies, which are named after their content. */
export const deriveQueueImageNames = createDerivation(
  ({ queueItems }: CanvasState) => [queueItems],
  (queueItems) => Object.fromEntries(queueItems.map(({ sourcePath, displayName }) => [sourcePath, displayName])),
);

const addPath = (paths: readonly string[], path: string): string[] =>
  paths.some((known) => sameAssetPath(known, path)) ? [...paths] : [...paths, path];

const removePath = (paths: readonly string[], path: string): string[] =>
  paths.filter((known) => !sameAssetPath(known, path));

/** Lists the image and ticks it. */
export const addImageToQueueNode = (node: WorkflowNode, path: string): WorkflowNode => ({
  ...node,
  queueImagePaths: addPath(node.queueImagePaths ?? [], path),
  selectedQueueImagePaths: addPath(listTickedImages(node), path),
  stale: true,
});

export const removeImageFromQueueNode = (node: WorkflowNode, path: string): WorkflowNode => ({
  ...node,
  queueImagePaths: removePath(node.queueImagePaths ?? [], path),
  selectedQueueImagePaths: removePath(listTickedImages(node), path),
});

/**
 * Projects from before queue nodes held images: the first queue node takes over those of the project. Null for all
 * others. There an empty queue node is just that, and must not pick up what was added to another one.
 */
export function migrateLegacyQueueNodes(
  nodes: readonly WorkflowNode[],
  queueItems: readonly CanvasQueueItem[],
): WorkflowNode[] | null {
  const queueNodes = nodes.filter(({ kind }) => kind === 'imageQueue');
  if (queueNodes.length === 0 || queueItems.length === 0) return null;
  if (queueNodes.some(({ queueImagePaths }) => queueImagePaths)) return null;
  const queueImagePaths = queueItems.map(({ sourcePath }) => sourcePath);
  return nodes.map((node) =>
    node.kind === 'imageQueue' ? { ...node, queueImagePaths: node === queueNodes[0] ? queueImagePaths : [] } : node,
  );
}
