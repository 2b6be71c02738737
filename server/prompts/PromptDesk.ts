import type { Clock } from '../Clock.ts';
import type { Credits, Purpose } from '../credits/Credits.ts';
import { HttpError } from '../http/HttpError.ts';
import type { Database } from '../storage/Database.ts';
import { missingCreditTexts } from '../../shared/missingCreditTexts.ts';

export interface PromptOrder {
  points: number;
  purpose: Purpose;
  /** The members of the answer that hold what was written. */
  write: () => Promise<object>;
}

/** Answers each request once: repeated under its key, it gets the same text again and costs nothing more. */
export class PromptDesk {
  readonly #database: Database;
  readonly #credits: Credits;
  readonly #clock: Clock;
  readonly #underWay = new Set<string>();

  constructor(database: Database, credits: Credits, clock: Clock) {
    this.#database = database;
    this.#credits = credits;
    this.#clock = clock;
  }

  findAnswer(userId: string, key: string): string | undefined {
    const row = this.#database.row<{ answer: string }>('select answer from prompts where user_id = ? and key = ?', [
      userId,
      key,
    ]);
    return row?.answer;
  }

  /** The answer as JSON text. */
  async fulfil(userId: string, key: string, { points, purpose, write }: PromptOrder): Promise<string> {
    const id = `${userId} ${key}`;
    if (this.#underWay.has(id)) throw stillWorking();
    // Another attempt may have ended while this one was still arriving.
    const known = this.findAnswer(userId, key);
    if (known) return known;
    if (this.#credits.getWallet(userId).availablePoints < points) throw outOfCredits();
    this.#underWay.add(id);
    try {
      const written = await write();
      return this.#deliver(userId, key, points, purpose, written);
    } finally {
      this.#underWay.delete(id);
    }
  }

  /** The charge and the answer are stored together or not at all. */
  #deliver(userId: string, key: string, points: number, purpose: Purpose, written: object): string {
    return this.#database.transaction(() => {
      if (!this.#credits.reserve(userId, 'prompt', key, points)) throw outOfCredits();
      this.#credits.settle(userId, 'prompt', key, points, purpose);
      const createdAt = this.#clock().toISOString();
      const remainingPoints = this.#credits.getWallet(userId).availablePoints;
      const answer = JSON.stringify({ success: true, ...written, costPoints: points, remainingPoints, createdAt });
      this.#database.insert('prompts', { user_id: userId, key, answer, created_at: createdAt });
      return answer;
    });
  }
}

const outOfCredits = (): HttpError => new HttpError(402, missingCreditTexts.refused);

const stillWorking = (): HttpError =>
  new HttpError(409, '提示词正在生成，请稍候。', {
    headers: { 'idempotency-status': 'in-progress', 'retry-after': '1' },
    members: { code: 'PROMPT_REQUEST_IN_PROGRESS', retryable: true, idempotencyStatus: 'in-progress' },
  });
