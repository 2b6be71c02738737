import { isLasting, isPassing, type Obstacle, type PassingObstacle } from './obstacles.ts';

/** What becomes of a paid order that has failed: it waits until this is gone, it is yet to be paid, or it is over. */
export type Fate = PassingObstacle | 'unpaid' | 'failed';

/** The one answer for all that is paid. An order is open while the cloud may be at work on it. */
export function judgeFailure(obstacle: Obstacle | undefined, isOpen: boolean): Fate {
  if (isPassing(obstacle)) return obstacle;
  if (isOpen) return 'cloud';
  return isLasting(obstacle) ? 'unpaid' : 'failed';
}

export const isWaiting = (fate: Fate): fate is PassingObstacle => fate !== 'unpaid' && fate !== 'failed';
