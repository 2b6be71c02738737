import { join } from 'node:path';
import type {
  CanvasAiEditConfirmRequest,
  CanvasAiEditQuote,
  CanvasAiEditQuoteRequest,
  CanvasAiEditResult,
  CanvasAiEditTask,
} from '../../../shared/records/canvas.ts';
import { uniqueValues } from '../../../shared/uniqueValues.ts';
import { systemClock } from '../../../shared/node/systemClock.ts';
import type { BackendClient } from '../../cloud/BackendClient.ts';
import { findObstacle } from '../../../shared/node/findObstacle.ts';
import { fetchCanvasAiEditPrice, normalizeQuoteRequest, requireProjectId } from './canvasAiEditRequests.ts';
import { CanvasAiEditRun, type CanvasAiEditRunDependencies, editCanceled } from './CanvasAiEditRun.ts';
import {
  type CanvasAiEditTaskRecord,
  isAwaited,
  isStoredTask,
  isUnfinished,
  listTaskPaths,
  toPageTask,
} from './CanvasAiEditTaskRecord.ts';
import { createCanvasAiEditTask } from './createCanvasAiEditTask.ts';
import { PriceQuotes, type Unquoted } from '../../generation/PriceQuotes.ts';
import { requestsMatchForIdempotency } from '../../generation/productShotRequests.ts';
import { quietly } from '../../generation/quietly.ts';
import { MAX_STORED_TASKS, TaskFile } from '../../generation/TaskFile.ts';
import type { ProductShotService } from '../../generation/ProductShotService.ts';

export interface CanvasAiEditOptions extends Pick<CanvasAiEditRunDependencies, 'canvasAssetService'> {
  /** Without it the tasks live in memory only. */
  userDataPath?: string;
  backend: Pick<BackendClient, 'quoteManagedImageJob' | 'getManagedImageJob'>;
  productShotService: Pick<ProductShotService, 'generate' | 'cancel'>;
  /** Fails when the user may not edit the project. */
  assertProjectOwned?: CanvasAiEditRunDependencies['assertProjectOwned'];
  now?: () => number | Date;
  onTaskUpdated?: (task: CanvasAiEditTask) => void;
}

const quoteSentences = {
  expired: '画布 AI 报价已失效，请重新获取报价。',
  differs: '画布 AI 确认价格与最新报价不一致，请重新确认。',
};
/** After a failed resumption: without a network the same edit would fail every few seconds. */
const rest = 60_000;
const ignore = (): void => undefined;

/** Edits pictures of retouch projects with the cloud's model: paid, and only after the user has seen the price. */
export class CanvasAiEditService {
  readonly #options: CanvasAiEditOptions;
  readonly #assertProjectOwned: CanvasAiEditRunDependencies['assertProjectOwned'];
  readonly #now: () => number;
  readonly #emit: (task: CanvasAiEditTask) => void;
  readonly #quotes: PriceQuotes<Unquoted<CanvasAiEditQuote>>;
  readonly #file: TaskFile<CanvasAiEditTaskRecord>;
  readonly #runs = new Map<string, Promise<CanvasAiEditResult>>();
  readonly #failedResumptions = new Map<string, number>();
  /** The owners of edits that are confirmed, but not ordered yet. One that is cancelled leaves. */
  readonly #preparing = new Map<string, string>();

  constructor(options: CanvasAiEditOptions) {
    const { userDataPath, assertProjectOwned = ignore, now = systemClock.now, onTaskUpdated = ignore } = options;
    this.#options = options;
    this.#assertProjectOwned = assertProjectOwned;
    this.#now = () => Number(now());
    this.#emit = quietly(onTaskUpdated);
    this.#quotes = new PriceQuotes(this.#now, quoteSentences);
    const path = userDataPath && join(userDataPath, 'canvas-ai-edit', 'tasks.json');
    this.#file = new TaskFile(path, isStoredTask, ({ requestId }) => requestId);
  }

  hasActiveWork(): boolean {
    return this.#runs.size > 0;
  }

