import { formatCredits } from './creditPricing.ts';
import { ObstacleError } from './obstacles.ts';

/**
 * Whatever waits for its turn is ordered for no more than the user has agreed to. The cloud isn't told of that price: it is
 * compared just before each order. Undefined is a price that nobody knows.
 */
export function assertAgreedPrice(agreed: number | undefined, present: number | undefined): void {
  if (agreed === undefined || present === undefined || present <= agreed) return;
  const change = `${formatCredits(agreed)}涨到 ${formatCredits(present)}`;
  throw new ObstacleError('price', `价格已从 ${change}，本项没有提交，未扣费；再次提交即按新价格。`);
}
