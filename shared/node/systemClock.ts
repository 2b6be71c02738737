import { delay } from './delay.ts';

/** Time, for services that wait for long: tests bring their own. */
export interface Clock {
  now: () => number;
  delay: typeof delay;
}

export const systemClock: Clock = { now: () => Date.now(), delay };
