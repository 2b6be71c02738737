/*
 * Adds up the usage entries of one Beijing day, so that a wallet has a date, a cost and a count
 * even when the server sent none of them.
 */
import type { WalletSummary, WalletTransaction } from '../../shared/records/wallet.ts';

/**
 * The en-CA locale writes year, month and day in that order with hyphens. 17:30 UTC already
 * belongs to the next day, as it is 01:30 in Shanghai.
 */
const beijingDay = new Intl.DateTimeFormat('en-CA', {
  timeZone: 'Asia/Shanghai',
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
});

/** The day on which the backend books what happens at this instant, as YYYY-MM-DD. */
export function getBeijingUsageDate(instant: Date | number | string = Date.now()): string {
  const date = new Date(instant);
  if (Number.isNaN(date.getTime())) throw new Error('无法计算今日积分日期。');
  return beijingDay.format(date);
}

function isOnDay({ createdAt }: WalletTransaction, day: string): boolean {
  // Checked first, since an unreadable date would make `getBeijingUsageDate` throw.
  return !Number.isNaN(Date.parse(createdAt)) && getBeijingUsageDate(createdAt) === day;
}

/** Fills in what today has cost when the server leaves it out. */
export function withTodayUsage(
  wallet: WalletSummary,
  transactions: readonly WalletTransaction[],
  now: Date | number = Date.now(),
): WalletSummary {
  const usageDate = wallet.usageDate || getBeijingUsageDate(now);
  const usage = transactions.filter((entry) => entry.type === 'usage' && isOnDay(entry, usageDate));
  // Costs are negative: -30 and -20 give 50, while a sum above zero gives 0.
  const spent = Math.abs(
    Math.min(
      0,
      usage.reduce((sum, entry) => sum + entry.amountCents, 0),
    ),
  );
  // A 0 from the server is a number and stays.
  return {
    ...wallet,
    usageDate,
    todayUsedPoints: typeof wallet.todayUsedPoints === 'number' ? wallet.todayUsedPoints : spent,
    todayUsageCount: typeof wallet.todayUsageCount === 'number' ? wallet.todayUsageCount : usage.length,
  };
}
