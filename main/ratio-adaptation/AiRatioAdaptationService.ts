/*
 * Quotes, orders and looks after paid picture extensions. A quote is held for its user, confirming
 * it checks source path, model and price again, and a run starts only once its task is on disk.
 * Tasks live in the map that the task file hands out: runs, cancel and retry change those objects
 * in place, while callers get clones. A run repeats itself while the line or the cloud is away;
 * other failures are judged and stored. A run taken out of the map of runs no longer has a say in
 * how its task ends.
 */
import { join } from 'node:path';
import type {
  AiRatioAdaptationModelOption,
  AiRatioAdaptationQuote,
  AiRatioAdaptationQuoteRequest,
  AiRatioAdaptationTask,
} from '../../shared/records/images.ts';
import type { QuoteConfirmation } from '../../shared/records/models.ts';
import { isWaiting } from '../../shared/judgeFailure.ts';
import { findObstacle } from '../../shared/node/findObstacle.ts';
import { waitingTexts } from '../../shared/obstacles.ts';
import { readValidatedImageFile } from '../images/readValidatedImageFile.ts';
import { type Clock, systemClock } from '../../shared/node/systemClock.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import { type ImageCodec, nativeImageCodec } from '../images/inspectImage.ts';
import { resolveManagedSourcePath, sourceFolders } from '../images/resolveManagedSourcePath.ts';
import { describeTaskFailure } from '../generation/describeTaskFailure.ts';
import { PriceQuotes, type Unquoted } from '../generation/PriceQuotes.ts';
import { quietly } from '../generation/quietly.ts';
import { Setbacks } from '../generation/Setbacks.ts';
import { TaskFile } from '../generation/TaskFile.ts';
import { removeManagedResultFile } from '../library/removeManagedResultFile.ts';
import { OutpaintOffers } from './OutpaintOffers.ts';
import { OutpaintRun } from './OutpaintRun.ts';
import { createOutpaintTask, endTask, isPersistedTask, isStopped, type OutpaintTask } from './OutpaintTask.ts';

export interface AiRatioAdaptationOptions {
  userDataPath: string;
  backend: BackendClient;
  imageCodec?: ImageCodec;
  now?: () => number | Date;
  delay?: Clock['delay'];
  onTaskUpdated?: (task: AiRatioAdaptationTask) => void;
}

/** In milliseconds, until the cloud is asked again. */
const waitingPeriod = 3000;
const quoteSentences = {
  expired: 'AI 扩图报价已失效，请重新获取报价后确认。',
  differs: 'AI 扩图确认价格与最新报价不一致，请重新确认。',
};
const ignore = (): void => undefined;
/**
 * A task with a job id only has to be read again; one without still has to be ordered.
 */
const nameOpenStatus = ({ remoteJobId }: OutpaintTask): OutpaintTask['status'] =>
  remoteJobId ? 'running' : 'creating';
const isUnderWay = ({ status }: OutpaintTask): boolean => ['creating', 'queued', 'running'].includes(status);

/** Extends pictures to another ratio with the cloud's models: paid, and only after the user has seen the price. */
export class AiRatioAdaptationService {
  readonly #userDataPath: string;
  readonly #backend: BackendClient;
  readonly #imageCodec: ImageCodec;
  readonly #now: Clock['now'];
  readonly #delay: Clock['delay'];
  readonly #emit: (task: AiRatioAdaptationTask) => void;
  readonly #offers: OutpaintOffers;
  readonly #quotes: PriceQuotes<Unquoted<AiRatioAdaptationQuote>>;
  readonly #file: TaskFile<OutpaintTask>;
  /**
   * By task id. A dropped run leaves at once, though its promise may settle later, so its code
   * compares itself with the entry before it touches the task.
   */
  readonly #runs = new Map<string, OutpaintRun>();
  readonly #setbacks: Setbacks;

