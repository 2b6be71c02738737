/*
 * Keeps only the payment methods whose channel is 'wechat' or 'alipay', chooses the channel to
 * start with, and sorts plans by price to find the recommended one. Filtering and sorting return
 * new arrays, so the lists passed in stay as they are.
 */
import type { PaymentChannel, PaymentMethod, PaymentPlan } from '../../../shared/records/wallet.ts';

type RealPaymentMethod = PaymentMethod & { channel: PaymentChannel };

export const isPaymentChannel = (channel: string): channel is PaymentChannel =>
  channel === 'wechat' || channel === 'alipay';

export const filterRealPaymentMethods = (methods: readonly PaymentMethod[]): RealPaymentMethod[] =>
  methods.filter((method): method is RealPaymentMethod => isPaymentChannel(method.channel));

/**
 * WeChat wins wherever it stands in the list, as long as it is enabled; otherwise the first
 * enabled method decides. Null means that neither channel can be used.
 */
export function pickDefaultPaymentChannel(methods: readonly PaymentMethod[]): PaymentChannel | null {
  const enabled = filterRealPaymentMethods(methods).filter((method) => method.enabled);
  return (enabled.find(({ channel }) => channel === 'wechat') ?? enabled[0])?.channel ?? null;
}

export const sortPlansByAmount = (plans: readonly PaymentPlan[]): PaymentPlan[] =>
  plans.toSorted((a, b) => a.amountCents - b.amountCents);

/** The one in the middle of the prices; of two the dearer one. */
export const pickRecommendedPlanId = (plans: readonly PaymentPlan[]): string | null =>
  sortPlansByAmount(plans)[Math.floor(plans.length / 2)]?.id ?? null;
