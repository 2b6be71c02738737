import type {
  DailyUsageTransactions,
  UsageAnalytics,
  WalletSummary,
  WalletTransaction,
  WalletTransactionPage,
  WalletTransactionQuery,
} from '../../shared/records/wallet.ts';
import type { BackendSession } from './session/BackendSession.ts';

/** The server's wallet; the fields that may be missing are those with a question mark. */
export interface BackendWallet {
  userId: string;
  balancePoints: number;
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
  todayUsedPoints?: number;
  todayUsageCount?: number;
  usageDate?: string;
  updatedAt: string;
}

interface BackendTransaction extends Omit<WalletTransaction, 'amountCents' | 'balanceAfterCents'> {
  amountPoints: number;
  balanceAfterPoints: number;
}

/** The answer as the server sends it: its entries are not mapped yet. */
type Unmapped<Answer> = Omit<Answer, 'items'> & { items: BackendTransaction[] };

/** Credits, their ledger and what they were spent on. */
export function createWalletEndpoints(session: BackendSession) {
  async function getWallet(): Promise<WalletSummary> {
    const { wallet } = await session.request<{ wallet: BackendWallet }>('/api/wallet');
    return mapWallet(wallet);
  }

  async function listWalletTransactions(limit = 100): Promise<WalletTransaction[]> {
    const endpoint = `/api/wallet/transactions?limit=${encodeURIComponent(limit)}`;
    const { items } = await session.request<{ items: BackendTransaction[] }>(endpoint);
    return items.map(mapTransaction);
  }

  async function listWalletTransactionPage(query: WalletTransactionQuery = {}): Promise<WalletTransactionPage> {
    const { page = 1, pageSize = 20, type = 'all', date } = query;
    const parameters = new URLSearchParams({ page: String(page), pageSize: String(pageSize), type });
    if (date) parameters.set('date', date);
    const endpoint = `/api/wallet/transactions?${parameters.toString()}`;
    const answer = await session.request<Unmapped<WalletTransactionPage>>(endpoint);
    return { ...answer, items: answer.items.map(mapTransaction) };
  }

  async function listDailyUsageTransactions(usageDate: string): Promise<DailyUsageTransactions> {
    const endpoint = `/api/wallet/usage-days/${encodeURIComponent(usageDate)}/transactions`;
    const answer = await session.request<Unmapped<DailyUsageTransactions>>(endpoint);
    return { ...answer, items: answer.items.map(mapTransaction) };
  }

  function getUsageAnalytics(days = 30): Promise<UsageAnalytics> {
    return session.request(`/api/wallet/usage-analytics?days=${encodeURIComponent(days)}`);
  }

  return {
    getWallet,
    listWalletTransactions,
    listWalletTransactionPage,
    listDailyUsageTransactions,
    getUsageAnalytics,
  };
}

export function mapWallet(wallet: BackendWallet): WalletSummary {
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

export function mapTransaction(transaction: BackendTransaction): WalletTransaction {
  return {
    id: transaction.id,
    userId: transaction.userId,
    type: transaction.type,
    amountCents: transaction.amountPoints,
    balanceAfterCents: transaction.balanceAfterPoints,
    providerId: transaction.providerId,
    modelId: transaction.modelId,
    jobId: transaction.jobId,
    note: transaction.note,
    createdAt: transaction.createdAt,
  };
}
