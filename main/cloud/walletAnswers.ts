/*
 * Turns the backend's answers about wallets, transactions and usage into the records that the app
 * works with. Readers built from small field readers take an answer apart; those for wallets and
 * ledger entries then hand the result to a mapping function, which renames points to cents without
 * changing the amounts. The transaction answers share one list reader, and the usage answers share
 * one set of counters, so a change to either reaches all its users.
 */
import type {
  DailyUsageTransactions,
  UsageAnalytics,
  WalletSummary,
  WalletTransaction,
  WalletTransactionPage,
} from '../../shared/records/wallet.ts';
import {
  each,
  listOf,
  mapped,
  number,
  oneOf,
  partOf,
  plain,
  plainMembers,
  record,
  text,
} from '../../shared/node/recordReaders.ts';

/** The server's wallet; the fields that may be missing are those with a question mark. */
export interface BackendWallet {
  userId: string;
  balancePoints: number;
  /**
   * When null or absent, mapWallet works it out from the balance and the reserved points.
   */
  availablePoints?: number | null;
  reservedPoints?: number | null;
  refundPendingPoints?: number | null;
  monthlyRefundPending?: boolean | null;
  totalUsedPoints: number;
  totalRechargedPoints: number;
  permanentPoints: number;
  monthlyPoints: number;
  totalGrantedPoints: number;
  monthlyGrantedPoints: number;
  monthlyReservedPoints: number;
  monthlyExpiresAt?: string | null;
  /**
   * These three daily fields have no substitute: missing ones stay undefined in the summary.
   */
  todayUsedPoints?: number;
  todayUsageCount?: number;
  usageDate?: string;
  updatedAt: string;
}

/**
 * Only the two amounts differ from the app's record, so mapTransaction can pass every other field
 * on under its own name.
 */
interface BackendTransaction extends Omit<WalletTransaction, 'amountCents' | 'balanceAfterCents'> {
  amountPoints: number;
  balanceAfterPoints: number;
}

export const walletSummary = mapped(
  record<BackendWallet>(
    { balancePoints: number },
    {
      ...each(plain, 'userId updatedAt'),
      ...each(number, 'availablePoints reservedPoints refundPendingPoints totalUsedPoints totalRechargedPoints'),
      ...each(number, 'permanentPoints monthlyPoints totalGrantedPoints monthlyGrantedPoints monthlyReservedPoints'),
      ...each(number, 'todayUsedPoints todayUsageCount'),
      ...each(text, 'monthlyExpiresAt usageDate'),
    },
  ),
  mapWallet,
);
/** What the answers about a wallet carry it in. */
export const walletAnswer = record<{ wallet: WalletSummary }>({ wallet: walletSummary });

const ledgerEntry = record<BackendTransaction>(
  { amountPoints: number },
  {
    ...each(plain, 'id userId balanceAfterPoints'),
    ...each(text, 'createdAt type providerId modelId jobId note'),
  },
);
/**
 * Each entry is mapped while the list is read, so the three answers below carry cents and no
 * longer points.
 */
const items = listOf(mapped(ledgerEntry, mapTransaction));
export const transactionList = record<{ items: WalletTransaction[] }>({ items });
export const transactionPage = record<WalletTransactionPage>(
  { items },
  { ...each(plain, 'pageSize timezone'), filters: plainMembers, page: number, total: number, totalPages: number },
);
export const dailyTransactions = record<DailyUsageTransactions>({ items });

/**
 * Spread into the summary, the days and both breakdowns: a counter added here is read in all four.
 */
const counts = each(number, 'usedPoints usageCount imageCount videoCount imageTaskCount videoTaskCount taskCount');
const analytics = {
  range: record<UsageAnalytics['range']>({}, each(plain, 'days startDate endDate startAt endAt')),
  summary: record<UsageAnalytics['summary']>({}, { ...counts, activeDays: number }),
  days: listOf(record<UsageAnalytics['days'][number]>({ date: text }, counts)),
  mediaBreakdown: listOf(
    record<UsageAnalytics['mediaBreakdown'][number]>({ mediaType: oneOf(['image', 'video', 'other']) }, counts),
  ),
  modelBreakdown: listOf(
    partOf<UsageAnalytics['modelBreakdown'][number]>({ ...counts, providerId: text, modelId: text }),
  ),
};
export const usageAnalytics = record<UsageAnalytics>({}, { ...analytics, ...each(plain, 'timezone source') });

/**
 * Amounts go over one to one: a balancePoints of 250 becomes a balanceCents of 250, with no factor
 * of 100.
 */
export function mapWallet(wallet: BackendWallet): WalletSummary {
  // Settled first because it is used twice: as reservedCents and in the fallback for
  // availableCents. With a balance of 500 and 120 reserved, a missing availablePoints gives 380;
  // with 700 reserved the difference of -200 becomes 0. An availablePoints of 0 is kept, since ??
  // replaces only null and undefined.
  const reservedPoints = wallet.reservedPoints ?? 0;
  return {
    userId: wallet.userId,
    balanceCents: wallet.balancePoints,
    availableCents: wallet.availablePoints ?? Math.max(0, wallet.balancePoints - reservedPoints),
    reservedCents: reservedPoints,
    refundPendingCents: wallet.refundPendingPoints ?? 0,
    monthlyRefundPending: wallet.monthlyRefundPending ?? false,
    usedCents: wallet.totalUsedPoints,
    totalRechargedCents: wallet.totalRechargedPoints,
    permanentCents: wallet.permanentPoints,
    monthlyCents: wallet.monthlyPoints,
    totalGrantedCents: wallet.totalGrantedPoints,
    monthlyGrantedCents: wallet.monthlyGrantedPoints,
    monthlyReservedCents: wallet.monthlyReservedPoints,
    monthlyExpiresAt: wallet.monthlyExpiresAt ?? null,
    todayUsedPoints: wallet.todayUsedPoints,
    todayUsageCount: wallet.todayUsageCount,
    usageDate: wallet.usageDate,
    currency: 'CNY',
    updatedAt: wallet.updatedAt,
  };
}

/**
 * Pulls out the two amounts and puts them back under their new names, so the points fields don't
 * linger in the result. An entry with amountPoints 30 and balanceAfterPoints 70 leaves with
 * amountCents 30 and balanceAfterCents 70.
 */
export function mapTransaction(transaction: BackendTransaction): WalletTransaction {
  const { amountPoints: amountCents, balanceAfterPoints: balanceAfterCents, ...others } = transaction;
  return { ...others, amountCents, balanceAfterCents };
}
