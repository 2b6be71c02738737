/*
 * Asks the backend about credits and what used them. Each function builds a path under
 * /api/wallet, sends it through the one session handed in, and gives the reply to readAnswer
 * together with the reader from walletAnswers that fits it. The functions keep no state of their
 * own, and a failed request rejects the promise of its caller.
 */
import type {
  DailyUsageTransactions,
  UsageAnalytics,
  WalletSummary,
  WalletTransaction,
  WalletTransactionPage,
  WalletTransactionQuery,
} from '../../shared/records/wallet.ts';
import { readAnswer } from './readAnswer.ts';
import type { BackendSession } from './session/BackendSession.ts';
import { dailyTransactions, transactionList, transactionPage, usageAnalytics, walletAnswer } from './walletAnswers.ts';

/** Credits, their ledger and what they were spent on. */
export function createWalletEndpoints(session: BackendSession) {
  async function getWallet(): Promise<WalletSummary> {
    return readAnswer(await session.request('/api/wallet'), walletAnswer).wallet;
  }

  async function listWalletTransactions(limit = 100): Promise<WalletTransaction[]> {
    const endpoint = `/api/wallet/transactions?limit=${encodeURIComponent(limit)}`;
    return readAnswer(await session.request(endpoint), transactionList).items;
  }

  async function listWalletTransactionPage(query: WalletTransactionQuery = {}): Promise<WalletTransactionPage> {
    // Defaults stand in only for undefined, so an empty query asks for
    // page=1&pageSize=20&type=all.
    const { page = 1, pageSize = 20, type = 'all', date } = query;
    const parameters = new URLSearchParams({ page: String(page), pageSize: String(pageSize), type });
    // Without a day the parameter stays away altogether; an empty string is treated the same and
    // never goes out as a bare date=.
    if (date) parameters.set('date', date);
    const endpoint = `/api/wallet/transactions?${parameters.toString()}`;
    return readAnswer(await session.request(endpoint), transactionPage);
  }

  async function listDailyUsageTransactions(usageDate: string): Promise<DailyUsageTransactions> {
    // The day is a path segment here, so a slash in it must be encoded or it would address another
    // path.
    const endpoint = `/api/wallet/usage-days/${encodeURIComponent(usageDate)}/transactions`;
    return readAnswer(await session.request(endpoint), dailyTransactions);
  }

  async function getUsageAnalytics(days = 30): Promise<UsageAnalytics> {
    const endpoint = `/api/wallet/usage-analytics?days=${encodeURIComponent(days)}`;
    return readAnswer(await session.request(endpoint), usageAnalytics);
  }

  return {
    getWallet,
    listWalletTransactions,
    listWalletTransactionPage,
    listDailyUsageTransactions,
    getUsageAnalytics,
  };
}
