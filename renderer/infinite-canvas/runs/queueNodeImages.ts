import { sameAssetPath } from '../../../shared/assetPathIdentity.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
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