  constructor({
    userDataPath,
    backend,
    imageCodec = nativeImageCodec,
    now = systemClock.now,
    delay = systemClock.delay,
    onTaskUpdated = ignore,
  }: AiRatioAdaptationOptions) {
    this.#userDataPath = userDataPath;
    this.#backend = backend;
    this.#imageCodec = imageCodec;
    // The given clock may return a Date or a number; Number turns both into milliseconds.
    this.#now = () => Number(now());
    this.#delay = delay;
    this.#emit = quietly(onTaskUpdated);
    this.#offers = new OutpaintOffers(backend);
    this.#quotes = new PriceQuotes(this.#now, quoteSentences);
    this.#file = new TaskFile(join(userDataPath, 'ai-ratio-adaptation', 'tasks.json'), isPersistedTask, ({ id }) => id);
    this.#setbacks = new Setbacks(this.#now);
  }

  /**
   * Counts a run that is pausing between two attempts as well.
   */
  hasActiveWork(): boolean {
    return this.#runs.size > 0;
  }

  listCompatibleModels(targetAspectRatio: string): Promise<AiRatioAdaptationModelOption[]> {
    return this.#offers.listCompatibleModels(targetAspectRatio);
  }

  /** Nothing is charged and no task exists yet. */
  async quote(userId: string, request: AiRatioAdaptationQuoteRequest): Promise<AiRatioAdaptationQuote> {
    const owner = requireUser(userId);
    const sourceImagePath = await this.#resolveSource(request.sourceImagePath);
    // The bytes are not kept: an unusable picture has to fail here, before a price is asked.
    await readValidatedImageFile(sourceImagePath, '待扩展图片');
    const model = await this.#offers.requireCompatibleModel(request);
    const { estimatedPoints, unitPoints, pricingVersion } = await this.#offers.fetchPrice(model);
    // The ratio comes from the model option, not from the request, so quote and task carry the
    // same text.
    const { targetAspectRatio } = model;
    const price = { estimatedPoints, unitPoints, pricingVersion };
    return this.#quotes.add(owner, { sourceImagePath, targetAspectRatio, model, ...price });
  }

  async confirm(userId: string, confirmation: QuoteConfirmation): Promise<AiRatioAdaptationTask> {
    const owner = requireUser(userId);
    // Read first, so that an unreadable task file fails before the quote is claimed.
    const tasks = await this.#file.read();
    const quote = this.#quotes.claim(owner, confirmation);
    // Path, model and price may all have changed since the quote was shown, so each is established
    // again.
    const sourceImagePath = await this.#resolveSource(quote.sourceImagePath);
    const model = await this.#offers.requireCompatibleModel(quote.model);
    if (!isSameModelOption(model, quote.model)) throw new Error('AI 扩图模型能力已更新，请重新获取报价。');
    const { estimatedPoints, pricingVersion } = await this.#offers.fetchPrice(model);
    // Any difference refuses, a lower price too: quoted at 10 points and now 8, the user has to
    // ask for a new quote. So does the same price under another pricing version.
    if (estimatedPoints !== quote.estimatedPoints || pricingVersion !== quote.pricingVersion) {
      throw new Error('AI 扩图价格已更新，请重新获取报价后确认。');
    }
    const task = createOutpaintTask(
      owner,
      { sourceImagePath, model, estimatedPoints, pricingVersion },
      this.#timestamp(),
    );
    // The task must be in the map before #begin, because #save passes over a task that it does not
    // find there.
    tasks.set(task.id, task);
    return this.#begin(task, () => tasks.delete(task.id));
  }

