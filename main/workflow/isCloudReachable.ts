import { isRecoverableManagedRequest } from '../generation/isRecoverableManagedFailure.ts';
import type { CanvasRunnerDependencies } from './CanvasWorkflowRunner.ts';

/** What fails without a line to the cloud would fail for every further picture, too. */
export async function isCloudReachable(
  runner: Pick<CanvasRunnerDependencies, 'getManagedImageModels'>,
): Promise<boolean> {
  try {
    await runner.getManagedImageModels();
    return true;
  } catch (error) {
    return !isRecoverableManagedRequest(error, false);
  }
}
