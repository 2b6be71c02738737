import { findStatusObstacle, type Obstacle, readObstacle } from '../obstacles.ts';
import { isDiskError } from './isDiskError.ts';

/** What stood in the way, if anything: each failure knows itself, or was caused by one that does. */
export function findObstacle(error: unknown): Obstacle | undefined {
  const named = readObstacle(error);
  if (named) return named;
  const { code, status, transient, name, cause } = (error ?? {}) as Record<string, unknown>;
  if (code === 'MANAGED_SESSION_PAUSED') return 'session';
  if (typeof status === 'number') return findStatusObstacle(status);
  if (transient === true || name === 'AbortError') return 'line';
  if (isDiskError(error)) return 'disk';
  return cause === undefined ? undefined : findObstacle(cause);
}
