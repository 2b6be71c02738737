/*
 * Builds a workflow runner by fitting the app's services to the functions it depends on. Orders
 * for images and videos pass through the generation gates, while cancellations go straight to the
 * service for that medium. Model lists and prompts come from the backend client, and the check on
 * the user's files is created once from the data path.
 */
import type { Clock } from '../../shared/node/systemClock.ts';
import type { CanvasRunnerProgress } from '../../shared/records/workflow.ts';
import type { CanvasAssetService } from '../canvas/assets/CanvasAssetService.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import type { GenerationGates } from '../generation/GenerationGates.ts';
import type { ProductShotService } from '../generation/ProductShotService.ts';
import type { VideoGenerationService } from '../generation/VideoGenerationService.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import { createFileCheck } from '../files/ownFiles.ts';
import { type CanvasRunnerDependencies, CanvasWorkflowRunner } from './CanvasWorkflowRunner.ts';

export interface WorkflowServices {
  userDataPath: string;
  database: AppDatabase;
  backendClient: BackendClient;
  canvasAssetService: CanvasAssetService;
  generationGates: GenerationGates;
  productShotService: ProductShotService;
  videoGenerationService: VideoGenerationService;
  onProgress: (progress: CanvasRunnerProgress) => void;
  clock?: Clock;
}

/** Workflows order and stop through the same services as the user's own clicks. */
export function createCanvasWorkflowRunner({
  userDataPath,
  database,
  backendClient,
  canvasAssetService,
  generationGates,
  productShotService,
  videoGenerationService,
  onProgress,
  clock,
}: WorkflowServices): CanvasWorkflowRunner {
  const dependencies: CanvasRunnerDependencies = {
    database,
    canvasAssetService,
    // Each call goes through an arrow function, so the method keeps its receiver and the list is
    // asked for anew each time.
    getManagedImageModels: () => backendClient.listManagedImageModels(),
    getManagedVideoModels: () => backendClient.listManagedVideoModels(),
    getDomesticImageModels: () => backendClient.listDomesticImageModels(),
    // The gates report an object, of which the runner gets only the obstacle. The order of
    // arguments also differs: the gates take the obstacle listener before onRemoteJobId.
    generateProductShots: (request, userId, onRemoteJobId, assertWanted, onObstacle) =>
      generationGates.executeProductShotRequest(
        request,
        userId,
        ({ obstacle }) => onObstacle(obstacle),
        onRemoteJobId,
        assertWanted,
      ),
    // The undefined keeps onRemoteJobId in fourth place; no wish check is handed over for videos.
    generateVideo: (request, userId, onRemoteJobId) =>
      generationGates.executeVideoRequest(request, userId, undefined, onRemoteJobId),
    // Needs the id of the job in the cloud, not that of the queue item or run.
    cancelImageGeneration: (remoteJobId, userId) => productShotService.cancel(remoteJobId, userId),
    cancelVideoGeneration: (remoteJobId, userId) => videoGenerationService.cancel(remoteJobId, userId),
    generatePrompt: (request) => backendClient.generatePrompt(request),
    requireOwnFiles: createFileCheck(userDataPath),
    onProgress,
  };
  return new CanvasWorkflowRunner(dependencies, clock);
}
