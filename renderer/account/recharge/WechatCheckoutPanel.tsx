/*
 * Shows the WeChat side of an open order: the code with its countdown while it can be scanned,
 * otherwise a text with a button that asks for the code again. No state is kept here. Order,
 * checkout and clock come from the caller, and getWechatCheckoutDisplayState derives from them
 * which of the two appears.
 */
import { Clock } from 'lucide-react';
import { QRCodeSVG } from 'qrcode.react';
import type { PaymentCheckoutAction, PaymentOrder } from '../../../shared/records/wallet.ts';
import { Button } from '../../ui/Button.tsx';
import { formatCountdown, getWechatCheckoutDisplayState, isOpenPaymentStatus } from './checkoutState.ts';
import styles from './WechatCheckoutPanel.module.css';

interface WechatCheckoutPanelProps {
  order: PaymentOrder | null;
  checkout: PaymentCheckoutAction;
  /**
   * Milliseconds, as from Date.now(); the countdown moves only when the caller passes a new value.
   */
  now: number;
  busy: boolean;
  onRestore: () => void;
}

export function WechatCheckoutPanel({ order, checkout, now, busy, onRestore }: WechatCheckoutPanelProps) {
  // A null order fails the channel test too, so there is an order from here on.
  if (order?.channel !== 'wechat' || !isOpenPaymentStatus(order.status)) return null;
  const { codeUrl, secondsRemaining, expired, showQr } = getWechatCheckoutDisplayState(order, checkout, now);
  if (showQr && codeUrl) return <WechatPayQrImage codeUrl={codeUrl} secondsRemaining={secondsRemaining} />;
  // With time left, a missing code can be asked for again; once the time is up the button stays
  // locked.
  return (
    <>
      <p>{expired ? '付款二维码已过期。' : '当前没有可用的微信付款二维码。'}</p>
      <Button disabled={busy || expired} onClick={onRestore}>
        {busy ? '获取中…' : '重新获取二维码'}
      </Button>
    </>
  );
}

/** Black on white in every theme: it is read by a camera. */
export function WechatPayQrImage({ codeUrl, secondsRemaining }: { codeUrl: string; secondsRemaining: number }) {
  return (
    <>
      <QRCodeSVG
        value={codeUrl}
        size={272}
        level="M"
        boostLevel={false}
        marginSize={2}
        title="微信支付二维码"
        className={styles.code}
      />
      <p role="timer" className={styles.countdown}>
        <Clock size={14} aria-hidden />
        二维码剩余 {formatCountdown(secondsRemaining)}
      </p>
      <p>请使用微信“扫一扫”完成付款，支付结果将自动刷新。</p>
    </>
  );
}
