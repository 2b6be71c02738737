import { randomUUID } from 'node:crypto';
import { setMaxListeners } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { Refusal } from '../render/Refusal.ts';
import type { FileStore } from '../storage/FileStore.ts';
import type { Job, Jobs } from './Jobs.ts';

export interface DrawnFile {
  bytes: Buffer;
  mimeType: string;
}

export interface JobRunnerOptions {
  jobs: Jobs;
  files: FileStore;
  /** Draws the file at this position of the job. */
  draw: (job: Job, position: number, signal: AbortSignal) => Promise<DrawnFile>;
  /** 1 works at a pace that people expect, 0 as fast as it can. */
  pace: number;
  report: (error: unknown) => void;
}

const parallelJobs = 2;
const queuedTime = 500;
const drawingTime = { image: 2500, video: 5000 };
const missingFiles = {
  image: '云端模型没有返回有效图片，本次未成功结果不会扣费。',
  video: '云端模型没有返回有效视频，本次未成功结果不会扣费。',
};

/** Works through the jobs, two at a time, and takes up again what an earlier run has left unfinished. */
export class JobRunner {
  readonly #options: JobRunnerOptions;
  readonly #underWay = new Map<string, { ended: Promise<void>; abandoned: AbortController }>();
  readonly #stop = new AbortController();
  #freeSlots = parallelJobs;
  readonly #waiting: (() => void)[] = [];

  constructor(options: JobRunnerOptions) {
    this.#options = options;
    setMaxListeners(0, this.#stop.signal); // every job listens
  }

  resume(): void {
    for (const job of this.#options.jobs.listUnfinished()) this.start(job);
  }

  /** Does nothing for a job that has ended or is being worked on. */
  start(job: Job): void {
    const isOpen = job.status === 'queued' || job.status === 'running';
    if (!isOpen || this.#underWay.has(job.id)) return;
    const abandoned = new AbortController();
    const signal = AbortSignal.any([this.#stop.signal, abandoned.signal]);
    const ended = this.#work(job, signal)
      .catch((error: unknown) => {
        if (!signal.aborted) this.#options.report(error);
      })
      .finally(() => this.#underWay.delete(job.id));
    this.#underWay.set(job.id, { ended, abandoned });
  }

  /** Nothing more is drawn for the job, and others take its place at once. */
  cancel(jobId: string): Job {
    const job = this.#options.jobs.finish(jobId, 'canceled');
    this.#underWay.get(jobId)?.abandoned.abort();
    return job;
  }

  /** Without a pace nobody wants to see work under way: answers wait for its end. */
  async settle(jobId: string): Promise<void> {
    if (this.#options.pace === 0) await this.#underWay.get(jobId)?.ended;
  }

  async close(): Promise<void> {
    this.#stop.abort();
    for (const proceed of this.#waiting.splice(0)) proceed();
    await Promise.all([...this.#underWay.values()].map(({ ended }) => ended));
  }

  async #work(job: Job, signal: AbortSignal): Promise<void> {
    const { jobs } = this.#options;
    await this.#wait(queuedTime);
    await this.#takeSlot();
    let refusal: string | undefined;
    try {
      jobs.begin(job.id);
      refusal = await this.#makeFiles(job, signal);
    } finally {
      this.#freeSlots += 1;
      this.#waiting.shift()?.();
    }
    const madeCount = jobs.require(job.id).artifacts.length;
    if (madeCount === job.order.fileCount) jobs.finish(job.id, 'completed');
    else jobs.finish(job.id, madeCount > 0 ? 'partial' : 'failed', refusal ?? missingFiles[job.media]);
  }

  /** Answers why files are missing, where the models have told it. */
  async #makeFiles(job: Job, signal: AbortSignal): Promise<string | undefined> {
    let refusal: string | undefined;
    const finished = new Set(job.artifacts.map(({ position }) => position));
    for (let position = 0; position < job.order.fileCount; position += 1) {
      if (finished.has(position)) continue;
      if (this.#options.jobs.require(job.id).status !== 'running') break;
      await this.#makeFile(job, position, signal).catch((error: unknown) => {
        signal.throwIfAborted();
        if (error instanceof Refusal) refusal = error.message;
        else this.#options.report(error);
      });
    }
    return refusal;
  }

  async #makeFile(job: Job, position: number, signal: AbortSignal): Promise<void> {
    const { jobs, files, draw } = this.#options;
    signal.throwIfAborted();
    const drawing = Promise.all([draw(job, position, signal), this.#wait(drawingTime[job.media])]);
    const [{ bytes, mimeType }] = await Promise.race([drawing, whenAborted(signal)]);
    const id = randomUUID();
    await files.write(id, bytes);
    const isWanted = jobs.addArtifact(job.id, { id, position, mimeType, sizeBytes: bytes.length });
    if (!isWanted) await files.remove([id]);
  }

  async #wait(time: number): Promise<void> {
    const { pace } = this.#options;
    if (pace > 0) await pause(time * pace, undefined, { signal: this.#stop.signal });
  }

  async #takeSlot(): Promise<void> {
    const { signal } = this.#stop;
    while (this.#freeSlots === 0 && !signal.aborted) await new Promise<void>((proceed) => this.#waiting.push(proceed));
    signal.throwIfAborted();
    this.#freeSlots -= 1;
  }
}

const whenAborted = (signal: AbortSignal): Promise<never> =>
  new Promise((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason as Error), { once: true });
  });
