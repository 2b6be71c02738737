import { randomBytes, randomUUID } from 'node:crypto';
import type { Clock } from '../Clock.ts';
import type { Database } from '../storage/Database.ts';
import type { Signer } from '../storage/createSigner.ts';

export interface SessionTokens {
  token: string;
  refreshToken: string;
  accessTokenExpiresAt: string;
  refreshTokenExpiresAt: string;
}

interface TokenRow {
  user_id: string;
  session_id: string;
  generation: number;
}

const hour = 3_600_000;
const accessLifetime = 12 * hour;
const refreshLifetime = 90 * 24 * hour;
/** A request that began just before the stated end may take this long, and must not lose its paid answer. */
const accessGrace = 3 * 60_000;

/** The tokens of every sign-in. Each refresh gives a new generation of them; only their signatures are stored. */
export class Sessions {
  readonly #database: Database;
  readonly #signer: Signer;
  readonly #clock: Clock;

  constructor(database: Database, signer: Signer, clock: Clock) {
    this.#database = database;
    this.#signer = signer;
    this.#clock = clock;
  }

  begin(userId: string): SessionTokens {
    return this.#issue(userId, randomUUID(), 1);
  }

  /** Access tokens only run out; a refresh ends none of them. */
  authenticate(accessToken: string): string | undefined {
    const token = this.#find(accessToken, 'access');
    if (token) this.#retireRefreshTokens(token);
    return token?.user_id;
  }

  /**
   * The refresh token used here stays good until one of the new tokens has been used: the answer may be lost on its
   * way, and the app would be signed out.
   */
  refresh(refreshToken: string): { userId: string; tokens: SessionTokens } | undefined {
    const token = this.#find(refreshToken, 'refresh');
    if (!token) return undefined;
    return this.#database.transaction(() => {
      this.#retireRefreshTokens(token);
      const newest = this.#database.row<{ generation: number }>(
        'select max(generation) as generation from tokens where session_id = ?',
        [token.session_id],
      );
      const generation = (newest?.generation ?? token.generation) + 1;
      return { userId: token.user_id, tokens: this.#issue(token.user_id, token.session_id, generation) };
    });
  }

  #find(token: string, kind: 'access' | 'refresh'): TokenRow | undefined {
    const now = this.#clock().getTime() - (kind === 'access' ? accessGrace : 0);
    return this.#database.row<TokenRow>('select * from tokens where hash = ? and kind = ? and expires_at > ?', [
      this.#signer.sign(token),
      kind,
      now,
    ]);
  }

  #retireRefreshTokens({ session_id, generation }: TokenRow): void {
    this.#database.run("delete from tokens where session_id = ? and generation < ? and kind = 'refresh'", [
      session_id,
      generation,
    ]);
  }

  #issue(userId: string, sessionId: string, generation: number): SessionTokens {
    const now = this.#clock().getTime();
    this.#database.run('delete from tokens where expires_at < ?', [now - accessGrace]);
    const create = (kind: 'access' | 'refresh', expiresAt: number): string => {
      const token = randomBytes(32).toString('base64url');
      this.#database.insert('tokens', {
        hash: this.#signer.sign(token),
        user_id: userId,
        session_id: sessionId,
        kind,
        generation,
        expires_at: expiresAt,
      });
      return token;
    };
    return {
      token: create('access', now + accessLifetime),
      refreshToken: create('refresh', now + refreshLifetime),
      accessTokenExpiresAt: new Date(now + accessLifetime).toISOString(),
      refreshTokenExpiresAt: new Date(now + refreshLifetime).toISOString(),
    };
  }
}
