/** Of a job as the library keeps it: it is not over. The cloud's own record of it may lack a status: see `isCloudAtWork`. */
export function isPendingStatus(status: string): status is 'queued' | 'running' {
  return status === 'queued' || status === 'running';
}
