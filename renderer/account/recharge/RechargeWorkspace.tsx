/*
 * Builds the recharge page: balance, plans, model prices and the dialogs for orders, monthly card
 * and checkout. The payment configuration is read on opening and again on retry; the order list is
 * read when its dialog opens, on retry or after a payment. A single checkout object links the
 * parts: a plan's button hands the plan to it, the checkout dialog draws its store, and a payment
 * it reports passes the new wallet up to the owner and reloads the orders. Such reports come
 * through the callback given to it when an effect starts it.
 */
import { ArrowRight, CalendarClock, ReceiptText } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { creditRatePerYuan, formatCredits, formatYuan } from '../../../shared/creditPricing.ts';
import type { PaymentConfig, PaymentOrder, PaymentPlan, WalletSummary } from '../../../shared/records/wallet.ts';
import type { Loadable } from '../../page/AppState.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import { classNames } from '../../ui/classNames.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { PartError } from '../../ui/PartError.tsx';
import { PartLoading } from '../../ui/PartLoading.tsx';
import { Tag } from '../../ui/Tag.tsx';
import { createCheckout, type PaymentFollower } from './createCheckout.ts';
import { ModelPriceTable } from './ModelPriceTable.tsx';
import { MonthlyCardDialog } from './MonthlyCardDialog.tsx';
import { MonthlyPlanCard } from './MonthlyPlanCard.tsx';
import { OrdersDialog } from './OrdersDialog.tsx';
import { filterRealPaymentMethods, pickRecommendedPlanId, sortPlansByAmount } from './paymentPlans.ts';
import { RechargeCheckoutDialog } from './RechargeCheckoutDialog.tsx';
import styles from './RechargeWorkspace.module.css';
import { WalletBalance } from './WalletBalance.tsx';

/**
 * In cents and inclusive: a plan of 500, shown as 5 yuan, gets the small label, one of 501 the
 * ordinary one.
 */
const smallAmount = 500;

interface RechargeWorkspaceProps {
  wallet: WalletSummary | null;
  /** With the wallet as it is after a payment. */
  onRecharged: (wallet: WalletSummary) => void;
  /** Follows each order that the checkout follows no longer. */
  payments?: PaymentFollower | undefined;
}

/** The balance, what more of it costs, and what it buys. */
export function RechargeWorkspace({ wallet, onRecharged, payments }: RechargeWorkspaceProps) {
  const bridge = window.lensmora;
  // Loading from the start, because the effect below reads at once and loadPaymentConfig sets no
  // loading state of its own.
  const [config, setConfig] = useState<Loadable<PaymentConfig | null>>({ value: null, isLoading: true, error: '' });
  const [orders, setOrders] = useState<Loadable<PaymentOrder[]>>({ value: [], isLoading: false, error: '' });
  const [dialog, setDialog] = useState<'orders' | 'monthlyCard' | null>(null);

  // The initialiser keeps one checkout for as long as the page is mounted. Made in the render
  // itself, it would be replaced each time and lose the chosen plan and order.
  const [checkout] = useState(() => createCheckout(bridge));
  const loadPaymentOrders = async (): Promise<void> => {
    // Keeps the earlier rows in the state and clears the old error; a failure further down empties
    // the list instead.
    setOrders(({ value }) => ({ value, isLoading: true, error: '' }));
    try {
      const value = await bridge.listPaymentOrders(50);
      setOrders({ value, isLoading: false, error: '' });
    } catch (error) {
      setOrders({ value: [], isLoading: false, error: errorMessage(error, '无法读取充值记录。') });
    }
  };
  // As an effect event it sees the current onRecharged, so the checkout need not be restarted when
  // the owner passes a new function.
  const handlePayment = useEffectEvent((paidWallet: WalletSummary) => {
    onRecharged(paidWallet);
    void loadPaymentOrders();
  });
  // What start returns becomes the cleanup of the effect, run on unmount or when payments changes.
  useEffect(() => checkout.start((paidWallet) => handlePayment(paidWallet), payments), [checkout, payments]);
  const loadPaymentConfig = (): void => {
    bridge.getPaymentConfig().then(
      (value) => setConfig({ value, isLoading: false, error: '' }),
      (error: unknown) =>
        setConfig({ value: null, isLoading: false, error: errorMessage(error, '无法读取支付配置。') }),
    );
  };
  // Wrapped so that the effect can have no dependencies and read at mounting only, although the
  // function is made anew at each render.
  const loadAtOpening = useEffectEvent(loadPaymentConfig);
  useEffect(() => loadAtOpening(), []);

  const openOrdersDialog = (): void => {
    setDialog('orders');
    // Needs no catch: the function turns a failed read into the error shown in the dialog.
    void loadPaymentOrders();
  };
  const openMonthlyCardDialog = (): void => setDialog('monthlyCard');

  // Until the configuration is there, the list is empty and isOpen is false; the sentence about
  // open channels waits for config.value, so it does not report them closed too early.
  const methods = config.value?.items ?? [];
  // One enabled channel among the real ones is enough.
  const isOpen = filterRealPaymentMethods(methods).some(({ enabled }) => enabled);
  const buy = (plan: PaymentPlan): void => checkout.selectPlan(plan, methods);
  return (
    <div className={styles.workspace}>
      <header className={styles.title}>
        <h1>{uiTexts.rechargeTitle}</h1>
        <p className="muted">
          积分全模型通用，{formatYuan(1)} = {creditRatePerYuan} 积分；图片按张扣费，视频按实际秒数扣费。
        </p>
      </header>
      <section aria-label="积分余额与月卡概览" className={classNames('surface', styles.summary)}>
        <WalletBalance wallet={wallet} />
        <div className={styles.links}>
          <button type="button" onClick={openOrdersDialog}>
            <ReceiptText size={20} className="muted" aria-hidden />
            <strong>查看充值记录</strong>
            <small>查询订单状态与到账明细</small>
          </button>
          <button type="button" onClick={openMonthlyCardDialog}>
            <CalendarClock size={20} className="muted" aria-hidden />
            <strong>查看月卡状态</strong>
            <small>余额、有效期与续购规则</small>
          </button>
        </div>
      </section>
      {config.value && (
        <p className={styles.channels}>
          {isOpen
            ? '微信支付和支付宝已按当前账号权限开放；金额与到账积分均由服务端订单确定。'
            : '真实支付渠道当前未对本账号开放，不会创建收款订单。'}
        </p>
      )}
      {config.isLoading && <PartLoading text="正在读取充值套餐…" />}
      {config.error && (
        <PartError
          text={config.error}
          retryLabel="重新加载"
          onRetry={() => {
            // The loader leaves the state alone until it has an answer, so the old error is
            // replaced by the loading text here.
            setConfig({ value: null, isLoading: true, error: '' });
            loadPaymentConfig();
          }}
        />
      )}
      {config.value && <Plans plans={config.value.plans ?? []} onBuy={buy} />}
      <ModelPriceTable />
      <RechargeCheckoutDialog checkout={checkout} methods={methods} />
      {dialog === 'orders' && (
        <OrdersDialog orders={orders} onRetry={() => void loadPaymentOrders()} onClose={() => setDialog(null)} />
      )}
      {dialog === 'monthlyCard' && <MonthlyCardDialog wallet={wallet} onClose={() => setDialog(null)} />}
    </div>
  );
}

