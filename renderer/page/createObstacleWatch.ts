import { isPassing, type Obstacle, readObstacle } from '../../shared/obstacles.ts';
import { combineStops } from '../utils/combineStops.ts';
import type { WorkspaceKeeper } from './createWorkspaceKeeper.ts';
import type { PageContext } from './PageContext.ts';

/** Between two looks, in milliseconds. */
const firstPause = 500;
const longestPause = 30_000;

/** Knows what the queues wait for, and looks whether it is gone: ever more seldom, and at once when that is likely. */
export function createObstacleWatch({ store, bridge }: PageContext, { saveNow }: WorkspaceKeeper) {
  let pause = firstPause;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let looks = 0;

  function waitFor(obstacle: Obstacle): void {
    store.set({ obstacle });
    clearTimeout(timer);
    timer = setTimeout(() => void look(), pause);
    pause = Math.min(2 * pause, longestPause);
  }

  /** Asks disk, sign-in and cloud for the least that each order needs of them. */
  async function look(): Promise<void> {
    const number = (looks += 1);
    // The cloud may have ended the session only because it could not renew it just then.
    if (store.get().obstacle === 'session') await bridge.resumeRememberedSession().catch(() => null);
    const askCloud = bridge.getWallet().then(() => undefined, readObstacle);
    const found = await Promise.all([saveNow(), askCloud]);
    if (number !== looks || !store.get().obstacle) return; // asked anew meanwhile, or another user's
    const obstacle = found.find(isPassing);
    if (obstacle) waitFor(obstacle);
    else store.set({ obstacle: null, isSessionOver: false });
  }

  /** Something was made: the next obstacle is a new one. */
  function startAnew(): void {
    pause = firstPause;
  }

  function start(): () => void {
    const lookNow = (): void => {
      startAnew();
      if (store.get().obstacle) void look();
    };
    window.addEventListener('online', lookNow);
    window.addEventListener('focus', lookNow);
    return combineStops(
      store.watch(({ session }) => [session?.userId], startAnew),
      () => clearTimeout(timer),
      () => window.removeEventListener('online', lookNow),
      () => window.removeEventListener('focus', lookNow),
    );
  }

  return { waitFor, startAnew, start };
}
