/*
 * Keeps price quotes in memory between the moment a user sees one and the moment it is confirmed.
 * `add` stores a quote under a random id and hands out a copy; `claim` checks user, token, expiry
 * and price against the stored one, then removes it, so a second claim with the same id fails.
 */
import { randomUUID } from 'node:crypto';
import type { AiRatioAdaptationModelOption, AiRatioAdaptationQuote } from '../../../shared/records/images.ts';
import type { ManagedImageQuote, QuoteConfirmation } from '../../../shared/records/models.ts';

const lifetime = 5 * 60 * 1000;

/** Prices that users have seen. Each starts at most one task. */
export class OutpaintQuotes {
  readonly #pending = new Map<string, { userId: string; quote: AiRatioAdaptationQuote }>();
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  add(
    userId: string,
    sourceImagePath: string,
    model: AiRatioAdaptationModelOption,
    { estimatedPoints, unitPoints, pricingVersion }: ManagedImageQuote,
  ): AiRatioAdaptationQuote {
    const quote = {
      quoteId: randomUUID(),
      confirmationToken: randomUUID(),
      expiresAt: new Date(this.#now() + lifetime).toISOString(),
      sourceImagePath,
      targetAspectRatio: model.targetAspectRatio,
      model,
      estimatedPoints,
      unitPoints,
      pricingVersion,
    };
    // Expired quotes are cleared out only here, when another is added; until then `claim` turns
    // them away itself.
    for (const { quote: old } of this.#pending.values()) if (this.#isExpired(old)) this.#pending.delete(old.quoteId);
    this.#pending.set(quote.quoteId, { userId, quote });
    // The caller's copy can be changed without touching the price that `claim` compares with.
    return structuredClone(quote);
  }

  /** Uses the quote up. A wrong price leaves it usable: the user can look again. */
  claim(userId: string, { quoteId, confirmationToken, expectedPoints }: QuoteConfirmation): AiRatioAdaptationQuote {
    const entry = this.#pending.get(quoteId);
    const isValid =
      entry?.userId === userId && entry.quote.confirmationToken === confirmationToken && !this.#isExpired(entry.quote);
    if (!isValid) throw new Error('AI 扩图报价已失效，请重新获取报价后确认。');
    if (expectedPoints !== entry.quote.estimatedPoints) {
      throw new Error('AI 扩图确认价格与最新报价不一致，请重新确认。');
    }
    this.#pending.delete(quoteId);
    return entry.quote;
  }

  #isExpired({ expiresAt }: AiRatioAdaptationQuote): boolean {
    // The end itself counts as expired: a quote made at 12:00:00.000 fails from 12:05:00.000 on.
    return Date.parse(expiresAt) <= this.#now();
  }
}
