/*
 * Keeps user accounts and their credit movements in the tables local_users and
 * wallet_transactions, behind one object built on the library store. Reads run a query and turn
 * the rows into records through mapUserRow or mapTransactionRow. Writes change the rows first and
 * then await store.persist(). No balance is stored with a transaction: getWalletSummary adds it up
 * from the rows at each call.
 */
import type { WalletSummary, WalletTransaction } from '../../shared/records/wallet.ts';
import { optionalText, withoutAbsentFields } from './columnValues.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { insertRow } from './rowWrites.ts';
import type { Row } from '../../shared/node/sqliteEngine.ts';

export interface LocalUserRecord {
  id: string;
  username: string;
  passwordHash: string;
  salt: string;
  createdAt: string;
}

export type LocalWalletTransaction = Omit<WalletTransaction, 'balanceAfterCents'>;
export type LocalWalletSummary = Pick<
  WalletSummary,
  'userId' | 'balanceCents' | 'usedCents' | 'totalRechargedCents' | 'currency' | 'updatedAt'
>;

const listedTransactions = 50;
/**
 * The summary adds up at most this many of the newest rows.
 */
const everyTransaction = 100_000;

/** Accounts and credits from the time before the cloud kept them. Nothing calls these. */
export function createLocalAccountRecords(store: LibraryStore) {
  // Only the column name goes into the SQL text, and its type allows just two; the value is bound.
  // Gives null when no row matches.
  const findUser = (column: 'id' | 'username', value: string): LocalUserRecord | null => {
    const [row] = store.rows(`SELECT * FROM local_users WHERE ${column} = ?`, [value]);
    return row ? mapUserRow(row) : null;
  };

  /** Newest first. */
  const listWalletTransactions = (userId: string, limit = listedTransactions): LocalWalletTransaction[] =>
    store
      .rows('SELECT * FROM wallet_transactions WHERE user_id = ? ORDER BY created_at DESC LIMIT ?', [
        userId,
        limit || listedTransactions,
      ])
      .map(mapTransactionRow);

  return {
    listWalletTransactions,

    async createUser(user: LocalUserRecord): Promise<void> {
      const { id, username, passwordHash, salt, createdAt } = user;
      insertRow(store, 'local_users', { id, username, password_hash: passwordHash, salt, created_at: createdAt });
      await store.persist();
    },

    getUserByUsername: (username: string) => findUser('username', username),
    getUserById: (userId: string) => findUser('id', userId),
    // Like both lookups, this gives records with the password hash and the salt in them.
    listUsers: (): LocalUserRecord[] =>
      store.rows('SELECT * FROM local_users ORDER BY created_at DESC').map(mapUserRow),

    /** Takes the user's history, gallery and canvases along; files and cloud links stay. */
    async deleteUser(userId: string): Promise<void> {
      // One transaction, so that no user is left half deleted.
      store.transaction(() => {
        const owned = (table: string): string => `(SELECT id FROM ${table} WHERE user_id = ?)`;
        // Trash marks and run steps are found through the jobs and runs they belong to. They must
        // go before the loop: once the parents are deleted, the inner SELECT finds no ids and
        // these rows would stay behind.
        store.run(`DELETE FROM product_job_trash WHERE job_id IN ${owned('product_jobs')}`, [userId]);
        store.run(`DELETE FROM canvas_run_steps WHERE run_id IN ${owned('canvas_workflow_runs')}`, [userId]);
        for (const table of ownedTables) store.run(`DELETE FROM ${table} WHERE user_id = ?`, [userId]);
        store.run('DELETE FROM local_users WHERE id = ?', [userId]);
      });
      await store.persist();
    },

    // The amount is stored with the sign it comes with. As the balance is a plain sum, a usage
    // entry lowers it only when it is negative.
    async addWalletTransaction(transaction: LocalWalletTransaction): Promise<void> {
      insertRow(store, 'wallet_transactions', {
        id: transaction.id,
        user_id: transaction.userId,
        type: transaction.type,
        amount_cents: transaction.amountCents,
        provider_id: transaction.providerId,
        model_id: transaction.modelId,
        job_id: transaction.jobId,
        note: transaction.note,
        created_at: transaction.createdAt,
      });
      await store.persist();
    },

    getWalletSummary(userId: string): LocalWalletSummary {
      // The limit is passed on purpose: with the default one the sums would stop at the 50 newest
      // entries.
      const transactions = listWalletTransactions(userId, everyTransaction);
      const sum = (amounts: number[]): number => amounts.reduce((total, amount) => total + amount, 0);
      const listAmounts = (type: string): number[] =>
        transactions.filter((entry) => entry.type === type).map(({ amountCents }) => amountCents);
      // A recharge of 1000 and a usage of -300 give a balance of 700, 300 used and 1000 recharged.
      // Other types count in the balance alone. Without entries the sums are 0 and the date is the
      // present time.
      return {
        userId,
        balanceCents: sum(transactions.map(({ amountCents }) => amountCents)),
        usedCents: sum(listAmounts('usage').map(Math.abs)),
        totalRechargedCents: sum(listAmounts('recharge')),
        currency: 'CNY',
        updatedAt: transactions[0]?.createdAt ?? new Date().toISOString(),
      };
    },
  };
}

/**
 * Each needs a user_id column, by which deleteUser empties it. The names go into the SQL text as
 * they are, so they must stay constants.
 */
const ownedTables = [
  'product_jobs',
  'personal_gallery',
  'canvas_workflow_runs',
  'canvas_queue_items',
  'canvas_project_versions',
  'canvas_projects',
  'canvas_project_tombstones',
  'wallet_transactions',
];

/**
 * Expects all five columns to be filled: String would turn a NULL into the text "null".
 */
export function mapUserRow(row: Row): LocalUserRecord {
  return {
    id: String(row.id),
    username: String(row.username),
    passwordHash: String(row.password_hash),
    salt: String(row.salt),
    createdAt: String(row.created_at),
  };
}

function mapTransactionRow(row: Row): LocalWalletTransaction {
  return withoutAbsentFields({
    id: String(row.id),
    userId: String(row.user_id),
    type: String(row.type),
    amountCents: Number(row.amount_cents),
    providerId: optionalText(row.provider_id),
    modelId: optionalText(row.model_id),
    jobId: optionalText(row.job_id),
    note: String(row.note),
    createdAt: String(row.created_at),
  });
}
