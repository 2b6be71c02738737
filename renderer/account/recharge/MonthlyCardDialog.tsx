/*
 * Shows the monthly card part of a wallet as a short list of facts, with a substitute text where
 * the end date or the granted total is absent.
 */
import { formatCredits } from '../../../shared/creditPricing.ts';
import type { WalletSummary } from '../../../shared/records/wallet.ts';
import { Dialog } from '../../ui/Dialog.tsx';
import { Facts } from '../../ui/Facts.tsx';
import { getMonthlyAvailablePoints } from '../../page/walletPoints.ts';
import styles from './MonthlyCardDialog.module.css';

export function MonthlyCardDialog({ wallet, onClose }: { wallet: WalletSummary | null; onClose: () => void }) {
  // An absent date, as with a null wallet, gives the text for no valid card.
  const end = wallet?.monthlyExpiresAt;
  // Compared with undefined alone, so a granted amount of 0 is still shown as an amount. With no
  // wallet this is undefined too.
  const granted = wallet?.monthlyGrantedCents;
  return (
    <Dialog
      width="alert"
      title="月卡状态"
      subtitle="月卡积分按最早到期顺序优先使用。"
      isCloseSafe
      closesOutside
      onClose={onClose}
    >
      <Facts
        facts={{
          当前可用月卡积分: (
            <>
              <strong>{formatCredits(getMonthlyAvailablePoints(wallet))}</strong>
              <small className={styles.reserved}>已预占 {formatCredits(wallet?.monthlyReservedCents ?? 0)}</small>
            </>
          ),
          有效期至: end ? new Date(end).toLocaleDateString('zh-CN') : '暂无有效月卡',
          累计获得: granted === undefined ? '服务端升级后显示' : formatCredits(granted),
          续购规则: '到期前续购顺延有效期，未到期余额继续保留',
        }}
      />
    </Dialog>
  );
}
