/*
 * Checks how many credits a wallet allows to be spent, in total and from the monthly card.
 */
import { expect, test } from 'vitest';
import { getAvailablePoints, getMonthlyAvailablePoints } from '../../../../renderer/page/walletPoints.ts';
import type { WalletSummary } from '../../../../shared/records/wallet.ts';

// A total from the server goes before balance minus reserve and is rounded down, 650.9 to 650. The
// card holds 400 - 50 = 350 but is capped by the 100 available, and a pending refund brings it to
// 0.
test.for<[string, Partial<WalletSummary> | null, number, number]>([
  ['no wallet', null, 0, 0],
  ['what is reserved can not be spent', { balanceCents: 1000, reservedCents: 200 }, 800, 0],
  ['the server knows better', { balanceCents: 1000, availableCents: 650.9 }, 650, 0],
  ['a card has no more than there is', { availableCents: 100, monthlyCents: 400, monthlyReservedCents: 50 }, 100, 100],
  ['a card that is being refunded', { availableCents: 500, monthlyCents: 400, monthlyRefundPending: true }, 500, 0],
])('credits to spend: %s', ([_name, wallet, available, monthly]) => {
  expect(getAvailablePoints(wallet as WalletSummary | null)).toBe(available);
  expect(getMonthlyAvailablePoints(wallet as WalletSummary | null)).toBe(monthly);
});