  /** Nothing is charged and no task exists yet. */
  async quote(userId: string, request: CanvasAiEditQuoteRequest): Promise<CanvasAiEditQuote> {
    this.pruneQuotes();
    const owner = requireUser(userId, '请先登录后再使用画布 AI。');
    const projectId = requireProjectId(request.projectId);
    await this.#assertProjectOwned(owner, projectId);
    const offer = normalizeQuoteRequest({ ...request, projectId });
    return this.#quotes.add(owner, { ...offer, ...(await fetchCanvasAiEditPrice(this.#options.backend, offer)) });
  }

  pruneQuotes(): void {
    this.#quotes.forgetExpired();
  }

  /** Ends with the edit itself. */
  async confirm(userId: string, request: CanvasAiEditConfirmRequest): Promise<CanvasAiEditResult> {
    const tasks = await this.#file.read();
    const owner = requireUser(userId, '请先登录后再使用画布 AI。');
    const quote = this.#quotes.claim(owner, request);
    const { quoteId: requestId } = quote;
    this.#preparing.set(requestId, owner);
    const task = await this.#createTask(owner, quote, request).finally(() => {
      if (!this.#preparing.delete(requestId)) throw new Error(editCanceled);
    });
    // Whoever confirms an edit again, because the first seems lost, orders and pays for it once.
    const same = [...tasks.values()].find((other) => isAwaited(other) && isSameEdit(other, task));
    if (same) task.productRequest.idempotencyKey = same.productRequest.idempotencyKey;
    tasks.set(requestId, task);
    await this.#save(task).catch((error: unknown) => {
      tasks.delete(requestId); // The user reads that it failed: it must not be ordered later.
      throw error;
    });
    return this.#startTaskRun(task);
  }

  /** The user's edits that are under way, or whose end the page has not taken note of; the newest first. */
  async listTasks(userId: string, projectId?: string): Promise<CanvasAiEditTask[]> {
    const owner = requireUser(userId, '请先登录后再读取画布 AI 任务。');
    const own = await this.#listOwn(owner, projectId === undefined ? undefined : requireProjectId(projectId));
    await this.#file.whenWritten(); // What the page reads would survive a crash.
    return own.toSorted((a, b) => b.createdAt.localeCompare(a.createdAt)).map((task) => toPageTask(task));
  }

  /** Files that must stay until the page has taken the results. */
  async listProtectedAssetPaths(userId: string, projectId?: string): Promise<string[]> {
    const own = await this.#listOwn(requireUser(userId, '请先登录后再读取画布 AI 资产。'), projectId);
    return uniqueValues(own.flatMap((task) => listTaskPaths(task)));
  }

  /** Takes up what was cut off. */
  async resumeForUser(userId: string): Promise<void> {
    const owner = requireUser(userId, '请先登录后再恢复画布 AI 任务。');
    for (const task of (await this.#file.read()).values()) {
      const { requestId } = task;
      if (task.userId !== owner || !isUnfinished(task)) continue;
      if (this.#runs.has(requestId) || this.#isResting(requestId)) continue;
      this.#startTaskRun(task).catch((error: unknown) => {
        if (findObstacle(error) !== 'session') this.#failedResumptions.set(requestId, this.#now());
      });
    }
  }

  /** Takes an edit that has not begun back, or asks the cloud to stop one. */
  async cancel(userId: string, requestId: string): Promise<void> {
    const tasks = await this.#file.read();
    const owner = requireUser(userId, '请先登录后再取消画布 AI。');
    if (this.#quotes.drop(owner, requestId)) return;
    if (this.#preparing.get(requestId) === owner) this.#preparing.delete(requestId);
    const task = tasks.get(requestId);
    if (task?.userId !== owner || task.status === 'completed' || task.status === 'claimed') return;
    task.cancelRequested = true;
    task.updatedAt = this.#timestamp();
    // A full disk must not keep the stop from the cloud.
    await Promise.all([this.#write(), this.#cancelJob(task)]);
  }

  /** The page has taken the result, or the user has removed an edit that failed. */
  async acknowledgeTask(userId: string, requestId: string): Promise<void> {
    const task = (await this.#file.read()).get(requestId);
    const owner = requireUser(userId, '请先登录后再领取画布 AI 结果。');
    if (task?.userId !== owner) throw new Error('画布 AI 任务不存在。');
    if (task.status === 'running') throw new Error('画布 AI 任务仍在运行，暂时不能移除。');
    // What is left of its order would still be made and charged.
    if (isUnfinished(task)) this.#cancelJob(task).catch(ignore);
    task.status = 'claimed';
    task.claimedAt = this.#timestamp();
    task.recoverable = false;
    delete task.attachment; // Selections are large, and nobody asks for this one again.
    await this.#save(task);
  }

  async #listOwn(owner: string, projectId?: string): Promise<CanvasAiEditTaskRecord[]> {
    const isWanted = (task: CanvasAiEditTaskRecord): boolean =>
      task.userId === owner && task.status !== 'claimed' && (projectId === undefined || task.projectId === projectId);
    return [...(await this.#file.read()).values()].filter(isWanted);
  }

  async #createTask(
    owner: string,
    quote: CanvasAiEditQuote,
    request: CanvasAiEditConfirmRequest,
  ): Promise<CanvasAiEditTaskRecord> {
    await this.#assertProjectOwned(owner, quote.projectId);
    return createCanvasAiEditTask(owner, quote, request, { ...this.#options, now: this.#now });
  }

  /** At most one run for a task. */
  #startTaskRun(task: CanvasAiEditTaskRecord): Promise<CanvasAiEditResult> {
    const { requestId } = task;
    const active = this.#runs.get(requestId);
    if (active) return active;
    task.status = 'running';
    delete task.errorMessage;
    const { backend, productShotService, canvasAssetService } = this.#options;
    const run = new CanvasAiEditRun(task, {
      backend,
      productShotService,
      canvasAssetService,
      assertProjectOwned: this.#assertProjectOwned,
      cancelJob: (changed) => this.#cancelJob(changed),
      save: (changed) => this.#save(changed),
    });
    const finished = run.runTask().finally(() => this.#runs.delete(requestId));
    this.#runs.set(requestId, finished);
    return finished;
  }

  /** Stops the image job, unless another task waits for the same one. */
  async #cancelJob(task: CanvasAiEditTaskRecord): Promise<void> {
    const { idempotencyKey } = task.productRequest;
    const tasks = [...(await this.#file.read()).values()];
    const sharing = tasks.filter(({ productRequest }) => productRequest.idempotencyKey === idempotencyKey);
    if (sharing.some((other) => other !== task && isAwaited(other))) return;
    const jobId = sharing.find((other) => other.localJobId)?.localJobId ?? idempotencyKey;
    if (jobId) await this.#options.productShotService.cancel(jobId, task.userId);
  }

  #isResting(requestId: string): boolean {
    const failedAt = this.#failedResumptions.get(requestId);
    return failedAt !== undefined && this.#now() - failedAt < rest;
  }

  async #save(task: CanvasAiEditTaskRecord): Promise<void> {
    task.updatedAt = this.#timestamp();
    await this.#write();
    this.#emit(toPageTask(task));
  }

  async #write(): Promise<void> {
    const tasks = await this.#file.read();
    // The file has room for so many: what the page is done with goes first.
    for (const { requestId, status } of tasks.values()) {
      if (tasks.size <= MAX_STORED_TASKS) break;
      if (status === 'claimed') tasks.delete(requestId);
    }
    await this.#file.write();
  }

  #timestamp(): string {
    return new Date(this.#now()).toISOString();
  }
}

function isSameEdit(a: CanvasAiEditTaskRecord, b: CanvasAiEditTaskRecord): boolean {
  return a.userId === b.userId && requestsMatchForIdempotency(a.productRequest, b.productRequest);
}

function requireUser(userId: string, message: string): string {
  const owner = String(userId ?? '').trim();
  if (!owner) throw new Error(message);
  return owner;
}
