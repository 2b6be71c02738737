import { randomUUID } from 'node:crypto';
import type { QuoteConfirmation } from '../../shared/records/models.ts';

interface Ticket {
  quoteId: string;
  confirmationToken: string;
  expiresAt: string;
}

/** A quote before it is handed out. */
export type Unquoted<Quote extends Ticket> = Omit<Quote, keyof Ticket>;

const lifetime = 5 * 60 * 1000;

/** Prices that users have seen. Each starts at most one task. */
export class PriceQuotes<Offer extends { estimatedPoints: number }> {
  readonly #pending = new Map<string, { userId: string; quote: Offer & Ticket }>();
  readonly #now: () => number;
  /** What the user reads. */
  readonly #sentences: { expired: string; differs: string };

  constructor(now: () => number, sentences: { expired: string; differs: string }) {
    this.#now = now;
    this.#sentences = sentences;
  }

  add(userId: string, offer: Offer): Offer & Ticket {
    const expiresAt = new Date(this.#now() + lifetime).toISOString();
    const quote = { quoteId: randomUUID(), confirmationToken: randomUUID(), expiresAt, ...offer };
    this.forgetExpired();
    this.#pending.set(quote.quoteId, { userId, quote });
    return structuredClone(quote);
  }

  /** Uses the quote up. A wrong price leaves it usable: the user can look again. */
  claim(userId: string, { quoteId, confirmationToken, expectedPoints }: QuoteConfirmation): Offer & Ticket {
    const entry = this.#pending.get(quoteId);
    const isValid =
      entry?.userId === userId && entry.quote.confirmationToken === confirmationToken && !this.#isExpired(entry.quote);
    if (!isValid) throw new Error(this.#sentences.expired);
    if (expectedPoints !== entry.quote.estimatedPoints) throw new Error(this.#sentences.differs);
    this.#pending.delete(quoteId);
    return entry.quote;
  }

  /** False when the user has no such quote. */
  drop(userId: string, quoteId: string): boolean {
    return this.#pending.get(quoteId)?.userId === userId && this.#pending.delete(quoteId);
  }

  forgetExpired(): void {
    for (const { quote } of this.#pending.values()) if (this.#isExpired(quote)) this.#pending.delete(quote.quoteId);
  }

  #isExpired({ expiresAt }: Ticket): boolean {
    return Date.parse(expiresAt) <= this.#now();
  }
}
