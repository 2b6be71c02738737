/*
 * Creates orders for credit plans, reads them and moves them from pending to paid or closed. The
 * class keeps no timer: when a user reads an order through `get` or `list`, its stored times are
 * compared with the clock, and `setStatus` writes a change that has come due and grants the
 * credits. `getForProvider` only reads, so opening the checkout page doesn't move an order on.
 * Rows hold just the plan's id; name, price and points are looked up in the catalogue.
 */
import { randomInt, randomUUID } from 'node:crypto';
import type { PaymentChannel, PaymentCheckoutAction, PaymentOrder } from '../../shared/records/wallet.ts';
import { paymentPlans } from '../catalogue/paymentPlans.ts';
import type { Clock } from '../Clock.ts';
import { HttpError, notFound } from '../http/HttpError.ts';
import type { Database } from '../storage/Database.ts';
import type { Credits } from './Credits.ts';

interface OrderRow {
  id: string;
  user_id: string;
  order_no: string;
  channel: PaymentChannel;
  plan_id: string;
  status: string;
  created_at: string;
  expires_at: string;
  paid_at: string | null;
}

const orderLifetime = 15 * 60_000;
/**
 * In milliseconds, before the constructor multiplies it by `pace`: a pace of 0.5 lets orders turn
 * paid after 4000.
 */
const payingTime = 8000;
const providerStatuses: Record<string, string> = { pending: 'NOTPAY', paid: 'SUCCESS', closed: 'CLOSED' };

/** Orders for credits, with a pretended payment provider whose customers pay after a few seconds. */
export class Payments {
  readonly #database: Database;
  readonly #credits: Credits;
  readonly #clock: Clock;
  readonly #payingTime: number;

  constructor(database: Database, credits: Credits, clock: Clock, pace: number) {
    this.#database = database;
    this.#credits = credits;
    this.#clock = clock;
    this.#payingTime = payingTime * pace;
  }

  /** The same key always means the same order. */
  create(userId: string, key: string, channel: PaymentChannel, planId: string): PaymentOrder {
    const plan = paymentPlans.find(({ id }) => id === planId);
    if (!plan) throw new HttpError(422, '所选充值套餐已经下架，请刷新后重试。');
    const now = this.#clock();
    const order = {
      id: randomUUID(),
      user_id: userId,
      key,
      order_no: createOrderNumber(now),
      channel,
      plan_id: planId,
      status: 'pending',
      created_at: now.toISOString(),
      expires_at: new Date(now.getTime() + orderLifetime).toISOString(),
    };
    // A repeated key inserts nothing, so the select finds the first order, with its own plan and
    // channel even if this call names others.
    this.#database.insert('orders', order, 'ignore');
    const row = this.#database.row<OrderRow>('select * from orders where user_id = ? and key = ?', [userId, key]);
    // No row under this key means that the insert was skipped over some other conflict, such as
    // the order number.
    if (!row) throw new Error('Two orders got the same number.');
    return describeOrder(row);
  }

  /** Asks the provider first. */
  get(userId: string, id: string): PaymentOrder {
    const row = this.#find(id);
    // A missing row fails this test too, since undefined never equals a user id.
    if (row?.user_id !== userId) throw notFound();
    this.#askProvider(row);
    // Read again, because `#askProvider` may have changed the stored row but not the one in hand.
    return describeOrder(this.#find(id) ?? row);
  }

  /** The provider knows no users: whoever has an order's address may pay it. */
  getForProvider(id: string): PaymentOrder {
    const row = this.#find(id);
    if (!row) throw notFound();
    return describeOrder(row);
  }

  list(userId: string, limit: number): PaymentOrder[] {
    const rows = this.#database.rows<OrderRow>(
      'select * from orders where user_id = ? order by created_at desc, rowid desc limit ?',
      [userId, limit],
    );
    // Going through `get` brings each pending order up to date before it is shown.
    return rows.map(({ id }) => this.get(userId, id));
  }

  /** Turning paid and adding the credits is one change. */
  setStatus(id: string, status: string): void {
    this.#database.transaction(() => {
      const row = this.#find(id);
      const plan = paymentPlans.find((one) => one.id === row?.plan_id);
      if (!row || !plan) throw notFound();
      // Stops a repeated "paid" before it grants the credits a second time.
      if (row.status === status) return;
      const paidAt = status === 'paid' ? this.#clock().toISOString() : row.paid_at;
      this.#database.run('update orders set status = ?, paid_at = ? where id = ?', [status, paidAt, id]);
      if (status === 'paid') {
        const { points, name, validityDays } = plan;
        this.#credits.grant(row.user_id, points, { type: 'recharge', source: `order:${id}`, note: name, validityDays });
      }
    });
  }

  #askProvider({ id, status, created_at, expires_at }: OrderRow): void {
    if (status !== 'pending') return;
    const now = this.#clock().getTime();
    // Expiry is tested first: at pace 1, an order made at 10:00:00 turns paid if read at 10:00:08,
    // but closed if nobody reads it before 10:15:00.
    if (now >= Date.parse(expires_at)) this.setStatus(id, 'closed');
    else if (now >= Date.parse(created_at) + this.#payingTime) this.setStatus(id, 'paid');
  }

  #find(id: string): OrderRow | undefined {
    return this.#database.row<OrderRow>('select * from orders where id = ?', [id]);
  }
}

/** How an open order is paid. */
export function createCheckout({ id, orderNo, channel, status, expiresAt = '' }: PaymentOrder): PaymentCheckoutAction {
  if (status !== 'pending' && status !== 'processing') return null;
  if (channel === 'wechat') {
    return { kind: 'wechat_native', codeUrl: `weixin://wxpay/bizpayurl?pr=${orderNo}`, expiresAt };
  }
  const url = `https://openapi.alipay-sandbox.localhost/gateway?order=${id}`;
  return { kind: 'alipay_page', displayMode: 'iframe_qr', url, expiresAt };
}

function describeOrder(row: OrderRow): PaymentOrder {
  // An order whose plan has left the catalogue is still described, with no name and zero amounts.
  const plan = paymentPlans.find(({ id }) => id === row.plan_id);
  return {
    id: row.id,
    orderNo: row.order_no,
    channel: row.channel,
    status: row.status,
    providerStatus: providerStatuses[row.status],
    planId: row.plan_id,
    productName: plan?.name,
    amountCents: plan?.amountCents ?? 0,
    points: plan?.points ?? 0,
    createdAt: row.created_at,
    expiresAt: row.expires_at,
    paidAt: row.paid_at,
  };
}

/** The time in Beijing to the second and six more digits. */
function createOrderNumber(now: Date): string {
  // Shifting by 8 hours makes the UTC text show Beijing time: 18:30:05 UTC gives 023005 of the
  // next day. The slice drops the milliseconds.
  const beijingTime = new Date(now.getTime() + 8 * 3_600_000).toISOString().replace(/\D/g, '').slice(0, 14);
  return `TV${beijingTime}${String(randomInt(1_000_000)).padStart(6, '0')}`;
}
