import { readQueuePhotos, uniteQueuePhotos } from '../../../shared/infiniteCanvas/uniteQueuePhotos.ts';
import { listNodeFields, withoutOwnTicks } from '../../../shared/infiniteCanvas/workflowNodeFields.ts';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import type { CanvasNodeGroup, WorkflowNode } from '../../../shared/records/workflow.ts';

const contentParts = ['title', 'workflowNodes', 'workflowEdges', 'workflowSettings'] as const;
export type CanvasContent = Pick<CanvasProject, (typeof contentParts)[number]>;

/**
 * Two versions that both come from `base`, with the changes of both. Where both changed the same field, `mine` holds; a
 * node that one side changed and the other deleted stays.
 */
export function mergeCanvasProjects(base: CanvasContent, mine: CanvasContent, theirs: CanvasContent): CanvasContent {
  const workflowNodes = mergeLists(base.workflowNodes, mine.workflowNodes, theirs.workflowNodes, mergeNodes);
  const nodeIds = new Set(workflowNodes.map(({ id }) => id));
  return {
    title: mergeValues(base.title, mine.title, theirs.title),
    workflowNodes,
    workflowEdges: mergeLists(base.workflowEdges, mine.workflowEdges, theirs.workflowEdges).filter(
      ({ fromNodeId, toNodeId }) => nodeIds.has(fromNodeId) && nodeIds.has(toNodeId),
    ),
    workflowSettings: mergeFields(base.workflowSettings, mine.workflowSettings, theirs.workflowSettings),
  };
}

/** Whether that merge gives up anything of `theirs` that somebody has written, chosen or paid for. */
export function isOverruled(base: CanvasContent, mine: CanvasContent, theirs: CanvasContent): boolean {
  const [old, own] = [base, mine].map((content) => new Map(listParts(content).map((part) => [part.id, part])));
  return listParts(theirs).some((part) => {
    const [before, now] = [old!.get(part.id), own!.get(part.id)];
    if (!before || !now || before === part || before === now) return false;
    return missedFields.some((field) => {
      const isNew = !isSame(before[field], part[field]) && !isSame(now[field], part[field]);
      return isNew && !isSame(before[field], now[field]);
    });
  });
}

const missedFields = [
  ...(['groups', 'resultPaths', 'generatedPrompt'] as const),
  ...listNodeFields('setting', 'choice', 'words'),
];

const listParts = ({ title, workflowNodes, workflowSettings: { groups } }: CanvasContent): CanvasPart[] => [
  { id: 'project', title, groups },
  ...workflowNodes.map(withoutOwnTicks),
];
type CanvasPart = Partial<WorkflowNode> & { id: string; groups?: CanvasNodeGroup[] | undefined };

/** Into an undo step: a node that it lacks was made or deleted here, and stays away whatever `theirs` did to it. */
export function mergeIntoStep(base: CanvasContent, step: CanvasContent, theirs: CanvasContent): CanvasContent {
  const [former, own] = [base, step].map((content) => new Set(content.workflowNodes.map(({ id }) => id)));
  const workflowNodes = theirs.workflowNodes.filter(({ id }) => own!.has(id) || !former!.has(id));
  return mergeCanvasProjects(base, step, { ...theirs, workflowNodes });
}

export const hasSameContent = (a: CanvasContent, b: CanvasContent): boolean =>
  contentParts.every((part) => isSame(a[part], b[part]));

/** Of a queue, the photos of both, ordered as lists are. */
function mergeNodes(base: WorkflowNode, mine: WorkflowNode, theirs: WorkflowNode): WorkflowNode {
  const merged = mergeFields(base, mine, theirs);
  if (merged.kind !== 'imageQueue') return merged;
  const { held, unticked } = readQueuePhotos(base);
  const before = { held: new Set(held), unticked: new Set(unticked) };
  return { ...merged, ...uniteQueuePhotos(theirs, mine, (list, path) => before[list].has(path)) };
}

/** In the order of `mine`, with what `theirs` added behind it. */
function mergeLists<Item extends { id: string }>(
  base: readonly Item[],
  mine: Item[],
  theirs: readonly Item[],
  mergeItems: (base: Item, mine: Item, theirs: Item) => Item = mergeFields,
): Item[] {
  if (base === theirs) return mine;
  const index = (items: readonly Item[]): Map<string, Item> => new Map(items.map((item) => [item.id, item]));
  const [baseById, mineById, theirsById] = [index(base), index(mine), index(theirs)];
  const kept = mine.flatMap((item) => {
    const [old, their] = [baseById.get(item.id), theirsById.get(item.id)];
    if (their) return [old && old !== their ? mergeItems(old, item, their) : item];
    return old && isSame(old, item) ? [] : [item];
  });
  const added = theirs.filter((item) => {
    const old = baseById.get(item.id);
    return !mineById.has(item.id) && (!old || !isSame(old, item));
  });
  return [...kept, ...added];
}

function mergeFields<Fields extends object>(base: Fields, mine: Fields, theirs: Fields): Fields {
  const keys = Object.keys({ ...mine, ...theirs }) as (keyof Fields)[];
  const merged = keys.map((key) => [key, mergeValues(base[key], mine[key], theirs[key])] as const);
  return Object.fromEntries(merged.filter(([, value]) => value !== undefined)) as Fields;
}

const mergeValues = <Value>(base: Value, mine: Value, theirs: Value): Value => (isSame(base, mine) ? theirs : mine);

/** The values are plain data from the same source. Most items of a long list are still the same objects. */
function isSame(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (!Array.isArray(a) || !Array.isArray(b)) return JSON.stringify(a) === JSON.stringify(b);
  return a.length === b.length && a.every((item, index) => isSame(item, b[index]));
}
