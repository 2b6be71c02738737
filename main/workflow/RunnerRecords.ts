import { findProductWorkflow } from '../../shared/infiniteCanvas/findProductWorkflow.ts';
import { nowAfter } from '../../shared/nowAfter.ts';
import { type PassingObstacle, waitingTexts } from '../../shared/obstacles.ts';
import type { CanvasProject } from '../../shared/records/canvas.ts';
import type {
  AgreedPoints,
  CanvasQueueItem,
  CanvasRunnerProgress,
  CanvasRunnerState,
  CanvasWorkflowRun,
} from '../../shared/records/workflow.ts';
import { readWorkflow } from './createRun.ts';
import { createRunnerState, type KnownRunnerState } from './createRunnerState.ts';
import type { RunnerLibrary } from './RunnerLibrary.ts';

export type ReportDetails = Omit<CanvasRunnerProgress, 'projectId' | 'state'>;

/** The runner's records in the library, and the reports about them. */
export class RunnerRecords {
  /** What projects wait for. */
  readonly obstacles = new Map<string, PassingObstacle>();
  readonly #database: RunnerLibrary;
  readonly #onProgress: (progress: CanvasRunnerProgress) => void;

  constructor(database: RunnerLibrary, onProgress: (progress: CanvasRunnerProgress) => void) {
    this.#database = database;
    this.#onProgress = onProgress;
  }

  requireProject(userId: string, projectId: string): CanvasProject {
    const project = this.#database.getCanvasProject(userId, projectId);
    if (!project) throw new Error('找不到无限画布项目。');
    return project;
  }

  /** Without its graph, where the library can leave that out. */
  findHead(userId: string, projectId: string): CanvasProject | null {
    return this.#database.getCanvasProjectHead(userId, projectId);
  }

  hasProject(userId: string, projectId: string): boolean {
    return Boolean(this.#database.getCanvasProject(userId, projectId));
  }

  isMeantToRun(userId: string, projectId: string): boolean {
    return this.findHead(userId, projectId)?.workflowSettings.runnerIntent === 'running';
  }

  isWanted({ id, userId, projectId }: CanvasQueueItem): boolean {
    return this.#readWishes(userId, projectId)(id);
  }

  /** Those that wait to be made here. */
  listWanted(userId: string, projectId: string): CanvasQueueItem[] {
    const isWanted = this.#readWishes(userId, projectId);
    const queue = this.#database.listCanvasQueue(userId, projectId);
    return queue.filter(({ id, status }) => status === 'pending' && isWanted(id));
  }

  /** Those of them that need nothing which the user is typing: half a sentence is never ordered. */
  listReady(userId: string, projectId: string): CanvasQueueItem[] {
    const wanted = this.listWanted(userId, projectId);
    const typedNodeId = this.findHead(userId, projectId)?.workflowSettings.typedNodeId;
    if (!typedNodeId) return wanted;
    const workflow = readWorkflow(this.requireProject(userId, projectId));
    return wanted.filter((item) => {
      const steps = item.activeRunId ? this.#database.listCanvasRunSteps(item.activeRunId) : [];
      const hasBegun = steps.some(({ nodeId, startedAt }) => nodeId === typedNodeId && startedAt);
      return hasBegun || !findProductWorkflow(workflow, item).nodes.some(({ id }) => id === typedNodeId);
    });
  }

  /** Notes what may be made: of each only what it goes through now, however the nodes are connected later. */
  agreeTo(project: CanvasProject, items: readonly CanvasQueueItem[], points: AgreedPoints = {}): void {
    for (const item of items) {
      const { nodes } = findProductWorkflow(readWorkflow(project), item);
      const own = nodes.flatMap(({ id }) => (Object.hasOwn(points, id) ? [[id, points[id]!] as const] : []));
      this.#database.writeAgreedPoints([item.id], own.length > 0 ? Object.fromEntries(own) : undefined);
    }
  }

  /** What was agreed to on this computer is made. Where nobody was asked, the workflow's switch decides. */
  #readWishes(userId: string, projectId: string): (itemId: string) => boolean {
    const agreed = this.#database.listAgreedPoints(userId, projectId);
    const isMeantToRun = this.isMeantToRun(userId, projectId);
    return (itemId) => {
      const points = agreed.get(itemId);
      return points ? Object.keys(points).length > 0 : isMeantToRun;
    };
  }

  /** Whether a picture has stopped in the middle of its run, until the user tries it again. */
  isOutOfCredits(userId: string, projectId: string): boolean {
    return this.#database
      .listCanvasQueue(userId, projectId)
      .some(
        ({ status, activeRunId }) =>
          status === 'blocked' && activeRunId && this.#database.getCanvasWorkflowRun(userId, activeRunId),
      );
  }

  findItem(userId: string, projectId: string, itemId: string): CanvasQueueItem | null {
    const item = this.#database.getCanvasQueueItem(userId, itemId);
    return item?.projectId === projectId ? item : null;
  }

  /** The user may have moved it within the queue meanwhile, or taken it out. */
  async storeItem(item: CanvasQueueItem): Promise<CanvasQueueItem> {
    const stored = this.#database.getCanvasQueueItem(item.userId, item.id);
    if (!stored) return item;
    return this.#database.upsertCanvasQueueItem({
      ...item,
      sortOrder: stored.sortOrder,
      updatedAt: nowAfter(stored.updatedAt),
    });
  }

  storeRun(run: CanvasWorkflowRun): Promise<CanvasWorkflowRun> {
    return this.#database.upsertCanvasWorkflowRun({ ...run, updatedAt: nowAfter(run.updatedAt) });
  }

  emitState(
    userId: string,
    projectId: string,
    details: ReportDetails = {},
    known: KnownRunnerState = {},
  ): CanvasRunnerState {
    const project = this.findHead(userId, projectId) ?? this.requireProject(userId, projectId);
    const queue = this.#database.listCanvasQueue(userId, projectId);
    const obstacle = this.obstacles.get(projectId);
    const blockedReason = obstacle && waitingTexts[obstacle];
    const isWanted = this.#readWishes(userId, projectId);
    const state = createRunnerState(project, queue, isWanted, { blockedReason, ...known });
    this.#onProgress({ projectId, state, ...details });
    return state;
  }
}
