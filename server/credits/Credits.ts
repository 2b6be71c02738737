/*
 * Keeps permanent and monthly credits in the users table, work in progress in holds, and a ledger
 * of charges, grants and expiries. A hold leaves the balance alone and only lowers what is
 * available; settle closes it and takes the charge from the purses. So reserve must come before
 * settle, which does nothing without an open hold. Lapsed monthly credits are removed by
 * #openPurse whenever a purse is next used, without a timer. It also runs inside other operations,
 * so database transactions must be able to nest.
 */
import { randomUUID } from 'node:crypto';
import type { Clock } from '../Clock.ts';
import type { Database } from '../storage/Database.ts';
import { beijingDay, dayLength } from './beijingDay.ts';

/** For each new account. */
export const welcomePoints = 2000;

/** What a ledger entry was paid for. */
export interface Purpose {
  media?: 'image' | 'video';
  providerId?: string;
  modelId?: string;
  jobId?: string;
  note?: string;
}

/** Each kind has subjects of its own: jobs by their id, prompts by their key. */
export type HoldKind = 'image' | 'video' | 'prompt' | 'usage';

/**
 * Both balances still include the credits that are held.
 */
interface Purse {
  permanent: number;
  monthly: number;
  monthly_expires_at: string | null;
  granted: number;
  monthly_granted: number;
  recharged: number;
  used: number;
}

/**
 * `from_monthly` is the part of `points` set aside from monthly credits; the rest counts against
 * the permanent ones.
 */
interface Hold {
  points: number;
  from_monthly: number;
}

/**
 * Credits are held back when work begins and charged when it ends. Every operation is one transaction and names its
 * subject or source, so that repeating it changes nothing.
 */
export class Credits {
  readonly #database: Database;
  readonly #clock: Clock;

  constructor(database: Database, clock: Clock) {
    this.#database = database;
    this.#clock = clock;
  }

