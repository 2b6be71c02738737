import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import type {
  PaymentChannel,
  PaymentMethod,
  PaymentOrder,
  PaymentPlan,
  WalletSummary,
} from '../../../shared/records/wallet.ts';
import { combineStops } from '../../utils/combineStops.ts';
import { createStore } from '../../utils/createStore.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import {
  type CheckoutState,
  checkoutStateReducer,
  emptyCheckoutState,
  getValidWechatCodeUrl,
  isCheckoutAttemptCurrent,
  isOpenPaymentStatus,
  type OrderIdempotencyRecord,
  reuseOrderIdempotencyKey,
  secondsUntil,
  shouldRestoreWechatCheckout,
} from './checkoutState.ts';
import { isPaymentChannel, pickDefaultPaymentChannel } from './paymentPlans.ts';
import { describeEarlierOrder, describeNewOrder, describePaymentOrderStatus } from './paymentTexts.ts';

export const paymentOrderPollIntervalMs = 5000;

interface CheckoutView extends CheckoutState {
  /** The dialog is open exactly while there is one. */
  plan: PaymentPlan | null;
  channel: PaymentChannel | null;
  /** The clock of the countdowns. */
  now: number;
  isBusy: boolean;
  message: string;
}

type Bridge = Pick<
  LensmoraApi,
  | 'createPaymentOrder'
  | 'getPaymentCheckout'
  | 'refreshPaymentOrder'
  | 'getPaymentOrder'
  | 'listPaymentOrders'
  | 'getWallet'
  | 'openAlipayCheckout'
>;

/** Looks after the orders of closed checkouts. */
export interface PaymentFollower {
  takeOrder: (order: PaymentOrder) => void;
  /** True for the first who asks: they tell the user that the order has been paid. */
  claimNews: (orderId: string) => boolean;
}

export type Checkout = ReturnType<typeof createCheckout>;

const withReason = (text: string, error: unknown, otherwise = '。'): string => {
  const reason = errorMessage(error, '');
  return reason ? `${text}：${reason}` : text + otherwise;
};

/**
 * Pays for one plan: makes the order, follows it until it is paid or over, and hands over the fresh wallet. An answer
 * that arrives for an earlier plan or after the end changes nothing.
 */