function Plans({ plans, onBuy }: { plans: readonly PaymentPlan[]; onBuy: (plan: PaymentPlan) => void }) {
  // A price of 0 passes, a negative one does not. Sorting before the split gives both groups the
  // same order, on which the audience labels rest: of three monthly cards the first is light, the
  // second steady and the last heavy, and a single card is light.
  const priced = sortPlansByAmount(plans.filter(({ amountCents }) => amountCents >= 0)); // not where it is missing
  // A plan of another type than these two appears in neither group.
  const monthly = priced.filter(({ type }) => type === 'monthly');
  const topUps = priced.filter(({ type }) => type === 'points');
  // Chosen among the monthly plans alone. Cards are compared with it by id, so no card is marked
  // when none matches.
  const recommendedId = pickRecommendedPlanId(monthly);
  return (
    <>
      <section>
        <header className={styles.heading}>
          <h2>月卡服务</h2>
          <p className="quiet">手动购买，到期前续购会顺延有效期，未到期月卡余额继续保留。</p>
        </header>
        {monthly.length === 0 && <p>当前没有可购买的月卡套餐。</p>}
        <div className={styles.cards}>
          {monthly.map((plan, index) => (
            <MonthlyPlanCard
              key={plan.id}
              plan={plan}
              audience={index === 0 ? 'light' : index === monthly.length - 1 ? 'heavy' : 'steady'}
              isRecommended={plan.id === recommendedId}
              onBuy={() => onBuy(plan)}
            />
          ))}
        </div>
      </section>
      <section>
        <header className={styles.heading}>
          <h2>单笔充值</h2>
          <p className="quiet">按需补充创作积分，永久有效；选择金额后确认付款。</p>
          <Tag tone="accent">
            {formatYuan(1)} = {creditRatePerYuan} 积分
          </Tag>
        </header>
        {topUps.length === 0 && <p>当前没有可购买的按量充值套餐。</p>}
        <div className={styles.tiles}>
          {topUps.map((plan) => (
            <button
              key={plan.id}
              type="button"
              aria-label={`${plan.name}，${formatCredits(plan.points)}，永久有效，选择充值`}
              className={classNames('surface', styles.tile)}
              onClick={() => onBuy(plan)}
            >
              <small>{plan.amountCents <= smallAmount ? '小额充值' : '积分充值'}</small>
              <strong>{formatYuan(plan.amountCents / 100)}</strong>
              <small>{formatCredits(plan.points)}</small>
              <ArrowRight size={16} aria-hidden />
            </button>
          ))}
        </div>
      </section>
    </>
  );
}
