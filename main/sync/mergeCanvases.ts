import { listTickedImages } from '../../shared/infiniteCanvas/findProductWorkflow.ts';
import { reachNodes } from '../../shared/infiniteCanvas/reachNodes.ts';
import { uniteLists, uniteQueuePhotos } from '../../shared/infiniteCanvas/uniteQueuePhotos.ts';
import type { CanvasProject } from '../../shared/records/canvas.ts';
import type { CanvasQueueItem, WorkflowNode } from '../../shared/records/workflow.ts';
import { isEdited } from './decideExchange.ts';
import { namePhoto, nameProduct } from './queueParts.ts';
import type { RecordParts } from './recordParts.ts';

/** A canvas as it travels. What only a later version can read may have no project. */
interface TravellingCanvas {
  project?: Partial<CanvasProject>;
  queue?: CanvasQueueItem[];
  runs?: unknown;
  steps?: unknown;
}

interface CanvasVersion {
  parts: RecordParts;
  payload: object;
}

/**
 * One canvas out of two: with the edits of the one that was edited, there if both were, and with the photos and products
 * of both. Their runs go together when they are stored.
 */
export function mergeCanvases(agreed: RecordParts | undefined, here: CanvasVersion, there: CanvasVersion): object {
  const [own, other] = [here.payload, there.payload] as [TravellingCanvas, TravellingCanvas];
  const { queue: _queue, runs: _runs, steps: _steps, ...ownCanvas } = own;
  const isEditedHere = isEdited(here.parts, there.parts, agreed) && !isEdited(there.parts, here.parts, agreed);
  const edited = isEditedHere ? { ...other, ...ownCanvas } : other;
  if (!edited.project || !own.project || !other.project) return edited;
  const entries = new Set(agreed?.queues?.entries);
  return {
    ...edited,
    project: uniteQueues(edited.project, own.project, other.project, entries),
    queue: uniteLists(
      own.queue ?? [],
      other.queue ?? [],
      (item) => entries.has(nameProduct(item)),
      ({ id }) => id,
    ),
  };
}

/** What was made before a photo came or went is outdated. */
function uniteQueues(
  project: Partial<CanvasProject>,
  own: Partial<CanvasProject>,
  other: Partial<CanvasProject>,
  entries: ReadonlySet<string>,
): Partial<CanvasProject> {
  const changedIds: string[] = [];
  const uniteNode = (node: WorkflowNode): WorkflowNode => {
    const [mine, theirs] = [own, other].map((canvas) => canvas.workflowNodes?.find(({ id }) => id === node.id));
    if (node.kind !== 'imageQueue' || !mine || !theirs) return node;
    const wasThere = (list: 'held' | 'unticked', path: string): boolean => entries.has(namePhoto(node, list, path));
    const united = { ...node, ...uniteQueuePhotos(mine, theirs, wasThere) };
    if (listTickedImages(united).join() !== listTickedImages(node).join()) changedIds.push(node.id);
    return united;
  };
  const { workflowNodes = [], workflowEdges = [] } = project;
  const united = workflowNodes.map(uniteNode);
  const outdated = reachNodes(changedIds, workflowEdges, 'from');
  return {
    ...project,
    workflowNodes: united.map((node) => (outdated.has(node.id) ? { ...node, stale: true } : node)),
  };
}
