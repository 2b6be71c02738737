import { formatCredits } from '../../shared/creditPricing.ts';
import type { WalletSummary } from '../../shared/records/wallet.ts';
import { Figure } from './Figure.tsx';
import { getAvailablePoints } from '../page/walletPoints.ts';

/** The credits that the user can spend now, as a large figure. */
export function AvailablePointsValue({ wallet }: { wallet: WalletSummary | null }) {
  return <Figure text={formatCredits(getAvailablePoints(wallet))} />;
}
