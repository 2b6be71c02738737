import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { isInfiniteCanvasGenerationNode } from '../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { validateInfiniteCanvasGraph } from '../../shared/infiniteCanvas/validateInfiniteCanvasGraph.ts';
import type { GenerationJob, ProductShotRequest, VideoGenerationRequest } from '../../shared/records/generation.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../../shared/records/models.ts';
import type { PromptGenerationRequest, PromptGenerationResult } from '../../shared/records/prompt.ts';
import type {
  CanvasQueueItem,
  CanvasRunnerProgress,
  CanvasRunnerState,
  CanvasRunStep,
  CanvasWorkflowRun,
  WorkflowSnapshot,
} from '../../shared/records/workflow.ts';
import { mapWithLimit } from '../../shared/mapWithLimit.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { StagedQueueImage } from '../canvas/assets/stageQueueImage.ts';
import type { CanvasAssetService } from '../canvas/assets/CanvasAssetService.ts';
import { describeFailure } from './describeFailure.ts';
import { isQueuedPicture } from './isQueuedPicture.ts';
import { isSameWorkflow } from './workflowIdentity.ts';
import { ItemExecution } from './ItemExecution.ts';
import { OpenOrders } from './OpenOrders.ts';
import { nowIso, RunnerRecords } from './RunnerRecords.ts';
import { RunnerStops } from './RunnerStops.ts';
import { retryStep } from './runSteps.ts';
import { WatchFolders } from './WatchFolders.ts';

type RemoteJobListener = (remoteJobId: string) => Promise<void>;

export interface CanvasRunnerDependencies {
  database: AppDatabase;
  canvasAssetService: Pick<CanvasAssetService, 'stageQueueImage' | 'archiveWorkflowResults'>;
  getManagedImageModels(): Promise<ManagedImageModel[]>;
  getManagedVideoModels?(): Promise<ManagedVideoModel[]>;
  generateProductShots(
    request: ProductShotRequest,
    userId: string,
    onRemoteJobId: RemoteJobListener,
    /** Throws when the workflow was stopped before the order could be placed. */
    assertWanted: () => void,
  ): Promise<GenerationJob>;
  generateVideo(
    request: VideoGenerationRequest,
    userId: string,
    onRemoteJobId: RemoteJobListener,
  ): Promise<GenerationJob>;
  cancelImageGeneration(remoteJobId: string, userId: string): Promise<unknown>;
  cancelVideoGeneration(remoteJobId: string, userId: string): Promise<unknown>;
  generatePrompt(request: PromptGenerationRequest): Promise<PromptGenerationResult>;
  /** Whether works have been made from a picture. */
  hasJobFrom?(userId: string, sourceImagePath: string): boolean;
  onProgress(progress: CanvasRunnerProgress): void;
}

const itemsAtOnce = 4;
const stagingsAtOnce = 16;
const ignore = (): void => undefined;

/**
 * Takes the queued pictures of each workflow through its graph, unattended. Everything is stored as it happens, so that
 * a crash, a change of account, a pause or a retry neither loses what was made nor pays for it again.
 */
export class CanvasWorkflowRunner {
  readonly #dependencies: CanvasRunnerDependencies;
  readonly #database: AppDatabase;
  readonly #records: RunnerRecords;
  readonly #stops: RunnerStops;
  readonly #openOrders: OpenOrders;
  readonly #watchFolders: WatchFolders;
  readonly #activeProjects = new Set<string>();
  readonly #userRecoveries = new Map<string, Promise<void>>();

