/*
 * Gives tests two computers of one user, to see how workflows and a library travel between them.
 * `connectStudio` adds a sync service to an existing studio, while `openLaptop` builds a second
 * set of services with its own folder and database. Both talk to the backend through the same
 * client, so what passes between the two libraries has to go through a sync on each side.
 */
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { AccountService } from '../../main/account/AccountService.ts';
import { CanvasAssetService } from '../../main/canvas/assets/CanvasAssetService.ts';
import { GenerationGates } from '../../main/generation/GenerationGates.ts';
import { ProductShotService } from '../../main/generation/ProductShotService.ts';
import { VideoGenerationService } from '../../main/generation/VideoGenerationService.ts';
import { AppDatabase } from '../../main/library/AppDatabase.ts';
import { CloudLibrarySyncService } from '../../main/sync/CloudLibrarySyncService.ts';
import type { CanvasWorkflowRunner } from '../../main/workflow/CanvasWorkflowRunner.ts';
import { createCanvasWorkflowRunner } from '../../main/workflow/createCanvasWorkflowRunner.ts';
import type { Studio } from './openStudio.ts';

/** A computer with workflows, and what brings its library to the others. */
export interface WorkflowComputer extends Pick<Studio, 'folder' | 'userId' | 'database' | 'workflows'> {
  workflows: CanvasWorkflowRunner;
  /**
   * Neither function below runs it; the test decides when a computer syncs.
   */
  sync: CloudLibrarySyncService;
}

/**
 * Works on the studio's own database and folder, not on copies: a sync changes what the studio
 * sees.
 */
export const connectStudio = (studio: Studio): WorkflowComputer => ({
  ...studio,
  sync: new CloudLibrarySyncService({
    userDataPath: studio.folder,
    database: studio.database,
    backendClient: studio.client,
  }),
});

/** Another computer of a studio's user. */
export async function openLaptop({ folder: studioFolder, client, userId }: Studio): Promise<WorkflowComputer> {
  // Lies inside the studio's folder, so closing the studio removes it as well.
  const folder = join(studioFolder, 'laptop');
  const database = new AppDatabase(folder);
  await database.init();
  // A delay lasts one turn of the event loop, whatever time was asked for, so polling doesn't slow
  // a test down. `now` is real time and ignores what the studio's `pass` has added.
  const clock = { now: () => Date.now(), delay: () => nextTurn() };
  const productShotService = new ProductShotService(folder, database, client, clock);
  const videoGenerationService = new VideoGenerationService(folder, database, client, clock);
  const accountService = new AccountService(client);
  const workflows = createCanvasWorkflowRunner({
    userDataPath: folder,
    database,
    backendClient: client,
    canvasAssetService: new CanvasAssetService(folder, undefined, clock),
    productShotService,
    videoGenerationService,
    generationGates: new GenerationGates({ accountService, productShotService, videoGenerationService }),
    // Nobody listens to this computer's progress; results are read from its database.
    onProgress: () => undefined,
    clock,
  });
  const sync = new CloudLibrarySyncService({ userDataPath: folder, database, backendClient: client });
  return { folder, userId, database, workflows, sync };
}
