import type { Clock } from '../Clock.ts';

const minute = 60_000;
const triesPerMinute = 10;

/** Lets each name have only so many passwords tried within a minute. */
export function limitTries(clock: Clock) {
  let tries: { name: string; time: number }[] = [];
  return {
    /** Counts the try, before its password is checked: they may all come at once. */
    mayTry(name: string): boolean {
      const now = clock().getTime();
      tries = tries.filter(({ time }) => time > now - minute);
      if (tries.filter((one) => one.name === name).length >= triesPerMinute) return false;
      tries.push({ name, time: now });
      return true;
    },
    /** Whoever knows the password may come at any time. */
    forget(name: string): void {
      tries = tries.filter((one) => one.name !== name);
    },
  };
}

export const tooManyTries = '尝试次数过多，请稍后再试。';
