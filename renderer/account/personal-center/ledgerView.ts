import type { WalletTransactionFilter, WalletTransactionQuery } from '../../../shared/records/wallet.ts';

/** What the ledger and the analysis above it show. */
export interface LedgerView {
  rangeDays: number;
  /** A Beijing date, or empty for all. */
  date: string;
  type: WalletTransactionFilter;
  page: number;
  /** The day marked in the analysis. */
  highlightedDate: string;
}

export const startLedger: LedgerView = { rangeDays: 30, date: '', type: 'all', page: 1, highlightedDate: '' };

/** A changed filter starts at its first page. Only the debits of one day are marked in the analysis. */
export function changeLedger(
  view: LedgerView,
  change: Partial<Pick<LedgerView, 'date' | 'type' | 'page'>>,
): LedgerView {
  const next = { ...view, page: 1, ...change };
  return { ...next, highlightedDate: next.type === 'usage' ? next.date : '' };
}

export function toLedgerQuery({ date, type, page }: LedgerView): WalletTransactionQuery {
  return { page, pageSize: 20, type, ...(date && { date }) };
}
