/** The job is not over: neither here nor, as far as anybody knows, in the cloud. */
export function isPendingStatus(status: string): status is 'queued' | 'running' {
  return status === 'queued' || status === 'running';
}
