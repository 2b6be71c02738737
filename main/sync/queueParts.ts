import { createHash } from 'node:crypto';
import { withoutProducts } from '../../shared/infiniteCanvas/findProductWorkflow.ts';
import { withoutOwnTicks } from '../../shared/infiniteCanvas/workflowNodeFields.ts';
import { type QueuePhotos, readQueuePhotos } from '../../shared/infiniteCanvas/uniteQueuePhotos.ts';
import type { CanvasQueueItem, WorkflowNode } from '../../shared/records/workflow.ts';
import { identifyFile } from './filePlaceholders.ts';

/** Several people may fill the queues of a workflow at the same time: that is no edit. */
export interface QueueParts {
  /** The digest of the canvas without the photos in its queues. */
  frame: string;
  /**
   * The photos and the products, each by a short digest. By them, what somebody has taken out is told from what somebody
   * else has added.
   */
  entries: string[];
}

/** Undefined for a canvas without queues. */
export function describeQueues(
  nodes: WorkflowNode[] | undefined,
  queue: unknown,
  hashCanvas: (nodes: WorkflowNode[]) => string,
): QueueParts | undefined {
  const queueNodes = nodes?.filter(({ kind }) => kind === 'imageQueue') ?? [];
  if (queueNodes.length === 0) return undefined;
  const photos = queueNodes.flatMap((node) => {
    const { held, unticked } = readQueuePhotos(node);
    return [
      ...held.map((path) => namePhoto(node, 'held', path)),
      ...unticked.map((path) => namePhoto(node, 'unticked', path)),
    ];
  });
  const products = ((queue ?? []) as CanvasQueueItem[]).map(nameProduct);
  return { frame: hashCanvas(nodes!.map(withoutPhotos)), entries: [...photos, ...products] };
}

/** Whoever adds a photo also outdates what was made of the others, and changes what the cards pass on. */
function withoutPhotos(node: WorkflowNode): WorkflowNode {
  const { stale: _, ...rest } = withoutOwnTicks(withoutProducts(node));
  return rest;
}

export const namePhoto = ({ id }: WorkflowNode, list: keyof QueuePhotos, path: string): string =>
  nameEntry(id, list, identifyFile(path));

/** A product that has got further is another entry: what was made of it meanwhile stays. */
export const nameProduct = ({ id, attempt, status }: CanvasQueueItem): string => nameEntry(id, attempt, status);

const nameEntry = (...words: unknown[]): string =>
  createHash('sha256').update(words.join(' ')).digest('base64url').slice(0, 10);
