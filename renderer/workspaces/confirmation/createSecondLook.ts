import { withTimeLimit } from '../../../shared/withTimeLimit.ts';
import type { PageCore } from '../../page/createPageCore.ts';

/** Nobody waits longer for what the cloud says the second time, in milliseconds. */
const patience = 4000;

/**
 * The price and the balance that stand in the way may be old: before they refuse anything, the cloud is asked for them
 * once more, and then it is decided anew. Meanwhile another press changes nothing, and a changed wish is none any more.
 */
export function createSecondLook({ status }: PageCore, loadQuote: () => Promise<void>, readWish: () => object) {
  let isLooking = false;
  const lookAgain = async (decide: () => void): Promise<void> => {
    if (isLooking) return;
    isLooking = true;
    const wish = JSON.stringify(readWish());
    const look = () => Promise.allSettled([status.loadWallet(), loadQuote()]);
    await withTimeLimit(patience, new Error('The cloud is silent.'), look).catch(() => undefined);
    isLooking = false;
    if (JSON.stringify(readWish()) === wish) decide();
  };
  return (decide: () => void): void => void lookAgain(decide);
}
