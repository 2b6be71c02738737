import { isPassing, ObstacleError, readObstacle } from '../../shared/obstacles.ts';
import { withTimeLimit } from '../../shared/withTimeLimit.ts';

/** In milliseconds. */
const patience = 10_000;

/**
 * What an order costs at this moment. Nothing is ordered while the cloud is out of reach or silent: its prices may have
 * risen. Undefined where it has no price to name.
 */
export function askForPrice<Price>(ask: () => Promise<Price>): Promise<Price | undefined> {
  const silence = new ObstacleError('cloud', '云端暂时没有答复当前价格，本次没有提交，请稍后重试。');
  return withTimeLimit(patience, silence, ask).catch((error: unknown) => {
    if (isPassing(readObstacle(error))) throw error;
    return undefined;
  });
}
