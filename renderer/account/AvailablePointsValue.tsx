import type { WalletSummary } from '../../shared/records/wallet.ts';
import { Figure } from './Figure.tsx';
import { findBalance, formatBalance } from '../page/walletPoints.ts';

/** The credits that the user can spend now, as a large figure. */
export function AvailablePointsValue({ wallet }: { wallet: WalletSummary | null }) {
  return <Figure text={formatBalance(findBalance(wallet))} />;
}
