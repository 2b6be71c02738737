/*
 * Lays out the wallet's balance as text beside two rings. Both amounts are read from the wallet
 * once and then feed the breakdown, the ring ratios and the ring texts, so these agree with each
 * other. Without a wallet the breakdown is left out and the rings get null in place of the points.
 */
import { formatCredits } from '../../../shared/creditPricing.ts';
import type { WalletSummary } from '../../../shared/records/wallet.ts';
import { AvailablePointsValue } from '../AvailablePointsValue.tsx';
import { getAvailablePoints, getMonthlyAvailablePoints } from '../../page/walletPoints.ts';
import { WalletRefundNotice } from '../WalletRefundNotice.tsx';
import styles from './WalletBalance.module.css';
import { progressFraction, WalletRings } from './WalletRings.tsx';

export function WalletBalance({ wallet }: { wallet: WalletSummary | null }) {
  // Both helpers are called before any test for a wallet, so they have to answer with a number for
  // null too.
  const available = getAvailablePoints(wallet);
  // Taken off `available` for the permanent part: 500 available with 200 monthly leaves 300, and a
  // larger monthly amount leaves 0 instead of a negative number.
  const monthly = getMonthlyAvailablePoints(wallet);
  return (
    <div className={styles.balance}>
      <div>
        <span>当前可用积分</span>
        <AvailablePointsValue wallet={wallet} />
        {wallet && (
          <p className={styles.parts}>
            <span>永久可用 {formatCredits(Math.max(0, available - monthly))}</span>
            <span>月卡可用 {formatCredits(monthly)}</span>
            <span>生成预占 {formatCredits(wallet.reservedCents ?? 0)}</span>
            {wallet.balanceCents !== available && <span>账户总积分 {formatCredits(wallet.balanceCents)}</span>}
          </p>
        )}
        <WalletRefundNotice wallet={wallet} />
      </div>
      <WalletRings
        outerRatio={progressFraction(available, wallet?.totalGrantedCents)}
        innerRatio={progressFraction(monthly, wallet?.monthlyGrantedCents)}
        availablePoints={wallet && available}
        totalGrantedPoints={wallet?.totalGrantedCents}
        availableMonthlyPoints={wallet && monthly}
        monthlyGrantedPoints={wallet?.monthlyGrantedCents}
      />
    </div>
  );
}
