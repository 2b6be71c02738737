/*
 * Turns jobs, gallery items and canvas snapshots from the database into candidates of one shape,
 * each with a payload free of local paths, its hash and the files it needs. `prepareCandidates`
 * lists the records and sends them one after another through `prepareCandidate`, which leaves the
 * paths to `replaceLocalPaths`. The finished map is kept and answers later calls until the user,
 * the start time or the tables' change count differs.
 */
import type { CloudSyncKind } from '../../../shared/records/library.ts';
import type { AppDatabase } from '../AppDatabase.ts';
import type { CloudCanvasSnapshot } from '../library/createCloudCanvasSnapshots.ts';
import { restWorkflow } from '../library/workflowActivity.ts';
import { entityKey } from './cloudPayloads.ts';
import {
  CLOUD_ASSET_PREFIX,
  collectPathReferences,
  isPlaceholder,
  maskTrashedResultPaths,
  toLocalOnlyPlaceholder,
} from './filePlaceholders.ts';
import { hashJson } from './hashJson.ts';
import { type CloudSyncFile, LocalFiles } from './LocalFiles.ts';

/** A local record that takes part in the sync. */
export interface CloudSyncCandidate {
  kind: CloudSyncKind;
  localId: string;
  title: string;
  mediaType: string;
  updatedAt: string;
  /** It lies in the recycle bin. */
  deleted: boolean;
  payload: object;
}

export interface PreparedCandidate extends CloudSyncCandidate {
  /** The payload with a placeholder for each file. */
  canonicalPayload: object;
  contentHash: string;
  files: CloudSyncFile[];
}

/**
 * Part of each payload built here and so of its hash: raising it makes unchanged records look
 * changed.
 */
const schemaVersion = 1;
/**
 * The kept map is renewed only when one of these changes, so a table that feeds a payload has to
 * be listed.
 */
const tables = [
  'product_jobs',
  'product_job_trash',
  'personal_gallery',
  'canvas_projects',
  'canvas_project_tombstones',
  'canvas_project_versions',
  'canvas_queue_items',
  'canvas_workflow_runs',
  'canvas_run_steps',
];

/** The local records as they travel. While the library does not change they are prepared only once. */
export class CloudSyncCandidates {
  readonly #database: AppDatabase;
  readonly #files = new LocalFiles();
  #last: { state: string; candidates: Map<string, PreparedCandidate> } | undefined;

  constructor(database: AppDatabase) {
    this.#database = database;
  }

  /** By key: jobs, gallery items, canvases. */
  async prepareCandidates(userId: string, startedAt: string): Promise<Map<string, PreparedCandidate>> {
    // Taken before the records are read: a change that arrives while files are being prepared
    // gives the next call another state, and so a new pass.
    const state = [userId, startedAt, this.#database.countChanges(tables)].join(' ');
    // The map is copied, so callers may add or remove entries; the candidates in it are shared
    // with later calls.
    if (this.#last?.state === state) return new Map(this.#last.candidates);
    const candidates = new Map<string, PreparedCandidate>();
    for (const candidate of this.#listCandidates(userId, startedAt)) {
      candidates.set(entityKey(candidate.kind, candidate.localId), await this.prepareCandidate(candidate));
    }
    this.#last = { state, candidates };
    return new Map(candidates);
  }

  async prepareCandidate(candidate: CloudSyncCandidate): Promise<PreparedCandidate> {
    const { canonicalPayload, files } = await this.replaceLocalPaths(candidate.payload);
    // `deleted` is not part of the hash, so whoever compares two states has to look at both.
    return { ...candidate, canonicalPayload, contentHash: hashJson(canonicalPayload), files };
  }

  /** Each file travels once, however many paths lead to the same content. */
  async replaceLocalPaths(payload: object): Promise<{ canonicalPayload: object; files: CloudSyncFile[] }> {
    // The round trip through JSON gives a deep copy, so the replacements below leave the caller's
    // record alone. It also drops undefined properties, which therefore cannot affect the hash.
    const canonicalPayload = JSON.parse(JSON.stringify(payload)) as object;
    maskTrashedResultPaths(canonicalPayload);
    const files = new Map<string, CloudSyncFile>();
    for (const { container, key, path } of collectPathReferences(canonicalPayload)) {
      if (isPlaceholder(path)) continue;
      const file = await this.#files.prepareLocalFile(path);
      // A path that yields no file still gets a placeholder, so the record can travel without it.
      container[key] = file ? CLOUD_ASSET_PREFIX + file.role : toLocalOnlyPlaceholder(path);
      // Three paths, two of them with the same content, give three placeholders but two files.
      if (file && !files.has(file.sha256)) files.set(file.sha256, file);
    }
    return { canonicalPayload, files: [...files.values()] };
  }

  #listCandidates(userId: string, startedAt: string): CloudSyncCandidate[] {
    const jobs = this.#database.listCloudSyncJobs(userId, startedAt).map(({ job, deletedAt }): CloudSyncCandidate => ({
      kind: 'history_job',
      localId: job.id,
      title: job.mediaType === 'video' ? '视频作品' : '图片作品',
      mediaType: job.mediaType === 'video' ? 'video' : 'image',
      updatedAt: job.updatedAt,
      deleted: deletedAt !== undefined,
      payload: { schemaVersion, job },
    }));
    const items = this.#database.listCloudSyncGalleryItems(userId, startedAt).map((item): CloudSyncCandidate => ({
      kind: 'gallery_item',
      localId: item.id,
      title: item.title,
      mediaType: item.mediaType,
      updatedAt: item.createdAt,
      deleted: false,
      payload: { schemaVersion, item },
    }));
    return [...jobs, ...items, ...this.#database.listCloudSyncCanvasSnapshots(userId, startedAt).map(canvasCandidate)];
  }
}

export function canvasCandidate(snapshot: CloudCanvasSnapshot): CloudSyncCandidate {
  const { project, ...rest } = snapshot;
  // The replaced settings go into a new project object below; the snapshot keeps its own.
  const workflowSettings = restWorkflow(project.workflowSettings);
  return {
    kind: 'canvas_project',
    localId: project.id,
    title: project.title,
    mediaType: 'canvas',
    updatedAt: project.updatedAt,
    deleted: false,
    payload: { schemaVersion, project: { ...project, workflowSettings }, ...rest },
  };
}
