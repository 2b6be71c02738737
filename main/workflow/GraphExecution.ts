/*
 * Runs the model nodes of one frozen workflow graph in batches until none is due, then copies the
 * finished files to the output folder and returns counts and errors. The steps map in the context
 * is the shared state: #execute and #saveFailedStep write to it, and each search for ready nodes
 * reads it again. A failure that concerns one node is recorded there and the loop goes on, while
 * stops and obstacles are thrown and end the attempt.
 */
import { parse } from 'node:path';
import { findObstacle } from '../../shared/node/findObstacle.ts';
import { ObstacleError } from '../../shared/obstacles.ts';
import { isWaiting, judgeFailure } from '../../shared/judgeFailure.ts';
import { clamp } from '../../shared/clamp.ts';
import { isModelNodeKind } from '../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { listRunDependencies, type RunDependency } from '../../shared/infiniteCanvas/listRunDependencies.ts';
import { validateInfiniteCanvasGraph } from '../../shared/infiniteCanvas/validateInfiniteCanvasGraph.ts';
import type { CanvasRunStep, WorkflowNode } from '../../shared/records/workflow.ts';
import { describeFailure } from './describeFailure.ts';
import { findCloudObstacle } from './findCloudObstacle.ts';
import { NodeExecution, type RunContext } from './NodeExecution.ts';
import { isFailedStep } from './runSteps.ts';
import { CancelRequested, ObstacleMet, PauseRequested } from './workflowStops.ts';

export interface GraphOutcome {
  completed: number;
  failed: number;
  /** What went wrong this time, in its order. */
  errors: string[];
}

/**
 * Both the default and the ceiling. ProjectLoop runs up to 4 pictures at once, so one project can
 * have 4 × 5 = 20 nodes under way.
 */
const mostParallelNodes = 5;

/** Takes one picture through a workflow's frozen graph, from wherever an earlier attempt has left it. */
export class GraphExecution {
  readonly #context: RunContext;

  constructor(context: RunContext) {
    this.#context = context;
  }

  async executeGraph(): Promise<GraphOutcome> {
    const { run, steps, assertCanContinue } = this.#context;
    const { nodes, edges, settings } = run.workflowSnapshot;
    const { valid, errors, topologicalNodeIds } = validateInfiniteCanvasGraph(nodes, edges);
    if (!valid) throw new Error(errors[0]);
    const nodesById = new Map(nodes.map((node) => [node.id, node]));
    // The filter keeps the topological order, so errors and batches follow it too. Nodes of other
    // kinds are never executed and get no step from the loop.
    const executable = topologicalNodeIds.map((id) => nodesById.get(id)!).filter(({ kind }) => isModelNodeKind(kind));
    const executableIds = new Set(executable.map(({ id }) => id));
    const isFailed = (id: string): boolean => isFailedStep(steps.get(id));
    const isCompleted = (id: string): boolean => steps.get(id)?.status === 'completed';
    const isSettled = (id: string): boolean => isFailed(id) || isCompleted(id);
    // Over the plain edges this finds the nodes whose failure also fails this one; over the run
    // dependencies, those to wait for. Readiness can't use the plain edges, as a source that is no
    // model node would never count as settled.
    const listSources = (node: WorkflowNode, links: readonly RunDependency[] = edges): string[] =>
      links.filter(({ toNodeId }) => toNodeId === node.id).map(({ fromNodeId }) => fromNodeId);
    const dependencies = listRunDependencies([...executableIds], edges);

    // A workflow that stops at the first failure orders nothing more until the user retries. What it has ordered comes.
    const mayOrder = (): boolean => (settings.continueOnError ?? true) || !executable.some(({ id }) => isFailed(id));
    // A step with startedAt may already have an order behind it, so it is finished even after
    // another node has failed. NodeExecution.reset removes startedAt, which makes the node count
    // as not ordered again.
    const isDue = ({ id }: WorkflowNode): boolean =>
      !isSettled(id) && (Boolean(steps.get(id)?.startedAt) || mayOrder());
    const listReady = (): WorkflowNode[] =>
      executable.filter((node) => isDue(node) && listSources(node, dependencies).every(isSettled));
    // Each pass settles its whole batch or throws, so the list runs dry. It is built anew each
    // time because settled nodes release those that depend on them.
    for (let ready = listReady(); ready.length > 0; ready = listReady()) {
      assertCanContinue();
      const batch = ready.slice(0, toParallelNodes(settings.maxParallelNodes));
      // Waits for all nodes of the batch even if one throws, so the others still save their steps
      // before the run ends.
      const outcomes = await Promise.allSettled(
        batch.map((node) =>
          listSources(node).some(isFailed)
            ? this.#saveFailedStep(new NodeExecution(this.#context, node).step, `${node.title} 的上游节点失败。`)
            : this.#execute(node),
        ),
      );
      const stopped = outcomes.find((outcome) => outcome.status === 'rejected');
      if (stopped) throw stopped.reason;
    }
    await this.#archive();
    const failed = executable.filter(({ id }) => isFailed(id));
    // Nodes that were never ordered are in neither count: with 4 nodes, one completed, one failed
    // and two held back, this gives 1 and 1, which ItemExecution stores as partial.
    return {
      completed: executable.filter(({ id }) => isCompleted(id)).length,
      failed: failed.length,
      errors: failed.flatMap(({ id }) => steps.get(id)?.error ?? []), // also from before a pause
    };
  }

