import type { PaymentPlan } from '../../shared/records/wallet.ts';

/** One yuan buys ten credits; the monthly cards come cheaper. */
export const paymentPlans: PaymentPlan[] = [
  { id: 'points-5', type: 'points', name: '小额体验包', amountCents: 500, points: 50 },
  { id: 'points-30', type: 'points', name: '常用充值包', amountCents: 3000, points: 300 },
  { id: 'points-100', type: 'points', name: '创作充值包', amountCents: 10000, points: 1000 },
  { id: 'points-500', type: 'points', name: '团队充值包', amountCents: 50000, points: 5000 },
  { id: 'monthly-light', type: 'monthly', name: '轻享月卡', amountCents: 2990, points: 360, validityDays: 30 },
  { id: 'monthly-plus', type: 'monthly', name: '畅享月卡', amountCents: 6990, points: 900, validityDays: 30 },
  { id: 'monthly-pro', type: 'monthly', name: '专业月卡', amountCents: 19900, points: 2800, validityDays: 30 },
];
