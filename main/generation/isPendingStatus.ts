/** By the library's record the job is not over. For the cloud's, which may lack a status, there is `isCloudAtWork`. */
export function isPendingStatus(status: string): status is 'queued' | 'running' {
  return status === 'queued' || status === 'running';
}
