import { isManagedSessionPausedError } from '../cloud/managedRequestErrors.ts';
import { isDiskError } from '../../shared/node/isDiskError.ts';

/**
 * What stands between the app and a job in the cloud: the line or the sign-in, the disk, a backend that denies the job, or
 * anything else, as a file that arrived spoilt.
 */
export type Obstacle = 'line' | 'disk' | 'denial' | 'file';

export function findObstacle(error: unknown): Obstacle {
  const { transient, status, name } = (error ?? {}) as Record<string, unknown>;
  if (isManagedSessionPausedError(error) || transient === true || name === 'AbortError') return 'line';
  // A redirect comes from a proxy, and an expired sign-in says nothing about the job.
  if (typeof status === 'number') return status < 400 || status === 401 ? 'line' : 'denial';
  return isDiskError(error) ? 'disk' : 'file';
}
