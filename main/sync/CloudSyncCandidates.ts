import { setImmediate as nextTurn } from 'node:timers/promises';
import { mapWithConcurrency } from '../../shared/mapWithLimit.ts';
import type { CanvasProject } from '../../shared/records/canvas.ts';
import type { ImageGenerationJob } from '../../shared/records/generation.ts';
import type { CloudSyncKind, GalleryItem } from '../../shared/records/library.ts';
import type { CanvasQueueItem, WorkflowSnapshot } from '../../shared/records/workflow.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import { isPendingStatus } from '../generation/isPendingStatus.ts';
import type { CloudCanvasSnapshot } from '../library/createCloudCanvasSnapshots.ts';
import type { CloudSyncJob } from '../library/createCloudSyncListings.ts';
import { restWorkflow, withoutOwnSettings } from '../library/workflowActivity.ts';
import { entityKey } from './cloudPayloads.ts';
import {
  CLOUD_ASSET_PREFIX,
  collectPathReferences,
  isPlaceholder,
  maskTrashedResultPaths,
  toLocalOnlyPlaceholder,
} from './filePlaceholders.ts';
import { GalleryPlaces } from './GalleryPlaces.ts';
import { hashJson } from './hashJson.ts';
import { hideFolders } from './historyFiles.ts';
import { describeParts, type RecordParts } from './recordParts.ts';
import type { CloudSyncFile, LocalFiles } from './LocalFiles.ts';
import { isRemembered, PreparedRecords } from './PreparedRecords.ts';
import { listFileUses, SharedFiles } from './SharedFiles.ts';

/** A local record that takes part in the sync. */
export interface CloudSyncCandidate {
  kind: CloudSyncKind;
  localId: string;
  title: string;
  mediaType: string;
  updatedAt: string;
  /** It lies in the recycle bin. */
  deleted: boolean;
  /** Work on it goes on here. Another computer would take that up, too. */
  isBusy: boolean;
  payload: object;
}

export interface PreparedCandidate extends CloudSyncCandidate {
  /** The payload with a placeholder for each file. */
  canonicalPayload: object;
  contentHash: string;
  parts: RecordParts;
  files: CloudSyncFile[];
  /** Works of it have vanished here, which the cloud may still have. */
  hasLostWorks: boolean;
  /** Files of it are missing, and only the cloud may know what they were. */
  unknownFiles: string[];
  /** The record's last change when it was read. */
  change: number;
}

/** What is kept of a candidate: thousands of whole ones would fill the memory. */
export interface KnownCandidate extends Pick<
  PreparedCandidate,
  'kind' | 'localId' | 'deleted' | 'isBusy' | 'hasLostWorks' | 'change'
> {
  /** Of a picture in the gallery. */
  place?: number;
  hasUnknownFiles?: boolean;
  /** Absent when the record could not be prepared. */
  contentHash?: string;
  parts?: RecordParts;
  failure?: unknown;
}

const schemaVersion = 1;
const filesAtOnce = 8;
const kinds: CloudSyncKind[] = ['history_job', 'gallery_item', 'canvas_project'];

/** The local records as they travel. Each is prepared again only after it has changed. */
export class CloudSyncCandidates {
  readonly localFiles: LocalFiles;
  readonly sharedFiles = new SharedFiles();
  readonly galleryPlaces: GalleryPlaces;
  readonly #database: AppDatabase;
  readonly #preparedRecords: PreparedRecords;
  #known = new Map<string, KnownCandidate>();
  /** What `#known` was made for; undefined when a part of it must be tried again. */
  #state: string | undefined;
  #scope = '';

  constructor(userDataPath: string, database: AppDatabase, localFiles: LocalFiles) {
    this.#database = database;
    this.localFiles = localFiles;
    this.galleryPlaces = new GalleryPlaces(database);
    this.#preparedRecords = new PreparedRecords(userDataPath, database, localFiles, this.galleryPlaces);
  }

