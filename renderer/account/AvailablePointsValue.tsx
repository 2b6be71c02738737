import { formatCredits } from '../../shared/creditPricing.ts';
import type { WalletSummary } from '../../shared/records/wallet.ts';
import styles from './AvailablePointsValue.module.css';
import { getAvailablePoints } from './walletPoints.ts';

/** The credits that the user can spend now, as a large figure. */
export function AvailablePointsValue({ wallet }: { wallet: WalletSummary | null }) {
  const [figure, unit] = formatCredits(getAvailablePoints(wallet)).split(/(?=积分)/);
  return (
    <strong className={styles.value}>
      {figure}
      <span className={styles.unit}>{unit}</span>
    </strong>
  );
}
