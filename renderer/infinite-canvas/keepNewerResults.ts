import { indexNodes } from '../../shared/infiniteCanvas/indexNodes.ts';
import { reachNodes } from '../../shared/infiniteCanvas/reachNodes.ts';
import { listNodeFields } from '../../shared/infiniteCanvas/workflowNodeFields.ts';
import type { WorkflowNode } from '../../shared/records/workflow.ts';
import type { OpenCanvasProject } from './CanvasState.ts';
import { choiceFields, staleConfigFields } from './runs/markStaleNodes.ts';
import { nameFile } from './runs/productResults.ts';

type Graph = Pick<OpenCanvasProject, 'workflowNodes' | 'workflowEdges'>;

const resultFields = listNodeFields('run', 'work', 'result').filter((field) => field !== 'resultWishes');
const outputFields = ['resultPath', 'resultPaths', 'generatedPrompt'] as const;
/** What a picture is to show; how many are made of it isn't. */
const wishFields = listNodeFields('setting').filter((field) => field !== 'outputCount');

/**
 * Earlier nodes with the results that were made, and paid for, since. Where a change that is taken back has led to them,
 * what was chosen before it is chosen again.
 */
export function keepNewerResults(earlier: Graph, current: Graph): WorkflowNode[] {
  const currentById = indexNodes(current.workflowNodes);
  const isSame = (node: WorkflowNode, fields: readonly (keyof WorkflowNode)[]): boolean =>
    fields.every((field) => currentById.get(node.id)?.[field] === node[field]);
  const hasNewer = (node: WorkflowNode): boolean =>
    Boolean(currentById.get(node.id)?.runId) && !isSame(node, resultFields);
  /** A run that was under way at the change knows nothing of it. */
  const isRemade = (node: WorkflowNode): boolean =>
    hasNewer(node) && node.status !== 'running' && !isSame(node, outputFields);
  /** Whether the change has given others to the nodes behind it, by a run or by a choice. */
  const isSource = (node: WorkflowNode): boolean =>
    isRemade(node) || !node.runId ? !isSame(node, wishFields) : !hasNewer(node) && !isSame(node, choiceFields);
  const edgeIds = [earlier, current].map(({ workflowEdges }) => new Set(workflowEdges.map(({ id }) => id)));
  const rewired = [...earlier.workflowEdges, ...current.workflowEdges].filter(
    ({ id }) => !edgeIds.every((ids) => ids.has(id)),
  );
  const sources = earlier.workflowNodes.filter(isSource).map(({ id }) => id);
  // Behind those that have made and chosen nothing else, nothing has changed.
  const idle = earlier.workflowNodes.filter((node) => node.runId && !isRemade(node) && !isSource(node));
  const idleIds = new Set(idle.map(({ id }) => id));
  const reached = reachNodes(
    [...sources, ...rewired.map(({ toNodeId }) => toNodeId)],
    earlier.workflowEdges.filter(({ fromNodeId }) => !idleIds.has(fromNodeId)),
    'from',
  );

  return earlier.workflowNodes.map((node) => {
    if (!hasNewer(node)) return node;
    const newer = currentById.get(node.id)!;
    const fields = [...resultFields, ...choiceFields, 'resultWishes' as const];
    const results = Object.fromEntries(fields.map((field) => [field, newer[field]]));
    const isOutdated = !isSame(node, staleConfigFields);
    if (!reached.has(node.id) || !isRemade(node)) {
      return { ...node, ...results, stale: isOutdated || newer.stale };
    }
    const ticks = findEarlierTicks(node, newer);
    // What was first made since has nothing to go back to.
    if (!ticks) return { ...node, ...results, stale: true };
    // What else the change has asked for is forgotten: the next run isn't compared with it.
    const ticked = new Set(ticks.map((index) => nameFile(newer.resultPaths?.[index])));
    const wishes = Object.entries(newer.resultWishes ?? {}).filter(([name]) => ticked.has(name));
    const resultWishes = { ...Object.fromEntries(wishes), ...node.resultWishes };
    const choice = { selectedOutputIndex: ticks[0], selectedOutputIndices: ticks, resultWishes };
    const hasFirst = ticks.some((index) => !node.resultPaths?.includes(newer.resultPaths![index]!));
    return { ...node, ...results, ...choice, stale: isOutdated || hasFirst || node.stale };
  });
}

/**
 * Pictures that are the first of their product stay chosen. A film shows only its newest, so there is nothing to go back to.
 */
function findEarlierTicks(
  { kind, selectedOutputIndices, resultPaths: paths = [] }: WorkflowNode,
  newer: WorkflowNode,
): number[] | undefined {
  if (!selectedOutputIndices || kind === 'video') return undefined;
  const { resultPaths = [], resultProducts = {} } = newer;
  const findProduct = (path: string | undefined): string | undefined => resultProducts[nameFile(path)];
  const products = new Set(paths.map(findProduct));
  const ticks = selectedOutputIndices.map((index) => resultPaths.indexOf(paths[index]!)).filter((index) => index >= 0);
  const others = newer.selectedOutputIndices?.filter((index) => !products.has(findProduct(resultPaths[index])));
  return [...ticks, ...(others ?? [])];
}
