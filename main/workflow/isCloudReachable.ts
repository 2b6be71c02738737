import type { CanvasRunnerDependencies } from './CanvasWorkflowRunner.ts';
import { isBlockingError } from './workflowStops.ts';

/** Pictures can't do without this list: what fails while nobody gets it would fail for every further one, too. */
export async function isCloudReachable(
  runner: Pick<CanvasRunnerDependencies, 'getManagedImageModels'>,
): Promise<boolean> {
  try {
    await runner.getManagedImageModels();
    return true;
  } catch (error) {
    return isBlockingError(error); // it answers, and the user has to do something first
  }
}