export function createCheckout(bridge: Bridge) {
  const closed = { ...emptyCheckoutState, plan: null, channel: null, isBusy: false, message: '' };
  const store = createStore<CheckoutView>({ ...closed, now: Date.now() });
  let checkoutEpoch = 0;
  let orderKey: OrderIdempotencyRecord | null = null;
  const autoRestoredOrderIds = new Set<string>();
  const paidHandledOrderIds = new Set<string>();
  /** Earlier orders for the same plan: their codes may still be on a phone. */
  const rivalIds = new Set<string>();
  /** Absent while nobody shows the checkout. */
  let onPaid: ((wallet: WalletSummary) => void) | undefined;
  let follower: PaymentFollower | undefined;

  const dispatch = (action: Parameters<typeof checkoutStateReducer>[1]): void =>
    store.set(({ order, checkout }) => checkoutStateReducer({ order, checkout }, action));
  const tell = (message: string): void => store.set({ message });
  /** Tells whether what was begun now still matters when it ends. */
  const takeTurn = (orderId?: string): (() => boolean) => {
    const turn = checkoutEpoch;
    return () => isCheckoutAttemptCurrent(turn, checkoutEpoch, orderId, store.get().order?.id);
  };

  function leaveOrder(): void {
    const { order } = store.get();
    if (order) follower?.takeOrder(order);
  }

  function reset(change: Partial<CheckoutView>): void {
    leaveOrder();
    checkoutEpoch += 1;
    orderKey = null;
    autoRestoredOrderIds.clear();
    rivalIds.clear();
    store.set({ ...closed, ...change });
  }

  const selectPlan = (plan: PaymentPlan, methods: readonly PaymentMethod[]): void =>
    reset({ plan, channel: pickDefaultPaymentChannel(methods) });
  const closeCheckout = (): void => reset({});
  const selectChannel = (channel: PaymentChannel): void => store.set({ channel });

  /** One operation of the user at a time. */
  async function runBusy(work: (isCurrent: () => boolean) => Promise<void>, failure: string): Promise<void> {
    if (store.get().isBusy) return;
    const isCurrent = takeTurn();
    store.set({ isBusy: true });
    try {
      await work(isCurrent);
    } catch (error) {
      if (isCurrent()) tell(errorMessage(error, failure));
    }
    if (isCurrent()) store.set({ isBusy: false });
  }

  /**
   * What keeps a plan from being ordered anew, the first reason first: orders that were paid meanwhile, one that can still
   * be paid through the same channel, or one at another channel that the user has not heard of.
   */
  async function readEarlierOrders(planId: string, channel: PaymentChannel): Promise<PaymentOrder[]> {
    const orders = await bridge.listPaymentOrders(50);
    const recent = orders.filter((order) => order.planId === planId && secondsUntil(order.expiresAt, Date.now()) > 0);
    const open = recent.filter(({ status }) => isOpenPaymentStatus(status));
    const unheard = open.filter(({ id }) => !rivalIds.has(id));
    for (const { id } of open) rivalIds.add(id);
    return [
      ...recent.filter(({ id, status }) => status === 'paid' && !paidHandledOrderIds.has(id)),
      ...open.filter((order) => order.channel === channel),
      ...unheard,
    ];
  }

  async function createRechargeOrder(): Promise<void> {
    const { plan, channel } = store.get();
    if (!plan || !channel) return;
    await runBusy(async (isCurrent) => {
      const triedKey = orderKey;
      const key = reuseOrderIdempotencyKey(triedKey, channel, plan.id);
      // When it can't be read, the new order will tell whether the server can be reached.
      const orders = key === triedKey ? [] : await readEarlierOrders(plan.id, channel).catch(() => []);
      if (!isCurrent()) return;
      const [earlier] = orders;
      if (earlier && (earlier.status === 'paid' || earlier.channel !== channel)) {
        tell(describeEarlierOrder(earlier, channel)); // the user decides whether to order once more
        if (earlier.status !== 'paid') return;
        for (const { id, status } of orders) if (status === 'paid') paidHandledOrderIds.add(id); // told of all at once
        follower?.takeOrder(earlier);
        return;
      }
      if (!earlier) orderKey = key;
      const result = await (earlier
        ? bridge.getPaymentCheckout(earlier.id)
        : bridge.createPaymentOrder(channel, plan.id, key.idempotencyKey));
      if (!isCurrent()) return;
      dispatch({ type: 'checkout_received', result });
      store.set({ now: Date.now() });
      const { order } = result;
      const { checkout } = store.get();
      if (order.status === 'paid') return handlePaidOrder(order);
      if (checkout?.kind !== 'alipay_page' || checkout.displayMode !== 'alipay_window') {
        return tell(describeNewOrder(channel, checkout));
      }
      const isSameOrder = takeTurn(order.id);
      const message = await bridge.openAlipayCheckout(checkout.url).then(
        () => '支付宝付款页面已在系统浏览器打开。付款后请返回Tovira，到账以服务端状态为准。',
        (error: unknown) => withReason('支付宝订单已创建，但付款页面打开失败', error, '。请点击重新打开。'),
      );
      if (isSameOrder()) tell(message);
    }, '生成失败');
  }

  async function openAlipayCheckoutPage(): Promise<void> {
    const { order, checkout } = store.get();
    if (checkout?.kind !== 'alipay_page' || checkout.displayMode !== 'alipay_window') return;
    const isCurrent = takeTurn(order?.id);
    const message = await bridge.openAlipayCheckout(checkout.url).then(
      () => '支付宝付款页面已在系统浏览器打开。',
      (error: unknown) => withReason('无法打开支付宝付款页面', error),
    );
    if (isCurrent()) tell(message);
  }

  /** Once for each order, unless the user asks again because the wallet could not be read. */
  async function handlePaidOrder(order: PaymentOrder, { force = false } = {}): Promise<void> {
    if (order.status !== 'paid' || (paidHandledOrderIds.has(order.id) && !force)) return;
    const isCurrent = takeTurn(order.id);
    paidHandledOrderIds.add(order.id);
    try {
      const wallet = await bridge.getWallet();
      if (follower?.claimNews(order.id) ?? true) onPaid?.(wallet);
      if (isCurrent()) closeCheckout();
    } catch (error) {
      paidHandledOrderIds.delete(order.id);
      if (isCurrent()) tell(withReason('支付已成功，但刷新积分失败', error, '。请重试。'));
    }
  }

  /** What was asked before the order ended says nothing any more. */
  const isStillOpen = (orderId: string): boolean => {
    const { order } = store.get();
    return order?.id === orderId && isOpenPaymentStatus(order.status);
  };

  async function applyOrderUpdate(order: PaymentOrder, isCurrent: () => boolean): Promise<boolean> {
    // An answer without a status says nothing: the order can still be paid.
    if (!order.status || !isCurrent() || !isStillOpen(order.id)) return false;
    dispatch({ type: 'order_updated', order });
    if (!isOpenPaymentStatus(order.status)) tell(''); // what it said was how to pay
    await handlePaidOrder(order);
    return true;
  }

  async function refreshRechargeOrderStatus(): Promise<void> {
    const { order } = store.get();
    if (!order || !isOpenPaymentStatus(order.status)) return;
    await runBusy(async (isCurrent) => {
      const updated = await bridge.refreshPaymentOrder(order.id);
      const isApplied = await applyOrderUpdate(updated, isCurrent);
      if (isApplied && updated.status !== 'paid') {
        tell(`已查询支付状态，当前状态：${describePaymentOrderStatus(updated.status)}。`);
      }
    }, '查询支付状态失败。');
  }

  async function restoreWechatCheckout(): Promise<void> {
    const { order } = store.get();
    if (order?.channel !== 'wechat' || !isOpenPaymentStatus(order.status)) return;
    if (secondsUntil(order.expiresAt, Date.now()) <= 0) return;
    autoRestoredOrderIds.add(order.id);
    await runBusy(async (isCurrent) => {
      const result = await bridge.getPaymentCheckout(order.id);
      if (!isCurrent() || !isStillOpen(order.id)) return;
      if (result.order.id !== order.id) return tell('恢复付款二维码时订单不一致，请重新打开支付窗口。');
      dispatch({ type: 'checkout_received', result });
      store.set({ now: Date.now() });
      if (result.order.status === 'paid') return handlePaidOrder(result.order);
      const hasCode = getValidWechatCodeUrl(result.checkout) !== null;
      tell(hasCode ? '付款二维码已恢复。' : '当前订单没有可用的付款二维码。');
    }, '无法恢复付款二维码。');
  }

  async function copyOrderNumber(): Promise<void> {
    const isCurrent = takeTurn();
    const message = await navigator.clipboard.writeText(store.get().order?.orderNo ?? '').then(
      () => '支付订单号已复制。',
      () => '无法复制支付订单号，请手动选择复制。',
    );
    if (isCurrent()) tell(message);
  }

  function startPolling({ id, channel }: PaymentOrder): () => void {
    const isCurrent = takeTurn(id);
    const read = isPaymentChannel(channel) ? bridge.refreshPaymentOrder : bridge.getPaymentOrder;
    const askForRival = async (rivalId: string): Promise<void> => {
      const rival = await bridge.refreshPaymentOrder(rivalId);
      if (rival.status !== 'paid' || !isCurrent() || !isStillOpen(id)) return;
      dispatch({ type: 'order_updated', order: rival }); // the plan is paid; nobody pays the order shown as well
      await handlePaidOrder(rival);
    };
    let isAsking = false;
    const ask = async (): Promise<void> => {
      if (isAsking) return;
      isAsking = true;
      // What fails is tried again in the next round.
      await Promise.allSettled([
        read(id).then((order) => applyOrderUpdate(order, isCurrent)),
        ...[...rivalIds].filter((rivalId) => rivalId !== id).map(askForRival),
      ]);
      isAsking = false;
    };
    const poll = setInterval(() => void ask(), paymentOrderPollIntervalMs);
    const tick = setInterval(() => store.set({ now: Date.now() }), 1000);
    return () => {
      clearInterval(poll);
      clearInterval(tick);
    };
  }

  /**
   * Follows the open order; `handleWallet` gets the balance after a payment, and `payments` what is not followed here any
   * more. Answers the function that ends everything.
   */
  function start(handleWallet: (wallet: WalletSummary) => void, payments?: PaymentFollower): () => void {
    onPaid = handleWallet;
    follower = payments;
    let stopPolling = (): void => undefined;
    return combineStops(
      store.watch(
        ({ order }) => [order?.id, order?.channel, order?.status],
        () => {
          stopPolling();
          const { order } = store.get();
          stopPolling = order && isOpenPaymentStatus(order.status) ? startPolling(order) : () => undefined;
        },
      ),
      store.watch(
        ({ order, checkout, isBusy }) => [order, checkout, isBusy],
        () => {
          const { order, checkout, isBusy } = store.get();
          if (!isBusy && shouldRestoreWechatCheckout(order, checkout, autoRestoredOrderIds, Date.now())) {
            void restoreWechatCheckout();
          }
        },
      ),
      () => stopPolling(),
      () => {
        checkoutEpoch += 1;
        leaveOrder();
        onPaid = undefined;
        follower = undefined;
      },
    );
  }

  return {
    store,
    selectPlan,
    selectChannel,
    closeCheckout,
    createRechargeOrder,
    openAlipayCheckoutPage,
    refreshRechargeOrderStatus,
    restoreWechatCheckout,
    retryWallet: () => {
      const { order } = store.get();
      if (order) void handlePaidOrder(order, { force: true });
    },
    copyOrderNumber,
    start,
  };
}