  /** Whoever reads that the disk has refused it must not find it ordered later. */
  async #begin(task: OutpaintTask, takeBack: () => void): Promise<AiRatioAdaptationTask> {
    // While the write is pending, resumeForUser may have found the task in the map and started a
    // run. That run is ended before the change is taken back.
    await this.#save(task).catch((error: unknown) => {
      this.#dropRun(task.id);
      takeBack();
      throw error;
    });
    this.#startRun(task);
    // A clone, because the run goes on changing the task itself.
    return structuredClone(task);
  }

  async listTasks(userId: string): Promise<AiRatioAdaptationTask[]> {
    const owner = requireUser(userId);
    const tasks = await this.#file.read();
    await this.#file.whenWritten(); // What the page reads would survive a crash.
    const own = [...tasks.values()].filter((task) => task.userId === owner);
    // Timestamps from toISOString share one shape in UTC, so comparing them as text puts the
    // newest first.
    return structuredClone(own.toSorted((a, b) => b.createdAt.localeCompare(a.createdAt)));
  }

  async getTask(userId: string, taskId: string): Promise<AiRatioAdaptationTask | null> {
    const owner = requireUser(userId);
    const tasks = await this.#file.read();
    await this.#file.whenWritten();
    const task = tasks.get(taskId);
    // Another user's task gives the same answer as one that does not exist.
    return task?.userId === owner ? structuredClone(task) : null;
  }

  /** Takes up what was cut off. What the cloud has refused waits for the user's own retry. */
  async resumeForUser(userId: string): Promise<void> {
    const owner = requireUser(userId);
    for (const task of (await this.#file.read()).values()) {
      if (task.userId !== owner || this.#setbacks.isResting(task.id)) continue;
      // A failure that was merely interrupted has isRefused false and is taken up again; a refused
      // one has it true and is left alone.
      const isCutOff = task.status === 'failed' && task.recoverable && !task.isRefused;
      // The last two conditions also reach canceled or failed tasks whose order or stop the cloud
      // has not yet answered.
      if (isUnderWay(task) || isCutOff || task.isOrderOpen || task.isStopOpen) this.#startRun(task);
    }
  }

  /** Of a task that is being stopped, the stop is repeated. */
  async retry(userId: string, taskId: string): Promise<AiRatioAdaptationTask> {
    const task = await this.#requireTask(userId, taskId);
    if (task.status !== 'failed' || !task.recoverable) throw new Error('该 AI 扩图任务当前不能重试。');
    // Holds the members deleted below as well, so that assigning it back restores the task if the
    // write fails.
    const former = { ...task };
    // With a job id the new run reads that job; without one it orders again under the task's old
    // key.
    task.status = nameOpenStatus(task);
    delete task.warning;
    delete task.errorMessage;
    delete task.isRefused;
    return this.#begin(task, () => Object.assign(task, former));
  }

  async cancel(userId: string, taskId: string): Promise<AiRatioAdaptationTask> {
    const task = await this.#requireTask(userId, taskId);
    if (task.status === 'completed' || task.status === 'canceled') return structuredClone(task);
    // The cloud may be at work on an open order already: a run waits for the answer and stops the job then.
    const isOrderOpen = task.isOrderOpen && this.#runs.get(taskId)?.hasOrdered !== false;
    // With no run in memory the stored mark alone decides, as after a restart. A run that has not
    // yet sent its order is dropped here, and its abort keeps the order from going out.
    if (!isOrderOpen) this.#dropRun(taskId);
    if (task.remoteJobId) await this.#stop(task, task.remoteJobId);
    else endTask(task, 'canceled');
    // endTask has just removed the mark. It is put back so that a run, now or after a restart,
    // still finds the job and stops it.
    if (isOrderOpen) task.isOrderOpen = true;
    await this.#save(task);
    // Does nothing if the run that sent the order is still in the map; otherwise a new one takes
    // over the stop.
    if (isOrderOpen || task.isStopOpen) this.#startRun(task);
    return structuredClone(task);
  }

  async discard(userId: string, taskId: string): Promise<true> {
    const task = await this.#requireTask(userId, taskId);
    if (isUnderWay(task)) throw new Error('AI 扩图任务仍在运行，请先取消后再清理。');
    if (task.derivative) {
      const folder = join(this.#userDataPath, sourceFolders.outpaints);
      if (!(await removeManagedResultFile(task.derivative.sourceImagePath, folder))) {
        throw new Error('只能清理Tovira创建的 AI 扩图派生文件。');
      }
    }
    // The file goes first and the record last: if the file cannot be removed, the task stays
    // listed and can be discarded again.
    (await this.#file.read()).delete(taskId);
    await this.#file.write();
    return true;
  }

  /** Ends the user's work on this computer. The cloud's jobs go on. */
  suspendUser(userId: string): void {
    // The runs stay in the map, unlike in #dropRun, so each still settles its own task as
    // interrupted.
    for (const run of this.#runs.values()) if (run.userId === userId) run.controller.abort(abortError());
  }

  /**
   * Returns the task from the map itself, so what the caller changes is what the next write
   * stores.
   */
  async #requireTask(userId: string, taskId: string): Promise<OutpaintTask> {
    const owner = requireUser(userId);
    const task = (await this.#file.read()).get(taskId);
    if (task?.userId !== owner) throw new Error('AI 扩图任务不存在。');
    return task;
  }

  /**
   * Used for the quote, for the confirmation and again right before the order, since the file may
   * be gone by then.
   */
  async #resolveSource(path: string): Promise<string> {
    if (typeof path !== 'string' || !path.trim()) throw new Error('缺少待扩展的原始图片。');
    const source = await resolveManagedSourcePath(this.#userDataPath, Object.values(sourceFolders), path);
    if (!source) throw new Error('只能对已导入Tovira的图片进行 AI 扩图。');
    return source;
  }

  /**
   * Also serves #stop, whose run never enters the map: neither #dropRun nor suspendUser can abort
   * it.
   */
  #createRun(task: OutpaintTask): OutpaintRun {
    return new OutpaintRun(task, {
      backend: this.#backend,
      userDataPath: this.#userDataPath,
      imageCodec: this.#imageCodec,
      now: this.#now,
      delay: this.#delay,
      resolveSource: (path) => this.#resolveSource(path),
      fetchPrice: (model) => this.#offers.fetchPrice(model),
      save: (changed) => this.#save(changed),
      announce: (changed) => this.#announce(changed),
    });
  }

  /** At most one run for a task. */
  #startRun(task: OutpaintTask): void {
    if (this.#runs.has(task.id)) return;
    const run = this.#createRun(task);
    this.#runs.set(task.id, run);
    // A dropped run may settle after a successor has taken its id, so it removes the entry only if
    // that is still its own. Nobody awaits this promise, hence the catch.
    this.#bringToEnd(task, run)
      .catch(ignore)
      .finally(() => this.#runs.get(task.id) === run && this.#runs.delete(task.id));
  }

  /** While the line or the cloud is away nothing has failed: the same order goes on when it is back. */
  async #bringToEnd(task: OutpaintTask, run: OutpaintRun): Promise<void> {
    const { signal } = run.controller;
    for (let isRepeated = false; ; isRepeated = true) {
      // Taken before the attempt, because the attempt itself may send the order.
      const isNew = !run.hasOrdered;
      try {
        // Inside the try, so that an abort during the pause is settled like one during a request.
        if (isRepeated) await this.#delay(waitingPeriod, signal);
        // The await is needed: without it a rejection would leave the method past this catch.
        return await run.runTask();
      } catch (error) {
        // A dropped run ends silently; cancel or #begin has already decided about the task.
        if (this.#runs.get(task.id) !== run) return;
        const obstacle = findObstacle(error);
        // The abort is looked at first, since a request that is broken off can resemble a lost
        // line. It must end the loop, not start another pause.
        const isAway = !signal.aborted && (obstacle === 'line' || obstacle === 'cloud');
        if (!isAway) return this.#settleFailure(task, isNew, error);
        await this.#tellWaiting(task, waitingTexts[obstacle]);
      }
    }
  }

  async #tellWaiting(task: OutpaintTask, message: string): Promise<void> {
    // The same obstacle can return every three seconds; the task is stored and announced once for
    // it, not each time. A stopped task keeps what the user was told.
    if (isStopped(task) || (isUnderWay(task) && task.errorMessage === message)) return;
    // A resumed task may still say 'failed' from before, though its run is alive.
    if (!isUnderWay(task)) task.status = nameOpenStatus(task);
    task.errorMessage = message;
    await this.#save(task);
  }

  /** Whoever ends a run this way says himself how its task ends. */
  #dropRun(taskId: string): void {
    // Abort and removal happen in one step, so #bringToEnd finds the run gone when the abort
    // reaches it and leaves the task alone.
    this.#runs.get(taskId)?.controller.abort(abortError());
    this.#runs.delete(taskId);
  }

  async #settleFailure(task: OutpaintTask, isNew: boolean, cause: unknown): Promise<void> {
    const { fate, failure } = this.#setbacks.judge(task, isNew, cause);
    const isCutOff = isWaiting(fate);
    // After a final answer there is no order left to look for. After an interruption the mark
    // stays, and the next run takes the order up again.
    if (!isCutOff) delete task.isOrderOpen;
    if (!isCutOff && task.isStopOpen) endTask(task, 'canceled'); // nobody is left to confirm it
    // A stop has already said how the task ends.
    if (task.status === 'canceled' || task.status === 'completed') return isCutOff ? undefined : this.#save(task);
    // Runs aborted by suspendUser get here; those aborted by #dropRun do not.
    const errorMessage = isAbort(failure)
      ? '账号已切换或任务同步已暂停；重新登录后会继续恢复。'
      : describeTaskFailure(failure, 'AI 扩图暂时失败，可稍后重试。');
    // Each resumption may meet the same again: the user reads of it once.
    if (isCutOff && task.status === 'failed' && task.errorMessage === errorMessage) return;
    // Decides who goes on: resumeForUser takes up an interrupted task, a refused one needs retry.
    task.isRefused = !isCutOff;
    task.status = 'failed';
    task.recoverable = true;
    task.errorMessage = errorMessage;
    await this.#save(task);
  }

  async #stop(task: OutpaintTask, remoteJobId: string): Promise<void> {
    task.isStopOpen = true; // Until the cloud confirms it, each resumption asks again.
    // Written before the cloud is asked, so that a crash during the request leaves the mark
    // behind. A failed write does not hold back the stop.
    await this.#file.write().catch(ignore);
    try {
      await this.#createRun(task).stop(remoteJobId);
    } catch (error) {
      // isStopOpen stays set, so cancel starts a run that repeats the stop, and so do retry and
      // resumeForUser.
      task.status = 'failed';
      task.recoverable = true;
      task.errorMessage = describeTaskFailure(error, '暂时无法确认云端取消状态，可稍后重试。');
    }
  }

  /**
   * Does not write: progress reaches the page at once and the disk with the next #save.
   */
  #announce(task: OutpaintTask): void {
    task.updatedAt = this.#timestamp();
    this.#emit(structuredClone(task));
  }

  async #save(task: OutpaintTask): Promise<void> {
    if (!(await this.#file.read()).has(task.id)) return; // The user has discarded it.
    task.updatedAt = this.#timestamp();
    await this.#file.write();
    this.#emit(structuredClone(task));
  }

  #timestamp(): string {
    return new Date(this.#now()).toISOString();
  }
}

function requireUser(userId: string): string {
  // Tasks are stored and compared under the trimmed id: ' u1 ' and 'u1' are one owner. A missing
  // id counts as blank.
  const owner = (userId ?? '').trim();
  if (!owner) throw new Error('请先登录后再使用 AI 扩图。');
  return owner;
}

/**
 * Compares what shapes the order. Other members of the option may change between quote and
 * confirmation without voiding it; the price is compared separately.
 */
function isSameModelOption(a: AiRatioAdaptationModelOption, b: AiRatioAdaptationModelOption): boolean {
  const members = ['providerId', 'modelId', 'targetAspectRatio', 'quality', 'sizePresetId', 'outputFormat'] as const;
  return members.every((member) => a[member] === b[member]);
}

function abortError(): Error {
  return new DOMException('aborted', 'AbortError');
}

/**
 * The message counts too, for errors with another name: 'Request aborted' matches, while 'abort'
 * inside a longer word does not.
 */
function isAbort(error: unknown): boolean {
  return error instanceof Error && (error.name === 'AbortError' || /\babort/i.test(error.message));
}
