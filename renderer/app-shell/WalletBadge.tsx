/*
 * Shows the signed-in account with its balance, reserved credits and monthly card, plus the
 * buttons for recharging and signing out. It only derives what to display from the session and
 * wallet it is given. The lines about used, reserved and monthly credits appear only when the
 * wallet has something to say about them.
 */
import { Coins, LogOut } from 'lucide-react';
import { formatCredits } from '../../shared/creditPricing.ts';
import type { SessionSummary } from '../../shared/records/account.ts';
import type { WalletSummary } from '../../shared/records/wallet.ts';
import { AvailablePointsValue } from '../account/AvailablePointsValue.tsx';
import { getMonthlyAvailablePoints } from '../page/walletPoints.ts';
import { WalletRefundNotice } from '../account/WalletRefundNotice.tsx';
import { Button } from '../ui/Button.tsx';
import { IconButton } from '../ui/IconButton.tsx';
import { uiTexts } from '../ui/uiTexts.ts';
import styles from './WalletBadge.module.css';

interface WalletBadgeProps {
  avatarUrl: string;
  session: SessionSummary;
  /**
   * With null the used, reserved and monthly lines disappear, while `AvailablePointsValue` and
   * `WalletRefundNotice` are still rendered and receive the null themselves.
   */
  wallet: WalletSummary | null;
  onOpenPersonalCenter: () => void;
  onRecharge: () => void;
  onLogout: () => void;
}

/** The signed-in account and what it can spend. */
export function WalletBadge({
  avatarUrl,
  session,
  wallet,
  onOpenPersonalCenter,
  onRecharge,
  onLogout,
}: WalletBadgeProps) {
  // A missing wallet and a missing field both count as 0, and since 0 > 0 is false, the line about
  // reserved credits is then left out.
  const reserved = wallet?.reservedCents ?? 0;
  // Judged by the amount alone. A card without an end date is still shown, with a text in place of
  // the date.
  const hasMonthlyCard = (wallet?.monthlyCents ?? 0) > 0;
  // Formatted in the zh-CN manner but in the time zone of the computer, so an end close to
  // midnight can show as a different day elsewhere.
  const monthlyEnd = wallet?.monthlyExpiresAt;
  return (
    <section className={styles.badge}>
      <button
        type="button"
        title="打开个人中心"
        aria-label="打开个人中心"
        className={styles.profile}
        onClick={onOpenPersonalCenter}
      >
        <img src={avatarUrl} alt="" className={styles.avatar} />
        <span className={styles.names}>
          <strong className="one-line">{session.username}</strong>
          <small className="one-line">{session.accountId}</small>
        </span>
      </button>

      <div className={styles.balance}>
        <span>剩余积分</span>
        {wallet && <span>已用 {formatCredits(wallet.usedCents ?? 0)}</span>}
      </div>
      <AvailablePointsValue wallet={wallet} />

      <div className={styles.details}>
        <WalletRefundNotice wallet={wallet} />
        {reserved > 0 && <p>生成任务已预留 {formatCredits(reserved)}</p>}
        {hasMonthlyCard && (
          <>
            <p>月卡可用 {formatCredits(getMonthlyAvailablePoints(wallet))}</p>
            <p>月卡到期：{monthlyEnd ? new Date(monthlyEnd).toLocaleDateString('zh-CN') : '暂无有效期'}</p>
          </>
        )}
      </div>

      <div className={styles.actions}>
        <Button variant="tonal" icon={Coins} className={styles.recharge} onClick={onRecharge}>
          {uiTexts.recharge}
        </Button>
        <IconButton icon={LogOut} label={uiTexts.logout} onClick={onLogout} />
      </div>
    </section>
  );
}
