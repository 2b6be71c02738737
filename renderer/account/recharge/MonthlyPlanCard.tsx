/*
 * Draws one monthly plan as a card with its price, period and benefits, and hands the purchase
 * back through onBuy.
 */
import { Check } from 'lucide-react';
import { formatCredits, formatYuan } from '../../../shared/creditPricing.ts';
import type { PaymentPlan } from '../../../shared/records/wallet.ts';
import { Button } from '../../ui/Button.tsx';
import { classNames } from '../../ui/classNames.ts';
import { Tag } from '../../ui/Tag.tsx';
import styles from './MonthlyPlanCard.module.css';

/**
 * The keys form the type of the audience prop, so a new key here is at once a permitted value
 * there.
 */
const audiences = {
  light: '适合轻量创作与偶尔出图',
  steady: '适合日常稳定创作需求',
  heavy: '适合高频图片与视频创作',
};

interface MonthlyPlanCardProps {
  plan: PaymentPlan;
  audience: keyof typeof audiences;
  isRecommended: boolean;
  onBuy: () => void;
}

export function MonthlyPlanCard({ plan, audience, isRecommended, onBuy }: MonthlyPlanCardProps) {
  // The texts are also the React keys of the list, so no two may be equal. Only the first depends
  // on the plan.
  const benefits = [`${formatCredits(plan.points)} / 期`, '全模型通用积分', '续购顺延有效期', '未到期余额结转'];
  // Ties the buy button to the benefits list for screen readers. It carries the plan id because
  // several cards stand on one page and element ids must be unique.
  const benefitsId = `plan-${plan.id}`;
  return (
    <article className={classNames('surface', styles.card, isRecommended && styles.recommended)}>
      {isRecommended && (
        <Tag tone="accent" className={styles.badge}>
          推荐方案
        </Tag>
      )}
      <h3>{plan.name}</h3>
      <p className="quiet">{audiences[audience]}</p>
      <p className={classNames('quiet', styles.price)}>
        <strong>{formatYuan(plan.amountCents / 100)}</strong> / {plan.validityDays ?? 30} 天
      </p>
      <ul id={benefitsId}>
        {benefits.map((benefit) => (
          <li key={benefit}>
            <Check size={14} aria-hidden />
            {benefit}
          </li>
        ))}
      </ul>
      <Button
        size="large"
        variant={isRecommended ? 'primary' : 'outlined'}
        aria-describedby={benefitsId}
        onClick={onBuy}
      >
        立即购买
      </Button>
    </article>
  );
}
