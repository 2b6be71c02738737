/*
 * Edits a node's image queue by returning a new node, in which the listed and the ticked paths
 * change together. Display names are keyed by file name alone, so of two queue items with the same
 * file name the later one wins.
 */
import { sameAssetPath } from '../../../shared/assetPathIdentity.ts';
import { listTickedImages } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { fileNameFromPath } from '../../../shared/fileNames.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';

/** By the names of the queue's copies. */
export const deriveQueueImageNames = createDerivation(
  ({ queueItems }: CanvasState) => [queueItems],
  (queueItems) =>
    Object.fromEntries(
      queueItems.map(({ sourcePath, displayName }) => [fileNameFromPath(sourcePath, ''), displayName]),
    ),
);

/**
 * A known path keeps its place and spelling: adding b to [a, b] gives an equal copy, not a second
 * b.
 */
const addPath = (paths: readonly string[], path: string): string[] =>
  paths.some((known) => sameAssetPath(known, path)) ? [...paths] : [...paths, path];

/**
 * Drops every match, and an unknown path changes nothing.
 */
const removePath = (paths: readonly string[], path: string): string[] =>
  paths.filter((known) => !sameAssetPath(known, path));

/** Lists the image and ticks it. Its name must outlast its place in the queue. */
export const addImageToQueueNode = (node: WorkflowNode, path: string, name?: string): WorkflowNode => ({
  ...node,
  ...(name && { queueImageNames: { ...node.queueImageNames, [fileNameFromPath(path, '')]: name } }),
  queueImagePaths: addPath(node.queueImagePaths ?? [], path),
  selectedQueueImagePaths: addPath(listTickedImages(node), path),
  stale: true,
});

/**
 * The name stays in queueImageNames, and stale is left as it was, unlike on adding.
 */
export const removeImageFromQueueNode = (node: WorkflowNode, path: string): WorkflowNode => ({
  ...node,
  queueImagePaths: removePath(node.queueImagePaths ?? [], path),
  selectedQueueImagePaths: removePath(listTickedImages(node), path),
});
