import type { PassingObstacle } from '../../shared/obstacles.ts';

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
