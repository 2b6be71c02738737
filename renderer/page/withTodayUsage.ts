/*
 * Completes a wallet from its transactions: usage of one Beijing day is summed and counted, and a
 * figure that the wallet already has wins.
 */
import type { WalletSummary, WalletTransaction } from '../../shared/records/wallet.ts';
import { formatBeijingDate, getBeijingUsageDate } from '../utils/beijingDays.ts';

/** Fills in what today has cost when the server leaves it out. */
export function withTodayUsage(
  wallet: WalletSummary,
  transactions: readonly WalletTransaction[],
  now: Date | number = Date.now(),
): WalletSummary {
  const usageDate = wallet.usageDate || getBeijingUsageDate(now);
  const usage = transactions.filter(
    ({ type, createdAt }) => type === 'usage' && formatBeijingDate(createdAt) === usageDate,
  );
  // Usage is booked as negative amounts: -30 and -20 sum to -50 and give 50. A sum above 0 counts
  // as 0.
  const spent = Math.abs(
    Math.min(
      0,
      usage.reduce((sum, entry) => sum + entry.amountCents, 0),
    ),
  );
  // The test is for a number, so a reported 0 stays.
  return {
    ...wallet,
    usageDate,
    todayUsedPoints: typeof wallet.todayUsedPoints === 'number' ? wallet.todayUsedPoints : spent,
    todayUsageCount: typeof wallet.todayUsageCount === 'number' ? wallet.todayUsageCount : usage.length,
  };
}
