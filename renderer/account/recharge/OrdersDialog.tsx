/*
 * Lists payment orders with their time, number, amount, credits and status. It loads nothing
 * itself: the owner passes the list together with its loading and error state, and gets onRetry
 * when the user asks again.
 */
import { formatCredits, formatYuan } from '../../../shared/creditPricing.ts';
import type { PaymentOrder } from '../../../shared/records/wallet.ts';
import type { Loadable } from '../../page/AppState.ts';
import { formatLocalTime } from '../../utils/formatLocalTime.ts';
import { Dialog } from '../../ui/Dialog.tsx';
import { PartError } from '../../ui/PartError.tsx';
import { PartLoading } from '../../ui/PartLoading.tsx';
import { Tag } from '../../ui/Tag.tsx';
import styles from './OrdersDialog.module.css';
import { describePaymentOrderStatus } from './paymentTexts.ts';

interface OrdersDialogProps {
  orders: Loadable<PaymentOrder[]>;
  onRetry: () => void;
  onClose: () => void;
}

/**
 * A status not named here yields undefined, so its tag is given no tone.
 */
const tones: Record<string, 'success' | 'accent'> = { paid: 'success', pending: 'accent', processing: 'accent' };

/**
 * While loading, the rows are hidden even if orders still holds an earlier list. The text for no
 * orders needs all three conditions, so that neither a running nor a failed read looks like an
 * empty history.
 */
export function OrdersDialog({ orders: { value: orders, isLoading, error }, onRetry, onClose }: OrdersDialogProps) {
  return (
    <Dialog
      width="confirmation"
      title="充值记录"
      subtitle="最近 50 笔支付订单及到账状态。"
      isCloseSafe
      closesOutside
      onClose={onClose}
    >
      {isLoading && <PartLoading text="正在读取订单…" />}
      {error && <PartError text={error} onRetry={onRetry} />}
      {!isLoading && !error && orders.length === 0 && <p className={styles.empty}>暂无充值记录。</p>}
      {!isLoading && (
        <ul className={styles.orders}>
          {orders.map((order) => (
            <li key={order.id}>
              <div>
                <strong>{order.productName}</strong>
                <p className="quiet one-line">
                  {formatLocalTime(order.createdAt)} · {order.orderNo}
                </p>
              </div>
              <span>{formatYuan(order.amountCents / 100)}</span>
              <span>{formatCredits(order.points)}</span>
              <Tag tone={tones[order.status]}>{describePaymentOrderStatus(order.status)}</Tag>
            </li>
          ))}
        </ul>
      )}
    </Dialog>
  );
}
