import { findObstacle } from '../../shared/node/findObstacle.ts';
import { isPassing, ObstacleError, type PassingObstacle } from '../../shared/obstacles.ts';
import type { CanvasRunnerDependencies } from './CanvasWorkflowRunner.ts';

/**
 * What now stands between a workflow and the cloud. Pictures can't do without the list that it asks for: what fails while
 * nobody gets it would fail for every further one, too.
 */
export async function findCloudObstacle(
  runner: Pick<CanvasRunnerDependencies, 'getManagedImageModels'>,
): Promise<PassingObstacle | undefined> {
  try {
    await runner.getManagedImageModels();
    return undefined;
  } catch (error) {
    const obstacle = findObstacle(error);
    if (isPassing(obstacle)) return obstacle;
    // A refusal comes from a proxy, unless it says that the user has to do something first.
    return error instanceof ObstacleError && obstacle !== 'credits' ? 'line' : undefined;
  }
}
