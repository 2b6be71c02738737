import { formatCredits } from '../../../shared/creditPricing.ts';
import type { WalletSummary } from '../../../shared/records/wallet.ts';
import { Dialog } from '../../ui/Dialog.tsx';
import { getMonthlyAvailablePoints } from '../walletPoints.ts';
import styles from './MonthlyCardDialog.module.css';

export function MonthlyCardDialog({ wallet, onClose }: { wallet: WalletSummary | null; onClose: () => void }) {
  const end = wallet?.monthlyExpiresAt;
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
      <dl className={styles.facts}>
        <dt>当前可用月卡积分</dt>
        <dd>
          <strong>{formatCredits(getMonthlyAvailablePoints(wallet))}</strong>
          <small>已预占 {formatCredits(wallet?.monthlyReservedCents ?? 0)}</small>
        </dd>
        <dt>有效期至</dt>
        <dd>{end ? new Date(end).toLocaleDateString('zh-CN') : '暂无有效月卡'}</dd>
        <dt>累计获得</dt>
        <dd>{granted === undefined ? '服务端升级后显示' : formatCredits(granted)}</dd>
        <dt>续购规则</dt>
        <dd>到期前续购顺延有效期，未到期余额继续保留</dd>
      </dl>
    </Dialog>
  );
}
