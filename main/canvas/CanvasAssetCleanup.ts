import { uniqueValues } from '../../shared/uniqueValues.ts';
import { withTimeLimit } from '../../shared/withTimeLimit.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { CanvasAiEditService } from './ai-edits/CanvasAiEditService.ts';
import type { CanvasAssetService } from './assets/CanvasAssetService.ts';
import { delay } from '../../shared/node/delay.ts';
import { systemClock } from '../../shared/node/systemClock.ts';

export interface CanvasAssetCleanupDependencies {
  database: Pick<AppDatabase, 'listUserCanvasAssetPaths' | 'listDeletedCanvases'>;
  canvasAssetService: Pick<
    CanvasAssetService,
    'cleanupProjectAssets' | 'deleteProjectAssets' | 'listProjectsWithFiles' | 'locateThumbnail'
  >;
  canvasAiEditService: Pick<CanvasAiEditService, 'listProtectedAssetPaths'>;
  now?: () => number;
}

const listingLimit = 2000;
/** Files stay that long anyway, and each listing reads the user's whole library. */
const period = 5 * 60 * 1000;

/** Each project takes a look through the whole library, which answers nobody meanwhile. */
const tidyingPause = 200;

/** Removes pictures of canvases that nothing names any more. */
export class CanvasAssetCleanup {
  readonly #dependencies: CanvasAssetCleanupDependencies;
  readonly #now: () => number;
  readonly #finishedAt = new Map<string, number>();

  constructor(dependencies: CanvasAssetCleanupDependencies) {
    this.#dependencies = dependencies;
    this.#now = dependencies.now ?? systemClock.now;
  }

  /** What the user's library names, and what paid edits still need. */
  async listProtectedCanvasAssetPaths(userId: string, projectId: string): Promise<string[]> {
    const { database, canvasAiEditService } = this.#dependencies;
    const ofEdits = await canvasAiEditService.listProtectedAssetPaths(userId, projectId).catch(() => []);
    return uniqueValues([...database.listUserCanvasAssetPaths(userId, projectId), ...ofEdits]);
  }

  /** In the background, now and then. A listing that takes too long leaves everything for the next time. */
  queueCanvasAssetCleanup(userId: string, projectId: string): void {
    const finishedAt = this.#finishedAt.get(projectId);
    if (finishedAt !== undefined && this.#now() - finishedAt < period) return;
    const late = new Error('The listing took too long.');
    const listing = withTimeLimit(listingLimit, late, () => this.listProtectedCanvasAssetPaths(userId, projectId));
    void this.#cleanUp(projectId, listing);
  }

  /** Ends when the files are gone. Never fails: what it follows has been stored. */
  async cleanUpNow(userId: string, projectId: string): Promise<void> {
    await this.#cleanUp(projectId, this.listProtectedCanvasAssetPaths(userId, projectId));
  }

  /** A deleted project leaves what others show. What can't be removed now goes at the next start. */
  async removeProjectFiles(userId: string, projectId: string): Promise<void> {
    const { database, canvasAssetService } = this.#dependencies;
    const paths = database.listUserCanvasAssetPaths(userId, projectId);
    const thumbnailPath = canvasAssetService.locateThumbnail(projectId);
    // A copy of the project shows the same thumbnail until it is saved.
    const isShown = paths.includes(thumbnailPath);
    await canvasAssetService
      .deleteProjectAssets(projectId, isShown ? undefined : thumbnailPath, paths)
      .catch((error: unknown) => console.warn('[canvas-assets] Files of a deleted project are still there.', error));
  }

  /** Of projects that another computer has deleted, only the records have gone; or the app ended before the files did. */
  async tidy(): Promise<void> {
    const { database, canvasAssetService } = this.#dependencies;
    const projectIds = await canvasAssetService.listProjectsWithFiles();
    for (const { userId, projectId } of database.listDeletedCanvases()) {
      if (!projectIds.has(projectId)) continue;
      await this.removeProjectFiles(userId, projectId);
      await delay(tidyingPause);
    }
  }

  async #cleanUp(projectId: string, listing: Promise<string[]>): Promise<void> {
    try {
      await this.#dependencies.canvasAssetService.cleanupProjectAssets(projectId, await listing);
      this.#finishedAt.set(projectId, this.#now());
    } catch (error) {
      console.warn('[canvas-assets] Background cleanup was deferred.', error);
    }
  }
}
