import { formatCredits } from '../../shared/creditPricing.ts';
import type { WalletSummary } from '../../shared/records/wallet.ts';

/** What a refund that is under way keeps from being spent; nothing when there is none. */
export function WalletRefundNotice({ wallet }: { wallet: WalletSummary | null }) {
  const frozen = Math.max(0, Math.floor(wallet?.refundPendingCents ?? 0));
  if (!frozen && !wallet?.monthlyRefundPending) return null;
  return (
    <div role="status" className="quiet danger">
      {frozen > 0 && <p>退款处理中：已冻结 {formatCredits(frozen)}</p>}
      {wallet?.monthlyRefundPending && <p>月卡退款处理中，月卡积分暂时不可使用</p>}
    </div>
  );
}
