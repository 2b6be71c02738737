import { formatCredits } from '../../shared/creditPricing.ts';
import type { WalletSummary } from '../../shared/records/wallet.ts';
import styles from './AvailablePointsValue.module.css';
import { Figure } from './Figure.tsx';
import { getAvailablePoints, unknownBalance } from '../page/walletPoints.ts';

/** The credits that the user can spend now, as a large figure; a pale 0 until they have been read. */
export function AvailablePointsValue({ wallet }: { wallet: WalletSummary | null }) {
  const figure = <Figure text={formatCredits(getAvailablePoints(wallet))} />;
  if (wallet) return figure;
  return (
    <span className={styles.unknown}>
      {figure}
      {unknownBalance}
    </span>
  );
}
