import { stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { DomesticImageModelDefinition } from '../../shared/domesticImageModels.ts';
import { isInfiniteCanvasGenerationNode } from '../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { isUnasked } from '../../shared/infiniteCanvas/isUnasked.ts';
import { validateInfiniteCanvasGraph } from '../../shared/infiniteCanvas/validateInfiniteCanvasGraph.ts';
import type { Obstacle } from '../../shared/obstacles.ts';
import type { GenerationJob, ProductShotRequest, VideoGenerationRequest } from '../../shared/records/generation.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../../shared/records/models.ts';
import type { PromptGenerationRequest, PromptGenerationResult } from '../../shared/records/prompt.ts';
import type {
  AgreedPoints,
  CanvasQueueItem,
  CanvasRunnerProgress,
  CanvasRunnerState,
  CanvasRunStep,
  CanvasWorkflowRun,
} from '../../shared/records/workflow.ts';
import { type Clock, systemClock } from '../../shared/node/systemClock.ts';
import { storeStop } from '../library/storeStop.ts';
import type { FileCheck } from '../files/ownFiles.ts';
import type { CanvasAssetService } from '../canvas/assets/CanvasAssetService.ts';
import { Recoveries } from '../generation/Recoveries.ts';
import { describeFailure } from './describeFailure.ts';
import type { ItemExecutionDependencies } from './ItemExecution.ts';
import { OpenOrders } from './OpenOrders.ts';
import { ProjectLoop } from './ProjectLoop.ts';
import { findStandingAgreement, QueueIntake } from './QueueIntake.ts';
import { reopenQueueItems } from './reopenQueueItems.ts';
import { type BasicLibrary, completeLibrary, type RunnerLibrary } from './RunnerLibrary.ts';
import { type ReportDetails, RunnerRecords } from './RunnerRecords.ts';
import { RunnerStops } from './RunnerStops.ts';
import { WatchFolders } from './WatchFolders.ts';

type RemoteJobListener = (remoteJobId: string) => Promise<void>;

export interface CanvasRunnerDependencies {
  database: RunnerLibrary;
  canvasAssetService: Pick<CanvasAssetService, 'stageQueueImage' | 'archiveWorkflowResults'>;
  getManagedImageModels(): Promise<ManagedImageModel[]>;
  getManagedVideoModels?(): Promise<ManagedVideoModel[]>;
  /** Only for their prices. */
  getDomesticImageModels?(): Promise<DomesticImageModelDefinition[]>;
  generateProductShots(
    request: ProductShotRequest,
    userId: string,
    onRemoteJobId: RemoteJobListener,
    /** Throws when the workflow was stopped before the order could be placed. */
    assertWanted: () => void,
    /** Hears what keeps the cloud from taking the order, and of its end. */
    onObstacle: (obstacle?: Obstacle) => void,
  ): Promise<GenerationJob>;
  generateVideo(
    request: VideoGenerationRequest,
    userId: string,
    onRemoteJobId: RemoteJobListener,
  ): Promise<GenerationJob>;
  cancelImageGeneration(remoteJobId: string, userId: string): Promise<unknown>;
  cancelVideoGeneration(remoteJobId: string, userId: string): Promise<unknown>;
  generatePrompt(request: PromptGenerationRequest): Promise<PromptGenerationResult>;
  /** Fails for pictures that only a watched folder may bring. */
  requireOwnFiles?: FileCheck;
  onProgress(progress: CanvasRunnerProgress): void;
}

/** Between two looks whether a stop is over, in milliseconds. */
const stopPause = 500;
const ignore = (): void => undefined;

/**
 * Takes the queued pictures of each workflow through its graph, unattended. Everything is stored as it happens, so that
 * a crash, a change of account, a pause or a retry neither loses what was made nor pays for it again.
 */
export class CanvasWorkflowRunner {
  readonly #parts: ItemExecutionDependencies;
  readonly #delay: Clock['delay'];
  readonly #database: RunnerLibrary;
  readonly #records: RunnerRecords;
  readonly #stops: RunnerStops;
  readonly #openOrders: OpenOrders;
  readonly #intake: QueueIntake;
  readonly #watchFolders: WatchFolders;
  /** By project, while they work. */
  readonly #loops = new Map<string, ProjectLoop>();
  /** As they were, for as long as the user can take their removal back. */
  readonly #removedItems = new Map<string, CanvasQueueItem>();
  /** Pictures whose stop was taken back before it was over. */
  readonly #returningItems = new Set<string>();
  readonly #recoveries = new Recoveries();
  /** What the last resumption of each user has seen: the library's changes so far, and the workflows not at rest. */
  readonly #resumed = new Map<string, { count: number; busyIds: string[] }>();

  constructor(given: Omit<CanvasRunnerDependencies, 'database'> & { database: BasicLibrary }, clock = systemClock) {
    const dependencies = { ...given, database: completeLibrary(given.database) };
    this.#delay = clock.delay;
    this.#database = dependencies.database;
    this.#records = new RunnerRecords(dependencies.database, (progress) => dependencies.onProgress(progress));
    this.#stops = new RunnerStops(this.#records);
    this.#openOrders = new OpenOrders(dependencies);
    this.#parts = { runner: dependencies, records: this.#records, stops: this.#stops, openOrders: this.#openOrders };
    this.#intake = new QueueIntake(dependencies);
    this.#watchFolders = new WatchFolders({
      onFilesFound: async ({ userId, projectId }, paths, isFirstLook) => {
        if (!isFirstLook) return this.enqueueFiles(userId, projectId, paths, 'watch-folder');
        this.#records.requireProject(userId, projectId);
        return this.#takeUp(userId, projectId, {
          source: 'watch-folder',
          discoveredCount: await this.#intake.addFolder(userId, projectId, paths),
        });
      },
      onFailure: ({ userId, projectId }, reason) => this.#setBlocked(userId, projectId, reason),
    });
  }

  hasActiveWork(): boolean {
    return this.#loops.size > 0;
  }

  async listQueue(userId: string, projectId: string): Promise<CanvasQueueItem[]> {
    this.#records.requireProject(userId, projectId);
    const agreed = this.#database.listAgreedPoints(userId, projectId);
    return this.#database
      .listCanvasQueue(userId, projectId)
      .map((item) => (agreed.has(item.id) ? { ...item, agreedPoints: agreed.get(item.id) } : item));
  }

  async enqueueFiles(
    userId: string,
    projectId: string,
    filePaths: string[],
    source: 'manual' | 'watch-folder' = 'manual',
    isWanted = true,
  ): Promise<CanvasQueueItem[]> {
    this.#records.requireProject(userId, projectId);
    const status = isWanted ? 'pending' : 'blocked';
    const count = await this.#intake.addFiles(userId, projectId, filePaths, source, undefined, status);
    return this.#takeUp(userId, projectId, source === 'manual' ? { source } : { source, discoveredCount: count });
  }

  #takeUp(userId: string, projectId: string, news: ReportDetails): CanvasQueueItem[] {
    this.#records.emitState(userId, projectId, news);
    this.#startLoop(userId, projectId);
    return this.#database.listCanvasQueue(userId, projectId);
  }

  async reorderQueue(userId: string, projectId: string, itemIds: string[]): Promise<CanvasQueueItem[]> {
    const queue = await this.#database.reorderCanvasQueue(userId, projectId, itemIds);
    this.#records.emitState(userId, projectId);
    return queue;
  }

  async removeQueueItem(userId: string, projectId: string, itemId: string): Promise<void> {
    this.#returningItems.delete(itemId);
    const item = this.#records.findItem(userId, projectId, itemId);
    const isTakenUp = this.#stops.executingItems.has(itemId);
    // Until that is stored, nothing has been ordered for it.
    if (isTakenUp && item?.status === 'pending') this.#stops.canceledItems.add(itemId);
    if (!isTakenUp || this.#stops.canceledItems.has(itemId)) {
      if (item) this.#removedItems.set(itemId, item);
      await this.#database.removeCanvasQueueItem(userId, projectId, itemId);
    }
    this.#records.emitState(userId, projectId);
  }

  /**
   * Takes a removal or a stop back: the picture has its place and its results again. One that is wanted goes on with its
   * run as soon as the stop is over, unless the whole workflow has been stopped meanwhile.
   */
  async restoreQueueItem(userId: string, projectId: string, itemId: string, isWanted: boolean): Promise<void> {
    const removed = this.#removedItems.get(itemId);
    const agreedPoints = findStandingAgreement(this.#records.findHead(userId, projectId));
    this.#removedItems.delete(itemId); // at once: the user may remove it again while it is being stored
    if (
      removed?.userId === userId &&
      removed.projectId === projectId &&
      !this.#database.findCanvasQueueItemByHash(userId, projectId, removed.contentHash)
    ) {
      const storing = this.#database.upsertCanvasQueueItem(removed);
      this.#database.writeAgreedPoints([itemId], isUnasked(removed) ? {} : agreedPoints);
      await storing;
    }
    this.#records.emitState(userId, projectId);
    if (!isWanted) return;
    this.#returningItems.add(itemId);
    while (this.#stops.executingItems.has(itemId)) await this.#delay(stopPause);
    const item = this.#records.findItem(userId, projectId, itemId);
    const isStillWanted = this.#returningItems.delete(itemId) && this.#records.isMeantToRun(userId, projectId);
    if (!item || !isStillWanted) return;
    if (item.status === 'canceled') return this.retryQueueItem(userId, projectId, itemId, agreedPoints);
    this.#startLoop(userId, projectId);
  }

  async cancelQueueItem(userId: string, projectId: string, itemId: string): Promise<void> {
    this.#returningItems.delete(itemId);
    const item = this.#records.findItem(userId, projectId, itemId);
    if (!item) return;
    const canceled = await this.#cancelItem(item);
    this.#records.emitState(userId, projectId, { queueItem: canceled });
  }

  /** What was agreed to is made even while the workflow itself is stopped. */
  async retryQueueItem(
    userId: string,
    projectId: string,
    items: string | string[],
    agreedPoints?: AgreedPoints,
  ): Promise<void> {
    if (agreedPoints) {
      // It also holds for what is added from now on, beside what was agreed to for other nodes.
      const standing = this.#records.findHead(userId, projectId)?.workflowSettings.agreedPoints;
      const settings = { agreedPoints: { ...standing, ...agreedPoints } };
      await this.#database.updateCanvasWorkflowSettings(userId, projectId, settings);
    }
    const [queueItem, ...others] = await reopenQueueItems(userId, projectId, [items].flat(), agreedPoints, this.#parts);
    // Where none was left to reopen, those go on that have waited for it.
    this.#takeUp(userId, projectId, queueItem && others.length === 0 ? { queueItem } : {});
  }

  /** The newest of the project or, when items are named, those that they would go on with. */
  async listRuns(userId: string, projectId: string, ...itemIds: string[]): Promise<CanvasWorkflowRun[]> {
    this.#records.requireProject(userId, projectId);
    if (itemIds.length === 0) return this.#database.listCanvasWorkflowRuns(userId, projectId);
    await this.#database.recoverInterruptedCanvasWork(userId, this.#stops.executingItems);
    return itemIds.flatMap((itemId) => {
      const runId = this.#records.findItem(userId, projectId, itemId)?.activeRunId;
      return (runId && this.#database.getCanvasWorkflowRun(userId, runId)) || [];
    });
  }

  async listRunSteps(userId: string, runId: string): Promise<CanvasRunStep[]> {
    if (!this.#database.getCanvasWorkflowRun(userId, runId)) throw new Error('找不到工作流运行记录。');
    return this.#database.listCanvasRunSteps(runId);
  }

  async getState(userId: string, projectId: string): Promise<CanvasRunnerState> {
    return this.#records.emitState(userId, projectId);
  }

  /** With items only these are made, for no more than was agreed to; else all that waits. */
  async start(
    userId: string,
    projectId: string,
    itemIds?: string[],
    agreedPoints?: AgreedPoints,
  ): Promise<CanvasRunnerState> {
    const project = this.#records.requireProject(userId, projectId);
    const { workflowNodes, workflowEdges } = project;
    const { valid, errors } = validateInfiniteCanvasGraph(workflowNodes, workflowEdges);
    if (!valid) throw new Error(errors[0] ?? '工作流配置无效。');
    if (!workflowNodes.some(({ kind }) => isInfiniteCanvasGenerationNode(kind))) {
      throw new Error('请至少添加一个图片生成节点后再开始。');
    }
    this.#database.writeAgreedPoints(this.#listWaiting(userId, projectId), itemIds && {});
    const confirmed = this.#database.listCanvasQueue(userId, projectId).filter(({ id }) => itemIds?.includes(id));
    this.#records.agreeTo(project, confirmed, agreedPoints);
    await this.#database.updateCanvasWorkflowSettings(userId, projectId, {
      runnerIntent: 'running',
      agreedPoints,
      typedNodeId: undefined,
    });
    const state = this.#records.emitState(userId, projectId);
    this.#startLoop(userId, projectId);
    return state;
  }

  #listWaiting(userId: string, projectId: string): string[] {
    const queue = this.#database.listCanvasQueue(userId, projectId);
    return queue.filter(({ status }) => status === 'pending').map(({ id }) => id);
  }

  async pause(userId: string, projectId: string): Promise<CanvasRunnerState> {
    this.#records.requireProject(userId, projectId);
    this.#database.writeAgreedPoints(this.#listWaiting(userId, projectId), undefined);
    const storing = storeStop(
      this.#database.updateCanvasWorkflowSettings(userId, projectId, { runnerIntent: 'paused' }),
    );
    // Without a line an item waits, although the cloud is at work on it.
    const isAtWork = (item: CanvasQueueItem): boolean =>
      item.status === 'running' || (['pending', 'blocked'].includes(item.status) && this.#openOrders.has(item));
    // Storing what waits stops it on other computers, too.
    const stop = (item: CanvasQueueItem): unknown => {
      if (isAtWork(item)) return this.#cancelItem(item);
      return item.status === 'pending' && storeStop(this.#records.storeItem(item));
    };
    await Promise.all([storing, ...this.#database.listCanvasQueue(userId, projectId).map(stop)]);
    return this.#records.emitState(userId, projectId, {}, { intent: 'paused' });
  }

  /** Takes up the user's workflows. Often called: it leaves alone what is at work. */
  resumeForUser(userId: string): Promise<void> {
    return this.#recoveries.run(userId, (signal) => this.#resumeForUser(userId, signal));
  }

  async #resumeForUser(userId: string, signal: AbortSignal): Promise<void> {
    this.#stops.suspendedUsers.delete(userId);
    await this.#database.recoverInterruptedCanvasWork(userId, this.#stops.executingItems);
    const count = this.#database.recordChanges?.count;
    const busyIds: string[] = [];
    for (const projectId of this.#listProjectsToResume(userId)) {
      if (signal.aborted) return;
      const { canvasKind, workflowSettings: settings } = this.#records.findHead(userId, projectId) ?? {};
      if (canvasKind !== 'infinite' || !settings) continue;
      if (!this.#resumed.has(userId) && settings.typedNodeId) await this.#dropHalfSentence(userId, projectId);
      if (settings.watchEnabled || this.#stops.mayRun(userId, projectId)) busyIds.push(projectId);
      const folder = { userId, projectId, directory: settings.watchDirectory ?? '' };
      if (settings.watchEnabled && folder.directory && !this.#watchFolders.isWatching(folder)) {
        await this.#watchFolders
          .armWatcher(folder)
          .catch((error: unknown) => this.#setBlocked(userId, projectId, describeFailure(error)));
      }
      if (signal.aborted) return;
      this.#records.emitState(userId, projectId);
      // Until the user tries again, all would meet the same, one after the other.
      if (!this.#records.isOutOfCredits(userId, projectId)) this.#runProject(userId, projectId).catch(ignore);
    }
    if (!signal.aborted && count !== undefined) this.#resumed.set(userId, { count, busyIds });
  }

  /** The app has ended while a text was typed: what needs that text waits until the user runs it again. */
  async #dropHalfSentence(userId: string, projectId: string): Promise<void> {
    const ready = this.#records.listReady(userId, projectId).map(({ id }) => id);
    const wanted = this.#records.listWanted(userId, projectId).map(({ id }) => id);
    const waiting = wanted.filter((id) => !ready.includes(id));
    this.#database.writeAgreedPoints(waiting, {});
    await this.#database.updateCanvasWorkflowSettings(userId, projectId, { typedNodeId: undefined });
  }

  /** All at first; then those that were not at rest, and those that have changed. */
  #listProjectsToResume(userId: string): Iterable<string> {
    const resumed = this.#resumed.get(userId);
    if (!resumed) return this.#database.listCanvasProjects(userId).map(({ id }) => id);
    return new Set([
      ...resumed.busyIds,
      ...(this.#database.recordChanges?.listSince('canvas_project', resumed.count) ?? []),
    ]);
  }

  /** The jobs in the cloud go on; their results are taken at the next resumption. */
  suspendUser(userId: string): void {
    this.#stops.suspendedUsers.add(userId);
    this.#recoveries.stop(userId);
    this.#resumed.delete(userId);
    this.#watchFolders.closeAll(userId);
  }

  dispose(): void {
    this.#watchFolders.closeAll();
  }

  /** Before the project is deleted. */
  prepareProjectDeletion(userId: string, projectId: string): void {
    if (!this.#records.hasProject(userId, projectId)) return;
    // Until its work has ended: another computer may bring the project back.
    if (this.#loops.has(projectId)) this.#stops.removedProjects.add(projectId);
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

  /** At the user's wish. */
  #startLoop(userId: string, projectId: string): void {
    this.#loops.get(projectId)?.recall();
    this.#runProject(userId, projectId).catch(ignore);
  }

  async #runProject(userId: string, projectId: string): Promise<void> {
    if (this.#loops.has(projectId) || !this.#stops.mayRun(userId, projectId)) return;
    const loop = new ProjectLoop(userId, projectId, this.#parts, this.#delay);
    this.#loops.set(projectId, loop);
    try {
      await loop.run();
    } finally {
      this.#loops.delete(projectId);
      const isRemoved = this.#stops.removedProjects.delete(projectId);
      if (!isRemoved && this.#records.hasProject(userId, projectId)) this.#records.emitState(userId, projectId);
    }
  }

  async #cancelItem(item: CanvasQueueItem): Promise<CanvasQueueItem> {
    if (this.#stops.executingItems.has(item.id)) this.#stops.canceledItems.add(item.id);
    const storing = Promise.all([
      this.#records.storeItem({ ...item, status: 'canceled', error: undefined }),
      item.activeRunId && this.#database.transitionCanvasRunSteps(item.activeRunId, 'canceled'),
    ]);
    // Stored with the rest, so that a death in between loses no stop.
    await Promise.all([storeStop(storing), this.#openOrders.cancel(item)]);
    await this.#openOrders.cancel(item);
    return this.#records.findItem(item.userId, item.projectId, item.id) ?? item;
  }

  #setBlocked(userId: string, projectId: string, blockedReason: string): void {
    if (this.#stops.suspendedUsers.has(userId) || !this.#records.hasProject(userId, projectId)) return;
    this.#records.emitState(userId, projectId, {}, { status: 'blocked', blockedReason });
  }
}
