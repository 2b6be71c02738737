import { createHash } from 'node:crypto';
import type { CanvasAiEditTask, CanvasProject } from '../../shared/records/canvas.ts';
import type { GenerationJob } from '../../shared/records/generation.ts';
import type { CloudAssetRef, CloudSyncEntity, CloudSyncKind, GalleryItem } from '../../shared/records/library.ts';
import type { CloudLibraryAsset, CloudLibraryItem } from '../cloud/cloudLibraryRecords.ts';
import type { CloudCanvasSnapshot } from '../library/createCloudCanvasSnapshots.ts';
import { hashJson } from './hashJson.ts';

// What comes from the cloud library, and how it fits to the records here.

type Fields = Record<string, unknown>;

/** Under this name a local record, its link and its cloud item meet. */
export function entityKey(kind: CloudSyncKind, localId: string): string {
  return `${kind}:${localId}`;
}

/** A conflict copy is a record of its own. */
export function localIdForCloudItem({ id, conflictOfId, sourceEntityId }: CloudLibraryItem): string {
  return conflictOfId ? id : sourceEntityId || id;
}

export function assetRef({ id, role, sha256 }: CloudLibraryAsset): CloudAssetRef {
  return { id, role, sha256 };
}

export function entityFromItem(
  userId: string,
  localId: string,
  item: CloudLibraryItem,
  contentHash = hashJson(item.payload),
): CloudSyncEntity {
  return {
    userId,
    kind: item.kind,
    localId,
    cloudItemId: item.id,
    revision: item.revision,
    contentHash,
    assetRefs: item.assets.filter(({ status }) => status !== 'pending').map(assetRef),
    status: item.deletedAt ? 'deleted' : 'synced',
    lastCloudUpdatedAt: item.updatedAt,
  };
}

/**
 * Whether the item has changed since the link. A version is known by its revision and its date together: a cloud that has
 * got its backup back counts up to the same revisions once more. Where nothing but the date differs, nothing has changed.
 */
export function isNews(item: CloudLibraryItem, link: CloudSyncEntity | null): boolean {
  if (!link || item.revision > link.revision) return true;
  const { lastCloudUpdatedAt = item.updatedAt, status, contentHash } = link;
  if (item.updatedAt <= lastCloudUpdatedAt) return false;
  return Boolean(item.deletedAt) !== (status === 'deleted') || hashJson(item.payload) !== contentHash;
}

export function readHistoryJob(payload: unknown): GenerationJob | undefined {
  const job = readMember(payload, 'job');
  return typeof job?.id === 'string' && job.request && Array.isArray(job.results)
    ? (job as unknown as GenerationJob)
    : undefined;
}

export function readGalleryItem(payload: unknown): GalleryItem | undefined {
  const item = readMember(payload, 'item');
  return typeof item?.id === 'string' && typeof item.imagePath === 'string'
    ? (item as unknown as GalleryItem)
    : undefined;
}

export function readCanvasSnapshot(payload: unknown): CloudCanvasSnapshot | undefined {
  const project = readMember(payload, 'project');
  if (typeof project?.id !== 'string' || !Array.isArray(project.nodes)) return undefined;
  const { queue, runs, steps, versions, aiTasks } = payload as Fields;
  const readList = (list: unknown): never[] => (Array.isArray(list) ? (list as never[]) : []);
  const readExtension = (list: unknown): never[] | undefined => {
    if (list !== undefined && !Array.isArray(list)) throw new Error('Cloud canvas extension fields are invalid.');
    return list as never[] | undefined;
  };
  const [ownVersions, ownTasks] = [readExtension(versions), readExtension(aiTasks)];
  return {
    project: project as unknown as CanvasProject,
    queue: readList(queue),
    runs: readList(runs),
    steps: readList(steps),
    ...(ownVersions && { versions: ownVersions }),
    ...(ownTasks && { aiTasks: ownTasks }),
  };
}

function readMember(payload: unknown, name: string): Fields | undefined {
  const member = (payload as Fields | null | undefined)?.[name];
  return typeof member === 'object' && member !== null ? (member as Fields) : undefined;
}

/** The loser of a conflict as a canvas of its own, in which nothing is under way. */
export function makeCanvasConflictCopy(
  snapshot: CloudCanvasSnapshot,
  copyId: string,
  userId: string,
  title: string,
): CloudCanvasSnapshot {
  const isAlreadyCopy = snapshot.project.id === copyId;
  const rename = (kind: 'versions' | 'aiTasks', id: string): string => {
    if (isAlreadyCopy) return id;
    const digest = createHash('sha256').update([copyId, kind, id].join('\0')).digest('hex');
    return `conflict-${digest.slice(0, 40)}`;
  };
  const own = (project: CanvasProject): CanvasProject => ({
    ...project,
    id: copyId,
    userId,
    workflowSettings: { ...project.workflowSettings, runnerIntent: 'paused', watchEnabled: false },
  });
  return {
    project: { ...own(snapshot.project), title },
    queue: [],
    runs: [],
    steps: [],
    ...(snapshot.versions && {
      versions: snapshot.versions.map((version) => ({
        ...version,
        id: rename('versions', version.id),
        projectId: copyId,
        userId,
        snapshot: own(version.snapshot),
      })),
    }),
    ...(snapshot.aiTasks && {
      aiTasks: (snapshot.aiTasks as CanvasAiEditTask[]).map((task) =>
        endCopiedTask({
          ...task,
          requestId: rename('aiTasks', task.requestId),
          projectId: copyId,
          userId,
          ...(task.result && {
            result: { ...task.result, projectId: copyId, requestId: rename('aiTasks', task.result.requestId) },
          }),
        }),
      ),
    }),
  };
}

/** The task itself belongs to the first canvas: here nothing may order or fetch it again. */
function endCopiedTask(task: CanvasAiEditTask): CanvasAiEditTask {
  const { status } = task;
  const isOpen = status === 'running' || status === 'failed';
  return {
    ...task,
    recoverable: false,
    ...(status === 'completed' && { status: 'claimed' }),
    ...(isOpen && { status: 'failed', errorMessage: '原修图任务保留在来源画布，冲突副本不会自动重新提交。' }),
  };
}
