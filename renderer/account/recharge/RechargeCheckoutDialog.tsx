/*
 * Shows the checkout of one plan: in one column the channel choice, the order and its status, in
 * the other the stage with the next payment step. The state lives in the store of the checkout
 * object, and this component keeps none. Clicks call methods of that object, and a changed store
 * value is drawn again. The channel can be chosen only until an order exists; from then on the
 * order's own status decides which buttons appear: a query while it is open, a balance refresh
 * once it is paid.
 */
import { Copy, RefreshCw } from 'lucide-react';
import { formatCredits, formatYuan } from '../../../shared/creditPricing.ts';
import type { PaymentMethod } from '../../../shared/records/wallet.ts';
import { useStoreValue } from '../../utils/useStoreValue.ts';
import { Button } from '../../ui/Button.tsx';
import { Dialog } from '../../ui/Dialog.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import { isOpenPaymentStatus } from './checkoutState.ts';
import type { Checkout } from './createCheckout.ts';
import { PaymentChannelPicker } from './PaymentChannelPicker.tsx';
import { describePaymentChannel, describePaymentOrderStatus } from './paymentTexts.ts';
import styles from './RechargeCheckoutDialog.module.css';
import { RechargeCheckoutStage } from './RechargeCheckoutStage.tsx';

interface RechargeCheckoutDialogProps {
  /**
   * Belongs to the workspace and is the same object for as long as that is mounted.
   */
  checkout: Checkout;
  methods: readonly PaymentMethod[];
}

/** Pays for the chosen plan. Closing it leaves an unpaid order as it is. */
export function RechargeCheckoutDialog({ checkout, methods }: RechargeCheckoutDialogProps) {
  // The selector returns the whole state, so a change in any part of it draws the dialog again,
  // the value of now included, which the stage needs for its countdowns.
  const view = useStoreValue(checkout.store, (state) => state);
  const { plan, channel, order, isBusy, message } = view;
  // The plan is what opens the dialog: the workspace keeps this component mounted, and nothing is
  // drawn until the store holds a plan. The return stands after the hook because hooks must run in
  // the same order at every render.
  if (!plan) return null;
  return (
    <Dialog
      width="confirmation"
      title={plan.name}
      subtitle={
        <>
          <strong className={styles.price}>{formatYuan(plan.amountCents / 100)}</strong> {formatCredits(plan.points)}
        </>
      }
      isCloseSafe
      closesOutside
      onClose={checkout.closeCheckout}
    >
      <div className={styles.columns}>
        <div className={styles.choices}>
          <p className="quiet">
            请选择服务端当前开放的支付渠道。微信和支付宝订单创建后会在软件内显示限时扫码付款区域；到账以服务端状态为准。
          </p>
          <PaymentChannelPicker
            methods={methods}
            selectedChannel={channel}
            disabled={isBusy || order !== null}
            onSelect={checkout.selectChannel}
          />
          {order && (
            <div className={styles.order}>
              <small>支付订单号</small>
              <strong>{order.orderNo}</strong>
              <small>
                状态：{describePaymentOrderStatus(order.status)} · 渠道：{describePaymentChannel(order.channel)}
              </small>
              <IconButton
                icon={Copy}
                size="small"
                label="复制支付订单号"
                className={styles.copy}
                onClick={() => void checkout.copyOrderNumber()}
              />
            </div>
          )}
          {isOpenPaymentStatus(order?.status) && (
            <Button
              icon={RefreshCw}
              isBusy={isBusy}
              disabled={isBusy}
              onClick={() => void checkout.refreshRechargeOrderStatus()}
            >
              {isBusy ? '查询中…' : '查询支付状态'}
            </Button>
          )}
          {order?.status === 'paid' && (
            <Button disabled={isBusy} onClick={checkout.retryWallet}>
              刷新积分余额
            </Button>
          )}
          <p role="status" className={styles.message}>
            {message}
          </p>
        </div>
        <RechargeCheckoutStage
          selectedChannel={channel}
          order={order}
          checkout={view.checkout}
          now={view.now}
          busy={isBusy}
          onCreate={() => void checkout.createRechargeOrder()}
          onRestoreWechat={() => void checkout.restoreWechatCheckout()}
          onOpenAlipay={() => void checkout.openAlipayCheckoutPage()}
        />
      </div>
    </Dialog>
  );
}
