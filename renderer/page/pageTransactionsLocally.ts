/*
 * Filters the given entries by type and Beijing day, then cuts out the requested page and marks
 * the answer as partial.
 */
import { clamp } from '../../shared/clamp.ts';
import type { WalletTransaction, WalletTransactionPage, WalletTransactionQuery } from '../../shared/records/wallet.ts';
import { formatBeijingDate, usageTimeZone } from '../utils/beijingDays.ts';

/** One page of the ledger from the entries at hand, for when the server cannot filter them. */
export function pageTransactionsLocally(
  transactions: readonly WalletTransaction[],
  { page = 1, pageSize = 20, date, type = 'all' }: WalletTransactionQuery,
): WalletTransactionPage {
  // A blank date means no filter by day.
  const day = date?.trim() || undefined;
  const entries = transactions.filter(
    (entry) => (type === 'all' || entry.type === type) && (!day || formatBeijingDate(entry.createdAt) === day),
  );
  const size = clamp(Math.floor(pageSize), 1, 100);
  const totalPages = Math.ceil(entries.length / size);
  // A page past the end becomes the last one: 45 entries at 20 make 3 pages, so page 9 gives page
  // 3 with 5 items. Without entries the page is 1 though `totalPages` is 0.
  const current = clamp(Math.floor(page), 1, Math.max(1, totalPages));
  return {
    items: entries.slice((current - 1) * size, current * size),
    page: current,
    pageSize: size,
    total: entries.length,
    totalPages,
    timezone: usageTimeZone,
    filters: { date: day, type },
    partial: true,
  };
}
