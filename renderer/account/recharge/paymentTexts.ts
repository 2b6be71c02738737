/*
 * Turns channels, statuses and checkout data into the Chinese texts shown around payment. The
 * tables are read through getOwnValue with a fallback, so a value without an entry still gets
 * words. The sentences on a new or an earlier order depend on the channel, and on whether usable
 * checkout data came with the order.
 */
import { getOwnValue } from '../../../shared/getOwnValue.ts';
import type {
  PaymentChannel,
  PaymentCheckoutAction,
  PaymentMethod,
  PaymentOrder,
} from '../../../shared/records/wallet.ts';
import { getValidWechatCodeUrl } from './checkoutState.ts';

const channelNames: Record<string, string> = { wechat: '微信支付', alipay: '支付宝' };
const orderStatuses: Record<string, string> = {
  pending: '待支付',
  processing: '处理中',
  paid: '已支付',
  closed: '已关闭',
  refund_pending: '退款中',
  refunded: '已退款',
};
/**
 * Has no entry for 'pending', 'processing' or 'paid': describeEndedOrderStatus would call these
 * unfinished.
 */
const endedStatuses: Record<string, string> = {
  closed: '订单已关闭',
  refund_pending: '退款处理中',
  refunded: '订单已退款',
};
const blockedModes: Record<string, string> = {
  allowlist: '当前账号暂未开放',
  disabled: '暂未开放',
  not_configured: '暂未开放',
};

export const describePaymentChannel = (channel: string): string => getOwnValue(channelNames, channel) ?? '历史测试订单';
export const describePaymentOrderStatus = (status: string): string => getOwnValue(orderStatuses, status) ?? '失败';
export const describeEndedOrderStatus = (status: string): string => getOwnValue(endedStatuses, status) ?? '订单未完成';
/**
 * The mode counts only while the method is disabled.
 */
export const describePaymentMethodAvailability = ({ enabled, mode }: PaymentMethod): string =>
  enabled ? '可创建订单' : (getOwnValue(blockedModes, mode) ?? '暂不可用');

/** What to do with an order that is paid inside the program. */
export function describeNewOrder(channel: PaymentChannel, checkout: PaymentCheckoutAction): string {
  // A WeChat checkout has to yield a valid code URL, while for Alipay the kind of the checkout is
  // enough.
  if (channel === 'wechat') {
    return getValidWechatCodeUrl(checkout)
      ? '微信支付订单已创建，请在倒计时结束前扫码付款。'
      : '订单已创建，但服务端未返回有效的微信付款二维码。';
  }
  return checkout?.kind === 'alipay_page'
    ? '支付宝扫码支付订单已创建，请在倒计时结束前使用支付宝扫码付款。'
    : '支付宝订单已创建，但服务端未返回有效的付款页面。';
}

/** Why a plan is not ordered at the first click, when there is an order for it already. */
export function describeEarlierOrder(order: PaymentOrder, channel: PaymentChannel): string {
  // Comes first because the channel plays no part once the order is paid. The sentence below names
  // both channels, so it makes sense only when they differ.
  if (order.status === 'paid') return '这个套餐刚刚已支付成功，积分已到账。需要再买一份时，请再次点击。';
  const [former, wanted] = [order.channel, channel].map(describePaymentChannel);
  return `这个套餐还有一笔未完成的${former}订单，如已付款请等待到账。要改用${wanted}，请再次点击。`;
}