  async #execute(node: WorkflowNode): Promise<void> {
    const { steps, assertCanContinue, item, dependencies } = this.#context;
    const execution = new NodeExecution(this.#context, node);
    try {
      steps.set(node.id, await execution.executeNode());
    } catch (error) {
      if (error instanceof PauseRequested || error instanceof CancelRequested) throw error;
      assertCanContinue(); // A stop shows itself as a failure of what it stops.
      const met = findObstacle(error);
      // A full disk and a lost sign-in say nothing about the order, even when they are over by now.
      const standing = met === 'disk' || met === 'session' ? met : await findCloudObstacle(dependencies);
      assertCanContinue(); // The user may have stopped it meanwhile.
      const keys = new Set([execution.step.idempotencyKey]);
      // An unsettled job under this key means that the order still lives. The step then keeps its
      // startedAt, and a later attempt takes it up under the same key.
      const isOpen = dependencies.database.hasUnsettledJobForIdempotencyKeys(item.userId, keys);
      const fate = judgeFailure(standing ?? met, isOpen);
      // Comes before the throws below, so that a node without a job is ordered afresh next time. A
      // step about to be saved as failed is left as it is.
      if (!isOpen && fate !== 'failed') await execution.reset();
      if (isWaiting(fate)) throw new ObstacleMet(fate);
      if (fate === 'unpaid') throw error;
      // Must precede the saving: a message containing 401, for example, holds up the whole picture
      // instead of failing this node alone.
      if (isBlockingInWords(error)) throw new ObstacleError('credits', error.message);
      await this.#saveFailedStep(execution.step, `${node.title}：${describeFailure(error)}`);
    }
  }

  /**
   * Resolves instead of throwing, so the other branches go on. It also serves nodes that never ran
   * because a source failed; their step comes straight from the NodeExecution constructor.
   */
  async #saveFailedStep(step: CanvasRunStep, error: string): Promise<void> {
    const { steps, dependencies } = this.#context;
    const now = new Date().toISOString();
    const failed: CanvasRunStep = { ...step, status: 'failed', error, finishedAt: now, updatedAt: now };
    steps.set(step.nodeId, await dependencies.database.upsertCanvasRunStep(failed));
  }

  /** Copies what has been made into the folder that the workflow names. */
  async #archive(): Promise<void> {
    const { run, item, steps, dependencies, requireProject } = this.#context;
    // The map also holds steps completed in earlier attempts, so their files are included. Prompt
    // nodes have no output paths and drop out.
    const made = [...steps.values()].filter(
      ({ status, outputPaths }) => status === 'completed' && outputPaths.length > 0,
    );
    // The frozen settings only decide whether to archive at all; the folder itself is read from
    // the project as it is now.
    if (!run.workflowSnapshot.settings.outputDirectory || made.length === 0) return;
    const { title: projectTitle, workflowSettings } = requireProject();
    const { outputDirectory } = workflowSettings;
    if (!outputDirectory) return; // The run may have come from another computer.
    // Only the last extension goes: "mug.front.jpg" becomes "mug.front".
    const skuTitle = parse(item.displayName).name;
    for (const { nodeId, nodeTitle, outputPaths: paths } of made) {
      const place = { outputDirectory, projectTitle, skuTitle, nodeId, nodeTitle };
      await dependencies.canvasAssetService.archiveWorkflowResults({ ...place, paths });
    }
  }
}

/** Without any of these members only the words of a failure tell what is in the way. */
const isBlockingInWords = (error: unknown): error is Error =>
  error instanceof Error &&
  !['obstacle', 'status', 'code'].some((name) => name in error) &&
  /登录|积分|余额|认证|unauthorized|insufficient|401/i.test(error.message);

/**
 * Turns the setting into a whole number from 1 to 5: 3.7 gives 3, 0 gives 1, 9 gives 5, and a
 * missing or non-numeric value gives 5.
 */
function toParallelNodes(value: unknown = mostParallelNodes): number {
  const count = Math.floor(Number(value));
  return Number.isFinite(count) ? clamp(count, 1, mostParallelNodes) : mostParallelNodes;
}
