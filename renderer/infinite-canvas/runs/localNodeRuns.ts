/*
 * Turns what one node run on the page yields into changes of the stored node, and tells the user
 * about the run. The path is run results, then a patch that merges them with what the node already
 * holds, then a new project carrying that patch. Nothing is mutated: each step returns new
 * objects. Ticks are stored as indices into the list of result paths, so the merging keeps earlier
 * paths in front.
 */
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { uniqueValues } from '../../../shared/uniqueValues.ts';
import type { NotificationCategory } from '../../page/taskNotices.ts';
import type { LocalNodeGeneration } from '../CanvasContext.ts';
import type { OpenCanvasProject } from '../CanvasState.ts';
import { nodeResultMediaType } from '../nodes/nodeKinds.ts';
import { chooseResults, rememberTicks } from './chooseResults.ts';
import { noChoices } from './markStaleNodes.ts';
import { nameFile } from './productResults.ts';

// What a node that the page runs goes through.

export type NodeRunButtonState = 'run' | 'running' | 'cancel' | 'canceling';

export function nodeRunButtonState(
  { id }: Pick<WorkflowNode, 'id'>,
  generation: LocalNodeGeneration | undefined,
  isWorkflowRunning: boolean,
): NodeRunButtonState {
  // The node's own generation is checked first, so it can be cancelled even while a workflow runs.
  if (generation?.nodeId === id) return generation.cancelRequested ? 'canceling' : 'cancel';
  return isWorkflowRunning ? 'running' : 'run';
}

export function applyLocalNodeRun<Project extends Pick<OpenCanvasProject, 'workflowNodes' | 'updatedAt'>>(
  project: Project,
  nodeId: string,
  patch: Partial<WorkflowNode>,
  updatedAt: string,
): Project {
  // A key that is present in the patch with the value undefined clears that field. Other nodes
  // stay the same objects.
  const workflowNodes = project.workflowNodes.map((node) => (node.id === nodeId ? { ...node, ...patch } : node));
  return { ...project, workflowNodes, updatedAt };
}

/** New pictures stand behind the earlier ones; once the products have results of their own, each keeps its film. */
export function addResultsToNode(
  node: WorkflowNode,
  results: Partial<WorkflowNode>,
  areProductsApart = false,
): Partial<WorkflowNode> {
  // A plain spread would replace these maps, which are keyed by file name, and lose the entries of
  // earlier results. For the same name the new entry wins.
  const patch = {
    ...results,
    resultProducts: { ...node.resultProducts, ...results.resultProducts },
    resultWishes: { ...node.resultWishes, ...results.resultWishes },
    resultPoints: { ...node.resultPoints, ...results.resultPoints },
  };
  const { resultPath, selectedOutputIndices } = node;
  const onlyPath = resultPath ? [resultPath] : [];
  const known = node.resultPaths?.length ? node.resultPaths : onlyPath;
  const findProduct = (path: string): string | undefined => patch.resultProducts[nameFile(path)];
  if (patch.resultMediaType === 'video' && patch.resultPath && (areProductsApart || known.length > 1)) {
    const product = findProduct(patch.resultPath);
    const resultPaths = uniqueValues([...known, patch.resultPath]);
    // Only ticks of other products survive. With films a for P and b for Q, both ticked, a new
    // film c for P gives the paths a, b, c and the ticks 1 and 2.
    const chosen = selectedOutputIndices?.filter((index) => findProduct(resultPaths[index]!) !== product) ?? [];
    // The index is looked up because a path that was already known keeps its earlier place.
    return { ...patch, resultPaths, selectedOutputIndices: [...chosen, resultPaths.indexOf(patch.resultPath)] };
  }
  if (nodeResultMediaType(node) !== 'image' || !patch.resultPaths?.length) return patch;
  const resultPaths = uniqueValues([...known, ...patch.resultPaths]);
  const merged = { ...patch, resultPath: resultPath || resultPaths[0], resultPaths };
  // A copy of a project has the choices of the original, but not its results.
  if (known.length === 0) {
    // Once this list is set, later runs go through chooseResults instead of taking over old ticks.
    const passedResults = [nameFile(resultPaths[0])];
    return { ...merged, ...noChoices, selectedOutputIndex: 0, selectedOutputIndices: [0], passedResults };
  }
  if (!node.passedResults) return { ...merged, ...takeOverTicks(node, merged, known.length, areProductsApart) };
  // What was just made counts also where the words have gone on meanwhile.
  const { resultWishes = {}, resultProducts = {} } = results;
  // Only the wishes of this run are passed on, not those merged from earlier ones.
  const wishes = Object.entries(resultWishes).map(([name, wish]) => ({ wish, product: resultProducts[name] }));
  return { ...merged, ...chooseResults({ ...node, ...merged }, wishes, true) };
}

/** What an earlier version has ticked counts for what it has made. Whoever has taken all that off wants the first new one. */
function takeOverTicks(
  node: WorkflowNode,
  made: Partial<WorkflowNode> & { resultPaths: string[] },
  newIndex: number,
  areProductsApart: boolean,
): Partial<WorkflowNode> {
  const { selectedOutputIndex = 0, selectedOutputIndices: ticks = [selectedOutputIndex] } = node;
  const { dismissedOutputIndices: takenOff = [] } = node;
  // An empty list of ticks also passes, provided something was taken off. With two earlier
  // results, tick 0 and 0 taken off, the new tick is 2.
  const isReplaced = takenOff.length > 0 && ticks.every((index) => takenOff.includes(index));
  const selectedOutputIndices = isReplaced ? [newIndex] : ticks;
  // Unless the ticks are replaced, the new results are cut off, so that only earlier ones are
  // remembered.
  const resultPaths = isReplaced ? made.resultPaths : made.resultPaths.slice(0, newIndex);
  const ticked = { ...node, ...made, resultPaths, selectedOutputIndices };
  return { selectedOutputIndices, ...rememberTicks(ticked, [], areProductsApart) };
}

interface ManualCanvasRunNotice {
  category: NotificationCategory;
  id: string;
  title: string;
  body: string;
}

export function buildManualCanvasRunNotice(
  projectId: string,
  operationId: string,
  scope: 'image' | 'video',
  status: 'completed' | 'failed',
  displayName: string,
): ManualCanvasRunNotice {
  // The same outcome of one operation gives the same id, while completion and failure differ.
  const id = `canvas:manual:${[projectId, scope, operationId, status].join(':')}`;
  const subject = scope === 'image' ? '无限画布图片节点' : '无限画布视频节点';
  return status === 'completed'
    ? { category: `${scope}Completed`, id, title: `${subject}已完成`, body: `${displayName}已运行完成。` }
    : {
        category: 'failureOrPartial',
        id,
        title: `${subject}未完成`,
        body: `${displayName}运行失败，请返回Tovira查看。`,
      };
}
