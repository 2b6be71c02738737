import type { PassingObstacle } from '../../shared/obstacles.ts';
import { getErrorMessage } from '../../shared/node/getErrorMessage.ts';

/** The item goes back to the queue; its run goes on where it stopped. */
export class PauseRequested extends Error {}

/** The same, until the obstacle is gone. */
export class ObstacleMet extends PauseRequested {
  readonly obstacle: PassingObstacle;

  constructor(obstacle: PassingObstacle) {
    super();
    this.obstacle = obstacle;
  }
}

/** The item ends. */
export class CancelRequested extends Error {}

const blockingWords = ['登录', '积分', '余额', '认证', 'unauthorized', 'insufficient', '401'];

/** Failures that would meet every further picture, too: the whole workflow waits for the user. */
export function isBlockingError(error: unknown): boolean {
  const message = getErrorMessage(error).toLowerCase();
  return blockingWords.some((word) => message.includes(word));
}