  /** False when the credits don't reach. */
  reserve(userId: string, kind: HoldKind, subject: string, points: number): boolean {
    return this.#database.transaction(() => {
      // A repeated call succeeds without a second hold, even if the first is already settled. The
      // points of the first call stay in force.
      if (this.#findHold(userId, kind, subject)) return true;
      const { permanent, monthly } = this.#openPurse(userId);
      const held = this.#sumHolds(userId);
      if (permanent + monthly - held.points < points) return false;
      // Monthly credits are used first, as far as other holds leave them free. With 50 monthly, 20
      // of them held, a request for 40 takes 30 monthly and 10 permanent.
      const fromMonthly = Math.min(points, Math.max(0, monthly - held.from_monthly));
      this.#database.insert('holds', { user_id: userId, kind, subject, points, from_monthly: fromMonthly });
      return true;
    });
  }

  /** Charges what was really used, never more than was held, and frees the rest. Monthly credits go first. */
  settle(userId: string, kind: HoldKind, subject: string, used: number, purpose: Purpose): void {
    this.#database.transaction(() => {
      const hold = this.#findHold(userId, kind, subject);
      // A missing or closed hold ends the call, so settling twice charges once.
      if (!hold?.is_open) return;
      const charged = Math.max(0, Math.min(used, hold.points));
      // Of a hold of 40 with 30 monthly, a use of 35 takes 30 monthly and 5 permanent; a use of 50
      // is cut to 40.
      const fromMonthly = Math.min(charged, hold.from_monthly);
      this.#database.run('update holds set is_open = 0, charged = ? where user_id = ? and kind = ? and subject = ?', [
        charged,
        userId,
        kind,
        subject,
      ]);
      this.#database.run(
        'update users set monthly = monthly - ?, permanent = permanent - ?, used = used + ? where id = ?',
        [fromMonthly, charged - fromMonthly, charged, userId],
      );
      // The source includes the user, because two users may have the same subject. A charge of 0
      // leaves no entry.
      if (charged > 0) this.#note(userId, 'usage', -charged, `${kind}:${userId}:${subject}`, purpose);
      // Must follow the closing of the hold: monthly credits that lapsed while held are freed only
      // now, and what wasn't charged leaves here.
      this.#openPurse(userId);
    });
  }

  /** What the subject has cost so far. */
  getCharge(userId: string, kind: HoldKind, subject: string): number {
    return this.#findHold(userId, kind, subject)?.charged ?? 0;
  }

  /** Adds credits once for each source. `validityDays` makes them monthly ones and moves the end of all of these. */
  grant(
    userId: string,
    points: number,
    { type, source, note, validityDays }: { type: string; source: string; note: string; validityDays?: number },
  ): void {
    this.#database.transaction(() => {
      // The source is looked up across all users, so it must be unique in the whole ledger.
      if (this.#database.row('select 1 from ledger where source = ?', [source])) return;
      // Lapsed credits must leave before the new end is set, or the later date would revive them.
      const purse = this.#openPurse(userId);
      if (validityDays) {
        // Days are added to an end that still lies ahead: with 10 days left, 30 more make 40. If
        // the end is missing or past, counting starts now; Date.parse gives NaN for a missing one,
        // which becomes 0.
        const start = Math.max(this.#clock().getTime(), Date.parse(purse.monthly_expires_at ?? '') || 0);
        this.#database.run(
          `update users set monthly = monthly + ?, monthly_granted = monthly_granted + ?, monthly_expires_at = ?
          where id = ?`,
          [points, points, new Date(start + validityDays * dayLength).toISOString(), userId],
        );
      } else {
        this.#database.run('update users set permanent = permanent + ? where id = ?', [points, userId]);
      }
      this.#database.run('update users set granted = granted + ?, recharged = recharged + ? where id = ?', [
        points,
        type === 'recharge' ? points : 0,
        userId,
      ]);
      this.#note(userId, type, points, source, { note });
    });
  }

  getWallet(userId: string) {
    // Reading the wallet can therefore write, if monthly credits have just lapsed.
    const purse = this.#openPurse(userId);
    const held = this.#sumHolds(userId);
    const now = this.#clock();
    const usageDate = beijingDay(now);
    // Usage is stored as negative amounts, hence the minus sign. Days are counted in Beijing time,
    // so an entry at 17:00 UTC belongs to the next day.
    const today = this.#database.row<{ points: number; count: number }>(
      `select coalesce(-sum(amount), 0) as points, count(*) as count from ledger
      where user_id = ? and type = 'usage' and date(created_at, '+8 hours') = ?`,
      [userId, usageDate],
    );
    // Held credits are still in the balance: with 100 permanent, 50 monthly and 40 held, the
    // balance is 150 and 110 are available.
    const balance = purse.permanent + purse.monthly;
    return {
      userId,
      balancePoints: balance,
      availablePoints: balance - held.points,
      reservedPoints: held.points,
      refundPendingPoints: 0,
      monthlyRefundPending: false,
      totalUsedPoints: purse.used,
      totalRechargedPoints: purse.recharged,
      permanentPoints: purse.permanent,
      monthlyPoints: purse.monthly,
      totalGrantedPoints: purse.granted,
      monthlyGrantedPoints: purse.monthly_granted,
      monthlyReservedPoints: held.from_monthly,
      monthlyExpiresAt: purse.monthly > 0 ? purse.monthly_expires_at : null,
      todayUsedPoints: today?.points ?? 0,
      todayUsageCount: today?.count ?? 0,
      usageDate,
      updatedAt: now.toISOString(),
    };
  }

  /** The user's credits after monthly ones that are over and not held have left. */
  #openPurse(userId: string): Purse {
    return this.#database.transaction(() => {
      const purse = this.#readPurse(userId);
      // ISO times in UTC sort as text in the order of time. Without an end, "9999" lies after
      // every present date, so nothing lapses.
      const isOver = (purse.monthly_expires_at ?? '9999') <= this.#clock().toISOString();
      // Held monthly credits outlive the end, because their work may still be charged: of 100 with
      // 30 held, 70 leave now.
      const lost = isOver ? purse.monthly - this.#sumHolds(userId).from_monthly : 0;
      if (lost <= 0) return purse;
      this.#database.run('update users set monthly = monthly - ? where id = ?', [lost, userId]);
      // A random source, since a user's credits can lapse more than once.
      this.#note(userId, 'expiry', -lost, `expiry:${randomUUID()}`, { note: '月卡到期' });
      return this.#readPurse(userId);
    });
  }

  #readPurse(userId: string): Purse {
    const purse = this.#database.row<Purse>('select * from users where id = ?', [userId]);
    if (!purse) throw new Error('There is no such user.');
    return purse;
  }

  #findHold(userId: string, kind: HoldKind, subject: string) {
    return this.#database.row<Hold & { is_open: number; charged: number }>(
      'select * from holds where user_id = ? and kind = ? and subject = ?',
      [userId, kind, subject],
    );
  }

  #sumHolds(userId: string): Hold {
    const sum = this.#database.row<Hold>(
      `select coalesce(sum(points), 0) as points, coalesce(sum(from_monthly), 0) as from_monthly
      from holds where user_id = ? and is_open = 1`,
      [userId],
    );
    // The sums always give one row, with zeros when nothing is held; the fallback satisfies the
    // type.
    return sum ?? { points: 0, from_monthly: 0 };
  }

  #note(userId: string, type: string, amount: number, source: string, purpose: Purpose): void {
    // Reads the purse afresh for the balance after the change, so callers must update the user
    // first.
    const { permanent, monthly } = this.#readPurse(userId);
    this.#database.insert('ledger', {
      id: randomUUID(),
      user_id: userId,
      type,
      amount,
      balance_after: permanent + monthly,
      media: purpose.media,
      provider_id: purpose.providerId,
      model_id: purpose.modelId,
      job_id: purpose.jobId,
      note: purpose.note,
      created_at: this.#clock().toISOString(),
      source,
    });
  }
}
