import { randomUUID } from 'node:crypto';
import type { Clock } from '../Clock.ts';
import type { Credits } from '../credits/Credits.ts';
import { HttpError, notFound } from '../http/HttpError.ts';
import type { Database } from '../storage/Database.ts';
import type { Order } from './Order.ts';
import { missingCreditTexts } from '../../shared/missingCreditTexts.ts';

export type Media = 'image' | 'video';
export type JobStatus = 'queued' | 'running' | 'completed' | 'partial' | 'failed' | 'canceled';

export interface Job {
  id: string;
  userId: string;
  media: Media;
  status: JobStatus;
  /** An `ImageOrder` or a `VideoOrder`, by the medium. */
  order: Order;
  inputIds: string[];
  errorMessage: string | null;
  artifacts: Artifact[];
}

export interface Artifact {
  id: string;
  /** Which of the job's files it is, from 0. */
  position: number;
  mimeType: string;
  sizeBytes: number;
}

interface JobRow {
  id: string;
  user_id: string;
  media: Media;
  request: string;
  inputs: string;
  status: JobStatus;
  error_message: string | null;
}

const notes: Record<Media, string> = { image: '图片生成', video: '视频生成' };

/** The records of paid work. A job's credits are held from its creation to its end, and charged by finished files. */
export class Jobs {
  readonly #database: Database;
  readonly #credits: Credits;
  readonly #clock: Clock;

  constructor(database: Database, credits: Credits, clock: Clock) {
    this.#database = database;
    this.#credits = credits;
    this.#clock = clock;
  }

  /** The job under this key, whatever has become of it: the app sends a creation again until it is answered. */
  findByKey(userId: string, media: Media, key: string): Job | undefined {
    const row = this.#database.row<JobRow>('select * from jobs where user_id = ? and media = ? and key = ?', [
      userId,
      media,
      key,
    ]);
    return row && this.#read(row);
  }

  /** Refused without a trace when the credits don't reach, so that the same key works after a top-up. */
  create(userId: string, media: Media, key: string, order: Order, inputIds: string[]): Job {
    return this.#database.transaction(() => {
      const existing = this.findByKey(userId, media, key);
      if (existing) return existing;
      const id = randomUUID();
      if (!this.#credits.reserve(userId, media, id, order.reservedPoints)) {
        throw new HttpError(402, missingCreditTexts.refused);
      }
      this.#database.insert('jobs', {
        id,
        user_id: userId,
        media,
        key,
        request: JSON.stringify(order),
        inputs: JSON.stringify(inputIds),
        status: 'queued',
        created_at: this.#clock().toISOString(),
      });
      return this.require(id);
    });
  }

  /** A user's job; those of others don't exist for them. */
  get(userId: string, media: Media, id: string): Job {
    const row = this.#find(id);
    if (row?.user_id !== userId || row.media !== media) throw notFound();
    return this.#read(row);
  }

  require(id: string): Job {
    const row = this.#find(id);
    if (!row) throw notFound();
    return this.#read(row);
  }

  listUnfinished(): Job[] {
    const rows = this.#database.rows<JobRow>(
      "select * from jobs where status in ('queued', 'running') order by created_at",
    );
    return rows.map((row) => this.#read(row));
  }

  /** Who may have made a picture of this size, the first of them first. */
  listMakers(userId: string, sizeBytes: number): { job: Job; artifact: Artifact }[] {
    const rows = this.#database.rows<JobRow>(
      `select distinct jobs.* from jobs join artifacts on job_id = jobs.id
       where user_id = ? and media = 'image' and size_bytes = ? order by created_at`,
      [userId, sizeBytes],
    );
    return rows
      .map((row) => this.#read(row))
      .flatMap((job) => job.artifacts.map((artifact) => ({ job, artifact })))
      .filter(({ artifact }) => artifact.sizeBytes === sizeBytes);
  }

  begin(id: string): void {
    this.#database.run("update jobs set status = 'running' where id = ? and status = 'queued'", [id]);
  }

  /** False when the job has ended meanwhile; nobody pays for the file then. */
  addArtifact(jobId: string, artifact: Artifact): boolean {
    if (this.require(jobId).status !== 'running') return false;
    const { id, position, mimeType, sizeBytes } = artifact;
    this.#database.insert('artifacts', { id, job_id: jobId, position, mime_type: mimeType, size_bytes: sizeBytes });
    return true;
  }

  /** Ends the job, charges what it has made and frees the rest. A job that has ended stays as it is. */
  finish(id: string, status: JobStatus, message: string | null = null): Job {
    return this.#database.transaction(() => {
      const job = this.require(id);
      if (job.status !== 'queued' && job.status !== 'running') return job;
      this.#database.run('update jobs set status = ?, error_message = ?, finished_at = ? where id = ?', [
        status,
        message,
        this.#clock().toISOString(),
        id,
      ]);
      const { userId, media, order, artifacts } = job;
      const { providerId, modelId, unitPoints } = order;
      const purpose = { media, providerId, modelId, jobId: id, note: notes[media] };
      this.#credits.settle(userId, media, id, artifacts.length * unitPoints, purpose);
      return this.require(id);
    });
  }

  getCharge({ userId, media, id }: Job): number {
    return this.#credits.getCharge(userId, media, id);
  }

  #find(id: string): JobRow | undefined {
    return this.#database.row<JobRow>('select * from jobs where id = ?', [id]);
  }

  #read(row: JobRow): Job {
    const artifacts = this.#database.rows<Artifact>(
      `select id, position, mime_type as mimeType, size_bytes as sizeBytes
       from artifacts where job_id = ? order by position`,
      [row.id],
    );
    return {
      id: row.id,
      userId: row.user_id,
      media: row.media,
      status: row.status,
      order: JSON.parse(row.request) as Order,
      inputIds: JSON.parse(row.inputs) as string[],
      errorMessage: row.error_message,
      artifacts,
    };
  }
}
