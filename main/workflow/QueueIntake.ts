import { randomUUID } from 'node:crypto';
import { basename, resolve } from 'node:path';
import { mapWithLimit } from '../../shared/mapWithLimit.ts';
import type { StagedQueueImage } from '../canvas/assets/stageQueueImage.ts';
import type { CanvasProject } from '../../shared/records/canvas.ts';
import type { AgreedPoints, CanvasQueueItem } from '../../shared/records/workflow.ts';
import type { CanvasRunnerDependencies } from './CanvasWorkflowRunner.ts';
import { isQueuedPicture } from './isQueuedPicture.ts';

type QueueIntakeDependencies = Pick<CanvasRunnerDependencies, 'database' | 'canvasAssetService' | 'requireOwnFiles'>;

const stagingsAtOnce = 16;

/** Brings pictures into the queue of a workflow, each once. Answers how many were new. */
export class QueueIntake {
  readonly #dependencies: QueueIntakeDependencies;

  constructor(dependencies: QueueIntakeDependencies) {
    this.#dependencies = dependencies;
  }

  async addFiles(
    userId: string,
    projectId: string,
    filePaths: string[],
    source: 'manual' | 'watch-folder',
    isWanted: (image: StagedQueueImage) => boolean = () => true,
    status: 'pending' | 'blocked' = 'pending',
  ): Promise<number> {
    const { database, canvasAssetService, requireOwnFiles } = this.#dependencies;
    const paths = [...new Set(filePaths.map((path) => resolve(path)))];
    const stagings = await mapWithLimit(paths, stagingsAtOnce, async (path) => {
      if (source === 'manual') await requireOwnFiles?.([path]);
      return canvasAssetService.stageQueueImage(projectId, path);
    });
    const staged = stagings.flatMap((staging) => (staging.status === 'fulfilled' ? staging.value : []));
    if (paths.length > 0 && staged.length === 0) throw new Error('所选图片均无效或已损坏，未加入队列。');

    // A copy that comes back into the queue is known by the name that its node has kept. On other computers only its
    // content is the same, after which the queue's own copies are called everywhere.
    const project = database.getCanvasProject(userId, projectId);
    const nodes = project?.workflowNodes ?? [];
    const names = Object.assign({}, ...nodes.map(({ queueImageNames }) => queueImageNames)) as Record<string, string>;
    const additions: Promise<CanvasQueueItem>[] = [];
    for (const { sourcePath, originalPath, displayName, contentHash } of staged.filter(isWanted)) {
      if (database.findCanvasQueueItemByHash(userId, projectId, contentHash)) continue;
      const createdAt = new Date().toISOString();
      // The library's file is written once for all of them.
      const item: CanvasQueueItem = {
        id: randomUUID(),
        projectId,
        userId,
        sourcePath,
        originalPath,
        displayName: names[basename(sourcePath)] ?? names[displayName] ?? displayName,
        contentHash,
        status,
        ...(status === 'blocked' && { error: '新图片的价格还没有确认；请在“生产看板”中重试并确认价格。' }),
        sortOrder: database.getNextCanvasQueueSortOrder(userId, projectId),
        attempt: 0,
        createdAt,
        updatedAt: createdAt,
      };
      additions.push(database.upsertCanvasQueueItem(item));
      database.writeAgreedPoints([item.id], status === 'pending' ? findStandingAgreement(project) : {});
    }
    await Promise.all(additions);
    return additions.length;
  }

  /** All pictures of a watched folder, at every start again. */
  async addFolder(userId: string, projectId: string, paths: string[]): Promise<number> {
    // What the user has taken out of the queue after its works were made is not made, and paid, once more.
    const isNew = ({ sourcePath }: StagedQueueImage): boolean =>
      !this.#dependencies.database.hasJobFrom(userId, sourcePath);
    return this.addFiles(userId, projectId, await this.#listUnqueued(userId, projectId, paths), 'watch-folder', isNew);
  }

  /** The folder may hold thousands of pictures, which are not all read again. */
  async #listUnqueued(userId: string, projectId: string, paths: string[]): Promise<string[]> {
    const queue = this.#dependencies.database.listCanvasQueue(userId, projectId);
    const items = new Map(queue.map((item) => [item.originalPath, item]));
    const unqueued: string[] = [];
    for (const path of paths) {
      const item = items.get(path);
      if (!item || !(await isQueuedPicture(path, item))) unqueued.push(path);
    }
    return unqueued;
  }
}

/** Whoever leaves a workflow running has agreed to it for what comes. */
export const findStandingAgreement = (project: CanvasProject | null): AgreedPoints | undefined =>
  project?.workflowSettings.runnerIntent === 'running' ? project.workflowSettings.agreedPoints : undefined;
