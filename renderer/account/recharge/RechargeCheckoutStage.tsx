/*
 * Picks what the payment side of the checkout shows from the order's status and channel. The tests
 * run in sequence: no order, paid, open with WeChat, open with Alipay, and whatever is left counts
 * as ended. No state is kept here; the time comes in as now, and actions go out through callbacks.
 * The small Stage component gives the cases a common frame.
 */
import { CircleCheck, CircleX, CreditCard } from 'lucide-react';
import type { ReactNode } from 'react';
import type { PaymentChannel, PaymentCheckoutAction, PaymentOrder } from '../../../shared/records/wallet.ts';
import { Button } from '../../ui/Button.tsx';
import { AlipayEmbeddedCheckoutView } from './AlipayEmbeddedCheckoutView.tsx';
import { formatCountdown, getAlipayCheckoutDisplayState, isOpenPaymentStatus } from './checkoutState.ts';
import { PaymentBrandIcon } from './PaymentBrandIcon.tsx';
import { describeEndedOrderStatus } from './paymentTexts.ts';
import styles from './RechargeCheckoutStage.module.css';
import { WechatCheckoutPanel } from './WechatCheckoutPanel.tsx';

interface RechargeCheckoutStageProps {
  selectedChannel: PaymentChannel | null;
  order: PaymentOrder | null;
  checkout: PaymentCheckoutAction;
  now: number;
  busy: boolean;
  onCreate: () => void;
  onRestoreWechat: () => void;
  onOpenAlipay: () => void;
}

/** The step that the payment is at. */
export function RechargeCheckoutStage(props: RechargeCheckoutStageProps) {
  const { order, checkout, now, busy, onRestoreWechat, onOpenAlipay } = props;
  if (!order) return <NewOrder {...props} />;
  // Comes before the channel tests, as a paid order looks the same for both channels.
  if (order.status === 'paid') {
    return (
      <Stage icon={<CircleCheck size={26} aria-hidden />} title="支付成功" text="正在同步钱包余额和积分到账信息。" />
    );
  }
  if (isOpenPaymentStatus(order.status) && order.channel === 'wechat') {
    return (
      <Stage title="微信扫码支付" text="请在倒计时结束前完成付款">
        <WechatCheckoutPanel order={order} checkout={checkout} now={now} busy={busy} onRestore={onRestoreWechat} />
      </Stage>
    );
  }
  if (isOpenPaymentStatus(order.status) && order.channel === 'alipay') {
    // Display mode, expiry and seconds left are derived together from the order, the checkout and
    // the passed now, so they agree within one render.
    const view = getAlipayCheckoutDisplayState(order, checkout, now);
    // In this mode the payment page is laid over a place inside the dialog; any other mode goes on
    // to the button that opens the system browser.
    if (view.displayMode === 'iframe_qr') {
      return (
        <Stage title="支付宝扫码支付" text="请在倒计时结束前完成付款">
          <AlipayEmbeddedCheckoutView
            orderId={order.id}
            active={view.showEmbedded}
            expired={view.expired}
            secondsRemaining={view.secondsRemaining}
          />
        </Stage>
      );
    }
    // The button needs showExternalFallback and no running request, while the texts depend on
    // whether there is a checkout action.
    return (
      <Stage label="支付宝付款" title="支付宝安全付款" text="付款页面将在系统浏览器中打开">
        <strong>{checkout ? '支付宝付款页已准备好' : '正在等待支付宝付款页'}</strong>
        <p>
          {checkout
            ? '请在浏览器完成付款，完成后返回Tovira查看到账状态。'
            : '服务端尚未返回有效付款页面，请稍后查询订单状态。'}
        </p>
        {view.secondsRemaining > 0 && <p>付款剩余 {formatCountdown(view.secondsRemaining)}</p>}
        <Button variant="primary" disabled={busy || !view.showExternalFallback} onClick={onOpenAlipay}>
          {busy ? '正在打开…' : '打开支付宝付款页'}
        </Button>
      </Stage>
    );
  }
  // Reached by an order that is neither paid nor open. It offers no button: a new order starts
  // with choosing a plan again.
  return (
    <Stage
      icon={<CircleX size={26} aria-hidden />}
      title={describeEndedOrderStatus(order.status)}
      text="该订单已结束，请关闭窗口后重新选择套餐。"
    />
  );
}

const channelTexts = {
  wechat: { name: '微信', hint: '确认后生成 15 分钟有效的微信付款二维码。' },
  alipay: { name: '支付宝', hint: '确认后将在软件内显示支付宝扫码付款二维码。' },
};

const orderNote = '套餐金额和到账积分均由服务端订单确定';

function NewOrder({ selectedChannel, busy, onCreate }: RechargeCheckoutStageProps) {
  // Without a channel there is nothing to create an order with, so this case offers no button. The
  // return also narrows the type, which makes the lookup in channelTexts below valid.
  if (!selectedChannel) {
    const hint = '选择左侧已开放的支付渠道后创建订单。';
    return (
      <Stage label="付款操作" icon={<CreditCard size={26} aria-hidden />} title="请选择支付方式" text={hint}>
        <small>{orderNote}</small>
      </Stage>
    );
  }
  const { name, hint } = channelTexts[selectedChannel];
  return (
    <Stage label="付款操作" icon={<PaymentBrandIcon channel={selectedChannel} />} title={`使用${name}支付`} text={hint}>
      <Button variant="primary" size="large" isBusy={busy} disabled={busy} onClick={onCreate}>
        {busy ? '正在创建订单…' : `生成${name}付款二维码`}
      </Button>
      <small>{orderNote}</small>
    </Stage>
  );
}

interface StageProps {
  label?: string;
  icon?: ReactNode;
  title: string;
  text: string;
  children?: ReactNode;
}

/**
 * The section is named by its title unless label is given, which keeps the accessible name steady
 * where titles vary, as in NewOrder.
 */
function Stage({ label, icon, title, text, children }: StageProps) {
  return (
    <section aria-label={label ?? title} className={styles.stage}>
      {icon}
      <h3>{title}</h3>
      <p>{text}</p>
      {children}
    </section>
  );
}