  /** By key: jobs, gallery items, canvases. */
  async prepareCandidates(userId: string, startedAt: string): Promise<Map<string, KnownCandidate>> {
    const scope = `${userId} ${startedAt}`;
    const { recordChanges } = this.#database;
    const state = `${scope} ${recordChanges.count}`;
    if (this.#state === state) return new Map(this.#known);
    const before = this.#scope === scope ? this.#known : new Map<string, KnownCandidate>();
    const known = new Map<string, KnownCandidate>();
    this.galleryPlaces.count(userId);
    for (const kind of kinds) {
      const ids = this.#database.listCloudSyncIds(kind, userId, startedAt);
      const newIds = ids.filter((id) => !before.has(entityKey(kind, id)));
      const recalled = isRemembered(kind)
        ? await this.#preparedRecords.recall(userId, kind, newIds, this.sharedFiles)
        : undefined;
      for (const id of ids) {
        const key = entityKey(kind, id);
        const old = before.get(key);
        const isSame =
          old?.change === recordChanges.numberOf(kind, id) && old.place === this.galleryPlaces.numberOf(id);
        const isCurrent = old && !old.failure && !old.hasUnknownFiles && isSame;
        const candidate = isCurrent ? old : (recalled?.get(id) ?? (await this.#know(userId, kind, id)));
        if (candidate) known.set(key, candidate);
      }
    }
    await this.localFiles.save();
    await this.#preparedRecords.save();
    const hasFailures = [...known.values()].some(({ failure, hasUnknownFiles }) => failure || hasUnknownFiles);
    this.#known = known;
    this.#scope = scope;
    this.#state = hasFailures ? undefined : state;
    return new Map(known);
  }

  /** A record that cannot be read stays known, so that nobody takes it for a deleted one. */
  async #know(userId: string, kind: CloudSyncKind, localId: string): Promise<KnownCandidate | undefined> {
    const change = this.#database.recordChanges.numberOf(kind, localId);
    const place = this.galleryPlaces.numberOf(localId);
    const known = { kind, localId, deleted: false, isBusy: false, hasLostWorks: false, change, place };
    try {
      // A workflow changes all the time while it is at work, and takes long to read.
      const queue = kind === 'canvas_project' ? this.#database.listCanvasQueue(userId, localId) : [];
      if (hasRunningItem(queue)) return { ...known, isBusy: true };
      const candidate = await this.readCandidate(userId, kind, localId);
      if (!candidate) return undefined;
      if (!this.hasChangedSince(candidate)) this.#preparedRecords.remember(userId, candidate);
      const { deleted, isBusy, hasLostWorks, unknownFiles, contentHash, parts } = candidate;
      const hasUnknownFiles = unknownFiles.length > 0;
      return { ...known, deleted, isBusy, hasLostWorks, hasUnknownFiles, contentHash, parts };
    } catch (failure) {
      return { ...known, failure };
    }
  }

  /** The record as it is now, whether or not it takes part. */
  async readCandidate(userId: string, kind: CloudSyncKind, id: string): Promise<PreparedCandidate | undefined> {
    const [candidate] = this.#listCandidates(userId, kind, id);
    if (!candidate) return undefined;
    const prepared = await this.prepareCandidate(candidate);
    const uses = listFileUses(kind, candidate.payload);
    for (const { sha256, filePath } of prepared.files) {
      const use = uses.get(filePath);
      if (use) this.sharedFiles.add(userId, use, sha256, filePath);
    }
    // A result in the recycle bin stays at home, but the gallery may still show it.
    const { trashedResults = [] } = (candidate.payload as { job?: ImageGenerationJob }).job ?? {};
    for (const { sha256, result } of trashedResults) {
      if (sha256 && !isPlaceholder(result.imagePath)) this.sharedFiles.add(userId, 'work', sha256, result.imagePath);
    }
    return prepared;
  }

  hasChangedSince({ kind, localId, change }: Pick<PreparedCandidate, 'kind' | 'localId' | 'change'>): boolean {
    return this.#database.recordChanges.numberOf(kind, localId) !== change;
  }

  async prepareCandidate(candidate: CloudSyncCandidate): Promise<PreparedCandidate> {
    const change = this.#database.recordChanges.numberOf(candidate.kind, candidate.localId);
    const { canonicalPayload, files } = await this.replaceLocalPaths(candidate.payload);
    // Hundreds of products take their time, while the page waits for answers.
    await nextTurn();
    const parts = describeParts(candidate.kind, canonicalPayload);
    await nextTurn();
    const { kind, deleted } = candidate;
    const uses = listFileUses(kind, candidate.payload);
    // What a job started from may have been cleaned up to save space.
    const isNeeded = (path: string): boolean => uses.has(path) && (kind !== 'history_job' || uses.get(path) === 'work');
    const hasLostWorks = !deleted && files.some(({ isLost, filePath }) => isLost && isNeeded(filePath));
    const unknownFiles = deleted
      ? []
      : [...uses.keys()].filter((path) => this.localFiles.isUnknown(path) && isNeeded(path));
    const contentHash = hashJson(canonicalPayload);
    return { ...candidate, canonicalPayload, contentHash, parts, files, hasLostWorks, unknownFiles, change };
  }

  /** Each file travels once, however many paths lead to the same content. */
  async replaceLocalPaths(payload: object): Promise<Pick<PreparedCandidate, 'canonicalPayload' | 'files'>> {
    const canonicalPayload = JSON.parse(JSON.stringify(payload)) as object;
    maskTrashedResultPaths(canonicalPayload);
    const references = collectPathReferences(canonicalPayload).filter(({ path }) => !isPlaceholder(path));
    const paths = [...new Set(references.map(({ path }) => path))];
    const prepared = await mapWithConcurrency(paths, filesAtOnce, (path) => this.localFiles.prepareLocalFile(path));
    const filesByPath = new Map(paths.map((path, index) => [path, prepared[index]]));
    const files = new Map<string, CloudSyncFile>();
    for (const { container, key, path } of references) {
      const file = filesByPath.get(path);
      container[key] = file ? CLOUD_ASSET_PREFIX + file.role : toLocalOnlyPlaceholder(path);
      if (file && !files.has(file.sha256)) files.set(file.sha256, file);
    }
    return { canonicalPayload, files: [...files.values()] };
  }

  #listCandidates(userId: string, kind: CloudSyncKind, id: string): CloudSyncCandidate[] {
    if (kind === 'history_job') return this.#database.listCloudSyncJobs(userId, '', id).map(jobCandidate);
    if (kind === 'gallery_item') {
      const [item] = this.#database.listCloudSyncGalleryItems(userId, '', id);
      return item ? [galleryCandidate({ ...item, sortOrder: this.galleryPlaces.numberOf(id) ?? item.sortOrder })] : [];
    }
    const snapshot = this.#database.getCloudSyncCanvasSnapshot(userId, id);
    return snapshot ? [canvasCandidate(snapshot)] : [];
  }
}

const hasRunningItem = (queue: CanvasQueueItem[]): boolean => queue.some(({ status }) => status === 'running');

function jobCandidate({ job, deletedAt }: CloudSyncJob): CloudSyncCandidate {
  return {
    kind: 'history_job',
    localId: job.id,
    title: job.mediaType === 'video' ? '视频作品' : '图片作品',
    mediaType: job.mediaType === 'video' ? 'video' : 'image',
    updatedAt: job.updatedAt,
    deleted: deletedAt !== undefined,
    isBusy: isPendingStatus(job.status),
    payload: { schemaVersion, job },
  };
}

function galleryCandidate(item: GalleryItem): CloudSyncCandidate {
  return {
    kind: 'gallery_item',
    localId: item.id,
    title: item.title,
    mediaType: item.mediaType,
    updatedAt: item.createdAt,
    deleted: false,
    isBusy: false,
    payload: { schemaVersion, item },
  };
}

export function canvasCandidate({ project, runs, versions, ...rest }: CloudCanvasSnapshot): CloudSyncCandidate {
  const hideGraph = (graph: WorkflowSnapshot): WorkflowSnapshot => ({
    ...graph,
    settings: withoutOwnSettings(graph.settings),
  });
  const travellingVersions = versions?.map((version) => {
    const { snapshot } = version;
    const workflowSettings = withoutOwnSettings(snapshot.workflowSettings);
    return { ...version, snapshot: { ...hideHistory(snapshot), workflowSettings } };
  });
  return {
    kind: 'canvas_project',
    localId: project.id,
    title: project.title,
    mediaType: 'canvas',
    updatedAt: project.updatedAt,
    deleted: false,
    isBusy: hasRunningItem(rest.queue),
    payload: {
      schemaVersion,
      project: { ...hideHistory(project), workflowSettings: restWorkflow(project.workflowSettings) },
      ...rest,
      runs: runs.map((run) => ({ ...run, workflowSnapshot: hideGraph(run.workflowSnapshot) })),
      ...(versions && { versions: travellingVersions }),
    },
  };
}

const hideHistory = ({ personalCanvasHistory: history, ...project }: CanvasProject): CanvasProject => ({
  ...project,
  ...(history !== undefined && { personalCanvasHistory: hideFolders(history) }),
});
