import { randomInt, randomUUID } from 'node:crypto';
import { normalizeAccountName } from '../../shared/normalizeAccountName.ts';
import { getErrorMessage } from '../../shared/node/getErrorMessage.ts';
import type { SessionSummary } from '../../shared/records/account.ts';
import type { Clock } from '../Clock.ts';
import { type Credits, welcomePoints } from '../credits/Credits.ts';
import { HttpError, malformed } from '../http/HttpError.ts';
import type { Database } from '../storage/Database.ts';
import { limitTries, tooManyTries } from './limitTries.ts';
import { checkPassword, hashPassword } from './passwords.ts';
import type { Sessions, SessionTokens } from './Sessions.ts';

export interface SignedIn extends SessionTokens {
  session: SessionSummary;
}

interface AccountRow {
  id: string;
  password: string;
}

const shortestPassword = 6;
const accountsPerHour = 100;

export class Accounts {
  readonly #database: Database;
  readonly #sessions: Sessions;
  readonly #credits: Credits;
  readonly #clock: Clock;
  readonly #tries: ReturnType<typeof limitTries>;

  constructor(database: Database, sessions: Sessions, credits: Credits, clock: Clock) {
    this.#database = database;
    this.#sessions = sessions;
    this.#credits = credits;
    this.#clock = clock;
    this.#tries = limitTries(clock);
  }

  async register(name: string, password: string): Promise<SignedIn> {
    const username = normalizeName(name);
    if (password.length < shortestPassword) throw malformed('密码至少需要 6 个字符。');
    const hash = await hashPassword(password);
    return this.#database.transaction(() => {
      this.#requireFree(username);
      this.#requireCalm();
      const id = randomUUID();
      this.#database.insert('users', {
        id,
        account_id: this.#createAccountId(),
        username,
        password: hash,
        created_at: this.#clock().toISOString(),
      });
      this.#credits.grant(id, welcomePoints, { type: 'grant', source: `signup:${id}`, note: '新用户赠送' });
      return this.#signIn(id);
    });
  }

  /** `name` is the account ID or the account name. */
  async login(name: string, password: string): Promise<SignedIn> {
    const account = this.find(name);
    const who = account?.id ?? name;
    if (!this.#tries.mayTry(who)) throw new HttpError(429, tooManyTries);
    const isRight = await checkPassword(password, account?.password);
    if (!account || !isRight) throw new HttpError(401, '账号或密码不正确。');
    this.#tries.forget(who);
    return this.#signIn(account.id);
  }

  refresh(refreshToken: string): SignedIn {
    const refreshed = this.#sessions.refresh(refreshToken);
    if (!refreshed) throw new HttpError(401, '登录已过期，请重新登录。');
    return { ...refreshed.tokens, session: this.getProfile(refreshed.userId) };
  }

  rename(userId: string, name: string): SessionSummary {
    const username = normalizeName(name);
    return this.#database.transaction(() => {
      this.#requireFree(username, userId);
      this.#database.run('update users set username = ? where id = ?', [username, userId]);
      return this.getProfile(userId);
    });
  }

  getProfile(userId: string): SessionSummary {
    const profile = this.#database.row<SessionSummary>(
      'select id as userId, account_id as accountId, username, created_at as createdAt from users where id = ?',
      [userId],
    );
    if (!profile) throw new HttpError(401, '登录已过期，请重新登录。');
    return profile;
  }

  find(name: string): AccountRow | undefined {
    const key = name.trim().replace(/\s+/g, ' ').toLowerCase();
    return this.#database.row<AccountRow>('select id, password from users where account_id = ?1 or username = ?1', [
      key,
    ]);
  }

  /** No name may be another account's ID, or its owner could not sign in any more. */
  #requireFree(username: string, userId?: string): void {
    const owner = this.find(username);
    if (owner && owner.id !== userId) throw new HttpError(409, '该账户名称已被使用，请换一个名称。');
  }

  /** Somebody could make accounts for their welcome credits alone. */
  #requireCalm(): void {
    const since = new Date(this.#clock().getTime() - 3_600_000).toISOString();
    const recent = this.#database.rows('select 1 from users where created_at > ?', [since]).length;
    if (recent >= accountsPerHour) throw new HttpError(429, '刚刚注册的新账号过多，请一小时后再试。');
  }

  #createAccountId(): string {
    const letters = 'abcdefghijkmnpqrstuvwxyz23456789';
    let accountId: string;
    do {
      accountId = `tv${Array.from({ length: 8 }, () => letters[randomInt(letters.length)]).join('')}`;
    } while (this.find(accountId));
    return accountId;
  }

  #signIn(userId: string): SignedIn {
    return { ...this.#sessions.begin(userId), session: this.getProfile(userId) };
  }
}

function normalizeName(name: string): string {
  try {
    return normalizeAccountName(name.toLowerCase());
  } catch (error) {
    throw malformed(getErrorMessage(error));
  }
}