  constructor(dependencies: CanvasRunnerDependencies) {
    this.#dependencies = dependencies;
    this.#database = dependencies.database;
    this.#records = new RunnerRecords(dependencies.database, (progress) => dependencies.onProgress(progress));
    this.#stops = new RunnerStops(this.#records);
    this.#openOrders = new OpenOrders(dependencies);
    this.#watchFolders = new WatchFolders({
      onFilesFound: async ({ userId, projectId }, paths, isFirstLook) => {
        if (!isFirstLook) return this.enqueueFiles(userId, projectId, paths, 'watch-folder');
        // What the user has taken out of the queue after its works were made is not made, and paid, at every start.
        const isNew = ({ sourcePath }: StagedQueueImage): boolean => !dependencies.hasJobFrom?.(userId, sourcePath);
        const unqueued = await this.#listUnqueued(userId, projectId, paths);
        return this.#enqueue(userId, projectId, unqueued, 'watch-folder', isNew);
      },
      onFailure: ({ userId, projectId }, reason) => this.#setBlocked(userId, projectId, reason),
    });
  }

  hasActiveWork(): boolean {
    return this.#activeProjects.size > 0;
  }

  // The queue

  async listQueue(userId: string, projectId: string): Promise<CanvasQueueItem[]> {
    this.#records.requireProject(userId, projectId);
    return this.#database.listCanvasQueue(userId, projectId);
  }

  enqueueFiles(
    userId: string,
    projectId: string,
    filePaths: string[],
    source: 'manual' | 'watch-folder' = 'manual',
  ): Promise<CanvasQueueItem[]> {
    return this.#enqueue(userId, projectId, filePaths, source, () => true);
  }

  async #enqueue(
    userId: string,
    projectId: string,
    filePaths: string[],
    source: 'manual' | 'watch-folder',
    isWanted: (image: StagedQueueImage) => boolean,
  ): Promise<CanvasQueueItem[]> {
    this.#records.requireProject(userId, projectId);
    const paths = [...new Set(filePaths.map((path) => resolve(path)))];
    const { canvasAssetService } = this.#dependencies;
    const stagings = await mapWithLimit(paths, stagingsAtOnce, (path) =>
      canvasAssetService.stageQueueImage(projectId, path),
    );
    const staged = stagings.flatMap((staging) => (staging.status === 'fulfilled' ? staging.value : []));
    if (paths.length > 0 && staged.length === 0) throw new Error('所选图片均无效或已损坏，未加入队列。');

    const additions: Promise<unknown>[] = [];
    for (const { sourcePath, originalPath, displayName, contentHash } of staged.filter(isWanted)) {
      if (this.#database.findCanvasQueueItemByHash(userId, projectId, contentHash)) continue;
      const createdAt = nowIso();
      // The library's file is written once for all of them.
      const addition = this.#database.upsertCanvasQueueItem({
        id: randomUUID(),
        projectId,
        userId,
        sourcePath,
        originalPath,
        displayName,
        contentHash,
        status: 'pending',
        sortOrder: this.#database.getNextCanvasQueueSortOrder(userId, projectId),
        attempt: 0,
        createdAt,
        updatedAt: createdAt,
      });
      additions.push(addition);
    }
    await Promise.all(additions);
    const discovered = source === 'watch-folder' ? { discoveredCount: additions.length } : {};
    this.#records.emitState(userId, projectId, { source, ...discovered });
    this.#startLoop(userId, projectId);
    return this.#database.listCanvasQueue(userId, projectId);
  }

  /** A watched folder may hold thousands of pictures, which are not all read again at every start. */
  async #listUnqueued(userId: string, projectId: string, paths: string[]): Promise<string[]> {
    const queue = this.#database.listCanvasQueue(userId, projectId);
    const items = new Map(queue.map((item) => [item.originalPath, item]));
    const unqueued: string[] = [];
    for (const path of paths) {
      const item = items.get(path);
      if (!item || !(await isQueuedPicture(path, item))) unqueued.push(path);
    }
    return unqueued;
  }

  async reorderQueue(userId: string, projectId: string, itemIds: string[]): Promise<CanvasQueueItem[]> {
    const queue = await this.#database.reorderCanvasQueue(userId, projectId, itemIds);
    this.#records.emitState(userId, projectId);
    return queue;
  }

  async removeQueueItem(userId: string, projectId: string, itemId: string): Promise<void> {
    // A picture that has just been taken up counts as running, even before that is stored.
    if (!this.#stops.executingItems.has(itemId)) {
      await this.#database.removeCanvasQueueItem(userId, projectId, itemId);
    }
    this.#records.emitState(userId, projectId);
  }

  async cancelQueueItem(userId: string, projectId: string, itemId: string): Promise<void> {
    const item = this.#records.findItem(userId, projectId, itemId);
    if (!item) return;
    const canceled = await this.#cancelItem(item);
    this.#records.emitState(userId, projectId, { queueItem: canceled });
  }

  /** Goes on where the item stopped: what has been made and paid is not ordered again. */
  async retryQueueItem(userId: string, projectId: string, itemId: string): Promise<void> {
    const { canceledItems, executingItems } = this.#stops;
    const findItem = (): CanvasQueueItem | null => this.#records.findItem(userId, projectId, itemId);
    if (!findItem()) throw new Error('找不到队列图片。');
    if (canceledItems.has(itemId)) throw new Error('任务正在取消收尾，请等待云端确认后再重试。');
    if (executingItems.has(itemId)) return; // It is at work already.
    // Nothing may wait until all is decided and changed: a job that ended in between would be paid again.
    const recovery = this.#database.recoverInterruptedCanvasWork(userId, executingItems);
    const item = findItem()!;
    const run = item.activeRunId ? this.#database.getCanvasWorkflowRun(userId, item.activeRunId) : null;
    const steps = run ? this.#database.listCanvasRunSteps(run.id) : [];
    const keys = new Set(steps.map(({ idempotencyKey }) => idempotencyKey));
    if (this.#database.hasUnsettledJobForIdempotencyKeys(userId, keys)) {
      await recovery;
      throw new Error('远端任务仍在运行或取消确认中；为避免重复生成，请等待任务进入终态后再重试。');
    }
    const resumable = run && this.#isResumable(run, steps, item) ? run : null;
    const [queueItem] = await Promise.all([
      this.#records.storeItem({
        ...item,
        status: 'pending',
        attempt: item.attempt + 1,
        error: undefined,
        activeRunId: resumable?.id,
      }),
      resumable && this.#reopenRun(resumable, steps),
      recovery,
    ]);
    this.#records.emitState(userId, projectId, { queueItem });
    this.#startLoop(userId, projectId);
  }

  /** Orders those of its steps anew that have ended without a result. */
  async #reopenRun(run: CanvasWorkflowRun, steps: CanvasRunStep[]): Promise<void> {
    const ended = steps.filter(({ status }) => ['failed', 'blocked', 'canceled'].includes(status));
    const workflowSnapshot = this.#noteRunsOfNodes(run, steps);
    await Promise.all([
      ...ended.map((step) => this.#database.upsertCanvasRunStep(retryStep(step))),
      this.#records.storeRun({ ...run, workflowSnapshot, status: 'running', error: undefined, finishedAt: undefined }),
    ]);
  }

  /** What the run is still to make comes later than what its nodes have been run for by themselves until now. */
  #noteRunsOfNodes(
    { userId, projectId, workflowSnapshot }: CanvasWorkflowRun,
    steps: CanvasRunStep[],
  ): WorkflowSnapshot {
    const made = new Set(steps.filter(({ status }) => status === 'completed').map(({ nodeId }) => nodeId));
    const { workflowNodes } = this.#records.requireProject(userId, projectId);
    const nodes = workflowSnapshot.nodes.map((node) => {
      const now = made.has(node.id) ? undefined : workflowNodes.find(({ id }) => id === node.id);
      return now?.runId ? { ...node, runId: now.runId } : node;
    });
    return { ...workflowSnapshot, nodes };
  }

  /** A run that has ended goes on only if it holds paid work and the workflow is still the same. */
  #isResumable(run: CanvasWorkflowRun, steps: CanvasRunStep[], item: CanvasQueueItem): boolean {
    if (run.status === 'running' || run.status === 'partial') return true;
    // A stop may have come when all was made already.
    const isCutShort = item.status !== 'completed' && steps.some(({ status }) => status === 'completed');
    const { workflowNodes: nodes, workflowEdges: edges } = this.#records.requireProject(run.userId, run.projectId);
    return isCutShort && isSameWorkflow(run.workflowSnapshot, { nodes, edges }, item);
  }

  // Runs

  async listRuns(userId: string, projectId: string): Promise<CanvasWorkflowRun[]> {
    this.#records.requireProject(userId, projectId);
    return this.#database.listCanvasWorkflowRuns(userId, projectId);
  }

  async listRunSteps(userId: string, runId: string): Promise<CanvasRunStep[]> {
    if (!this.#database.getCanvasWorkflowRun(userId, runId)) throw new Error('找不到工作流运行记录。');
    return this.#database.listCanvasRunSteps(runId);
  }

  async getState(userId: string, projectId: string): Promise<CanvasRunnerState> {
    return this.#records.emitState(userId, projectId);
  }

  async start(userId: string, projectId: string): Promise<CanvasRunnerState> {
    const { workflowNodes, workflowEdges } = this.#records.requireProject(userId, projectId);
    const { valid, errors } = validateInfiniteCanvasGraph(workflowNodes, workflowEdges);
    if (!valid) throw new Error(errors[0] ?? '工作流配置无效。');
    if (!workflowNodes.some(({ kind }) => isInfiniteCanvasGenerationNode(kind))) {
      throw new Error('请至少添加一个图片生成节点后再开始。');
    }
    await this.#database.updateCanvasWorkflowSettings(userId, projectId, { runnerIntent: 'running' });
    const state = this.#records.emitState(userId, projectId, {}, { intent: 'running' });
    this.#startLoop(userId, projectId);
    return state;
  }

  async pause(userId: string, projectId: string): Promise<CanvasRunnerState> {
    this.#records.requireProject(userId, projectId);
    await this.#database.updateCanvasWorkflowSettings(userId, projectId, { runnerIntent: 'paused' });
    // Without a line an item waits, although the cloud is at work on it.
    const isAtWork = (item: CanvasQueueItem): boolean =>
      item.status === 'running' || (['pending', 'blocked'].includes(item.status) && this.#openOrders.has(item));
    const atWork = this.#database.listCanvasQueue(userId, projectId).filter(isAtWork);
    await Promise.all(atWork.map((item) => this.#cancelItem(item)));
    return this.#records.emitState(userId, projectId, {}, { intent: 'paused' });
  }

  // The user comes and goes

  /** Takes up the user's workflows. Often called: it leaves alone what is at work. */
  resumeForUser(userId: string): Promise<void> {
    const recovery =
      this.#userRecoveries.get(userId) ??
      this.#resumeForUser(userId).finally(() => this.#userRecoveries.delete(userId));
    this.#userRecoveries.set(userId, recovery);
    return recovery;
  }

  async #resumeForUser(userId: string): Promise<void> {
    this.#stops.suspendedUsers.delete(userId);
    await this.#database.recoverInterruptedCanvasWork(userId, this.#stops.executingItems);
    for (const { id: projectId, canvasKind } of this.#database.listCanvasProjects(userId)) {
      if (this.#stops.suspendedUsers.has(userId)) return;
      if (canvasKind !== 'infinite') continue;
      const settings = this.#database.getCanvasProject(userId, projectId)?.workflowSettings;
      if (!settings) continue;
      const folder = { userId, projectId, directory: settings.watchDirectory ?? '' };
      if (settings.watchEnabled && folder.directory && !this.#watchFolders.isWatching(folder)) {
        await this.#watchFolders
          .armWatcher(folder)
          .catch((error: unknown) => this.#setBlocked(userId, projectId, describeFailure(error)));
      }
      if (this.#stops.suspendedUsers.has(userId)) return;
      this.#records.emitState(userId, projectId);
      this.#startLoop(userId, projectId);
    }
  }

  /** The jobs in the cloud go on; their results are taken at the next resumption. */
  suspendUser(userId: string): void {
    this.#stops.suspendedUsers.add(userId);
    this.#watchFolders.closeAll(userId);
  }

  dispose(): void {
    this.#watchFolders.closeAll();
  }

  /** Before the project is deleted. */
  prepareProjectDeletion(userId: string, projectId: string): void {
    if (!this.#database.getCanvasProject(userId, projectId)) return;
    this.#stops.removedProjects.add(projectId);
    this.#watchFolders.closeWatcher(projectId);
  }

  async setWatchDirectory(userId: string, projectId: string, directory: string, enabled: boolean): Promise<void> {
    this.#records.requireProject(userId, projectId);
    this.#watchFolders.closeWatcher(projectId);
    if (!enabled || !directory) {
      const settings = { watchDirectory: directory, watchEnabled: false };
      await this.#database.updateCanvasWorkflowSettings(userId, projectId, settings);
      this.#records.emitState(userId, projectId);
      return;
    }
    const watchDirectory = resolve(directory);
    if (!(await stat(watchDirectory)).isDirectory()) throw new Error('监听路径不是文件夹。');
    await this.#database.updateCanvasWorkflowSettings(userId, projectId, { watchDirectory, watchEnabled: true });
    await this.#watchFolders.armWatcher({ userId, projectId, directory: watchDirectory });
  }

  // The loop of a project

  #startLoop(userId: string, projectId: string): void {
    this.#runProject(userId, projectId).catch(ignore);
  }

  async #runProject(userId: string, projectId: string): Promise<void> {
    if (this.#activeProjects.has(projectId) || !this.#stops.mayRun(userId, projectId)) return;
    this.#activeProjects.add(projectId);
    const parts = { records: this.#records, stops: this.#stops, openOrders: this.#openOrders };
    const execution = { runner: this.#dependencies, ...parts };
    try {
      while (this.#stops.mayRun(userId, projectId)) {
        const queue = this.#database.listCanvasQueue(userId, projectId);
        const batch = queue.filter(({ status }) => status === 'pending').slice(0, itemsAtOnce);
        if (batch.length === 0) {
          this.#records.emitState(userId, projectId, {}, { status: 'waiting' });
          break;
        }
        const goesOn = await Promise.all(batch.map((item) => new ItemExecution(item, execution).executeQueueItem()));
        if (goesOn.includes(false)) break;
      }
    } finally {
      this.#activeProjects.delete(projectId);
      const isRemoved = this.#stops.removedProjects.delete(projectId);
      if (!isRemoved && this.#database.getCanvasProject(userId, projectId)) this.#records.emitState(userId, projectId);
    }
  }

  async #cancelItem(item: CanvasQueueItem): Promise<CanvasQueueItem> {
    if (this.#stops.executingItems.has(item.id)) this.#stops.canceledItems.add(item.id);
    const [canceled] = await Promise.all([
      this.#records.storeItem({ ...item, status: 'canceled', error: undefined }),
      item.activeRunId && this.#database.transitionCanvasRunSteps(item.activeRunId, 'canceled'),
      this.#openOrders.cancel(item), // stored with the rest, so that a death in between loses no stop
    ]);
    await this.#openOrders.cancel(item);
    return canceled;
  }

  #setBlocked(userId: string, projectId: string, blockedReason: string): void {
    if (this.#stops.suspendedUsers.has(userId) || !this.#database.getCanvasProject(userId, projectId)) return;
    this.#records.emitState(userId, projectId, {}, { status: 'blocked', blockedReason });
  }
}
