import { ManagedNetworkError } from '../cloud/managedRequestErrors.ts';

/** Hands on the id of a job that is already paid: a listener that fails must not end the job. */
export async function tellRemoteJobId(
  listener: (remoteJobId: string) => void | Promise<void>,
  remoteJobId: string,
): Promise<void> {
  try {
    await listener(remoteJobId);
  } catch (error) {
    const message = error instanceof Error && error.message;
    throw new ManagedNetworkError(message || '本地工作流任务状态暂时无法保存。', { cause: error });
  }
}
