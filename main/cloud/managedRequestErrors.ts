import { findStatusObstacle, ObstacleError } from '../../shared/obstacles.ts';

/** The session an operation began under is gone; the job it belongs to stays resumable. */
export class ManagedSessionPausedError extends Error {
  override readonly name = 'ManagedSessionPausedError';
  readonly code = 'MANAGED_SESSION_PAUSED';
  readonly paused = true;
  readonly transient = true;

  constructor() {
    super('账号已切换或退出；原账号的云端任务已在本地暂停，请重新登录原账号后继续同步。');
  }
}

/** The backend answered with a status outside 2xx. */
export class ManagedHttpError extends Error {
  override readonly name = 'ManagedHttpError';
  readonly status: number;
  /** True when the status leaves open whether the request took effect. */
  readonly transient: boolean;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
    this.transient = isOpenOutcomeStatus(status);
  }
}

/** The backend was not reached, or its answer did not arrive whole. */
export class ManagedNetworkError extends Error {
  override readonly name = 'ManagedNetworkError';
  readonly transient = true;
}

/** A job that the cloud was told to cancel may still be under way there. */
export class UnconfirmedCancelError extends ManagedNetworkError {
  constructor() {
    super('云端取消状态暂未确认，可稍后重试。');
  }
}

/** What arrived is no answer to the request: it comes from a proxy, or was cut short. */
export class UnreadableAnswerError extends ObstacleError {
  constructor(message: string, options?: ErrorOptions) {
    super('line', message, options);
  }
}

/** Also true for a plain record that carries the code, as after a copy between processes. */
export function isManagedSessionPausedError(error: unknown): boolean {
  return typeof error === 'object' && error !== null && 'code' in error && error.code === 'MANAGED_SESSION_PAUSED';
}

/** Statuses after which a creation may or may not have taken place. */
export function isOpenOutcomeStatus(status: number): boolean {
  return findStatusObstacle(status) === 'cloud';
}

/**
 * Refusals of the order itself. Behind an attempt whose outcome stays open only these tell that nothing was made: any
 * other may come from a proxy, or from a door at which nobody knows the order's key.
 */
export function isOrderRefusal(status: number): boolean {
  return [400, 402, 415, 422].includes(status);
}
