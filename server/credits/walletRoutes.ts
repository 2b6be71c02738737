/*
 * Answers for a user's credits: the balance, the ledger by page or by day, the usage report, and
 * the steps of paying for usage. A client first reserves an estimate and gets an id, then sends
 * this id to commit the real charge or to cancel. These routes change balances only through
 * `credits`, while the ledger lists and the report read the database directly.
 */
import { randomUUID } from 'node:crypto';
import type { Call } from '../http/Call.ts';
import { readOptionalText, readText, readWhole } from '../http/jsonRecords.ts';
import { HttpError, malformed } from '../http/HttpError.ts';
import type { Routes } from '../http/routes.ts';
import type { Services } from '../createServices.ts';
import type { Database } from '../storage/Database.ts';
import { createUsageAnalytics } from './createUsageAnalytics.ts';
import { missingCreditTexts } from '../../shared/missingCreditTexts.ts';

const ledgerFilters = ['all', 'recharge', 'usage'] as const;

export const walletRoutes = ({ credits, database, clock }: Services): Routes => ({
  'GET /api/wallet': ({ userId }) => ({ wallet: credits.getWallet(userId) }),
  'GET /api/wallet/transactions': (call) => {
    // A missing type means all; an unknown one is refused.
    const type = ledgerFilters.find((one) => one === (call.query.get('type') ?? 'all'));
    if (!type) throw malformed();
    // `limit` wins over `pageSize`, yet the inner call runs first, so a malformed `pageSize` is
    // refused even when `limit` is given.
    const pageSize = readCount(call, 'limit', readCount(call, 'pageSize', 20));
    return listTransactions(database, call.userId, {
      type,
      date: call.query.get('date') ?? undefined,
      page: readCount(call, 'page', 1),
      pageSize,
    });
  },
  'GET /api/wallet/usage-days/*/transactions': ({ userId, parts: [date = ''] }) => {
    // One page holds the newest 1000 entries of the day.
    const { items } = listTransactions(database, userId, { type: 'usage', date, page: 1, pageSize: 1000 });
    return { items, date };
  },
  'GET /api/wallet/usage-analytics': (call) =>
    createUsageAnalytics(database, call.userId, Math.min(readCount(call, 'days', 30), 90), clock()),

  'POST /api/usage/reserve': async (call) => {
    const estimatedPoints = readWhole(await call.readJson(), 'estimatedPoints');
    // The answer carries this id to the client, which has to send it back to commit or cancel.
    const reservationId = randomUUID();
    if (!credits.reserve(call.userId, 'usage', reservationId, estimatedPoints)) {
      throw new HttpError(402, missingCreditTexts.refused);
    }
    return { reservationId, estimatedPoints, wallet: credits.getWallet(call.userId) };
  },
  'POST /api/usage/commit': async (call) => {
    const body = await call.readJson();
    credits.settle(call.userId, 'usage', readText(body, 'reservationId'), readWhole(body, 'chargedPoints'), {
      providerId: readOptionalText(body, 'providerId'),
      modelId: readOptionalText(body, 'modelId'),
      jobId: readOptionalText(body, 'jobId'),
    });
    return { wallet: credits.getWallet(call.userId) };
  },
  'POST /api/usage/cancel': async (call) => {
    // Cancelling is settling with a charge of 0.
    credits.settle(call.userId, 'usage', readText(await call.readJson(), 'reservationId'), 0, {});
    return { wallet: credits.getWallet(call.userId) };
  },
});

interface LedgerRow {
  id: string;
  user_id: string;
  type: string;
  amount: number;
  balance_after: number;
  provider_id: string | null;
  model_id: string | null;
  job_id: string | null;
  note: string | null;
  created_at: string;
}

interface LedgerQuery {
  type: (typeof ledgerFilters)[number];
  /** A day in Beijing. */
  date?: string;
  page: number;
  pageSize: number;
}

function listTransactions(database: Database, userId: string, { type, date, page, pageSize }: LedgerQuery) {
  // Both queries share this condition, so the total fits the pages. The type "all" and a null date
  // each switch off their test. Times are stored in UTC, so 17:00 counts towards the next Beijing
  // day.
  const condition = `from ledger where user_id = ?1 and (?2 = 'all' or type = ?2)
    and (?3 is null or date(created_at, '+8 hours') = ?3)`;
  const total = database.row<{ count: number }>(`select count(*) as count ${condition}`, [userId, type, date]);
  // Newest first; page 3 of 20 entries each skips 40.
  const rows = database.rows<LedgerRow>(`select * ${condition} order by seq desc limit ?4 offset ?5`, [
    userId,
    type,
    date,
    pageSize,
    (page - 1) * pageSize,
  ]);
  // Undefined members vanish from the JSON, so an entry without a model has no `modelId`. 41
  // entries at 20 a page make 3 pages, and no entries make 0.
  return {
    items: rows.map((row) => ({
      id: row.id,
      userId: row.user_id,
      type: row.type,
      amountPoints: row.amount,
      balanceAfterPoints: row.balance_after,
      providerId: row.provider_id ?? undefined,
      modelId: row.model_id ?? undefined,
      jobId: row.job_id ?? undefined,
      note: row.note ?? undefined,
      createdAt: row.created_at,
    })),
    page,
    pageSize,
    total: total?.count ?? 0,
    totalPages: Math.ceil((total?.count ?? 0) / pageSize),
    timezone: 'Asia/Shanghai',
    filters: { date, type },
    partial: false,
  };
}

/** A number of the query, 1 to 1000. */
function readCount(call: Call, name: string, fallback: number): number {
  const value = Number(call.query.get(name) ?? fallback);
  // An empty value becomes 0 and is refused too. For `days`, 200 passes here and its route then
  // cuts it to 90.
  if (!Number.isInteger(value) || value < 1 || value > 1000) throw malformed();
  return value;
}
