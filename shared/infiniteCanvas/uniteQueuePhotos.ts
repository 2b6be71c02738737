import type { WorkflowNode } from '../records/workflow.ts';
import { uniqueValues } from '../uniqueValues.ts';
import { listTickedImages } from './findProductWorkflow.ts';

/** The photos in a queue node, and those of them that sit out. */
export interface QueuePhotos {
  held: string[];
  unticked: string[];
}

export function readQueuePhotos(node: WorkflowNode): QueuePhotos {
  const ticked = new Set(listTickedImages(node));
  const held = uniqueValues([...(node.queueImagePaths ?? []), ...ticked]);
  return { held, unticked: held.filter((path) => !ticked.has(path)) };
}

/** Two lists that were the same once as one: with what either has got since, without what either has lost. */
export function uniteLists<Item>(
  mine: readonly Item[],
  theirs: readonly Item[],
  wasThere: (item: Item) => boolean,
  getId: (item: Item) => unknown = (item) => item,
): Item[] {
  const [own, others] = [new Set(mine.map(getId)), new Set(theirs.map(getId))];
  return [
    ...theirs.filter((item) => own.has(getId(item)) || !wasThere(item)),
    ...mine.filter((item) => !others.has(getId(item)) && !wasThere(item)),
  ];
}

/** A queue node that two people have filled, with the photos of both. `wasThere` knows what its lists were before. */
export function uniteQueuePhotos(
  mine: WorkflowNode,
  theirs: WorkflowNode,
  wasThere: (list: keyof QueuePhotos, path: string) => boolean,
): Partial<WorkflowNode> {
  if (!mine.queueImagePaths && !theirs.queueImagePaths) return {};
  const [own, others] = [readQueuePhotos(mine), readQueuePhotos(theirs)];
  const unite = (list: keyof QueuePhotos): string[] =>
    uniteLists(own[list], others[list], (path) => wasThere(list, path));
  const queueImagePaths = unite('held');
  const unticked = new Set(unite('unticked'));
  return {
    queueImagePaths,
    selectedQueueImagePaths: queueImagePaths.filter((path) => !unticked.has(path)),
    queueImageNames: { ...theirs.queueImageNames, ...mine.queueImageNames },
  };
}
