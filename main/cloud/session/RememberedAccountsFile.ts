import { chmod, readFile } from 'node:fs/promises';
import type { SessionSummary } from '../../../shared/records/account.ts';
import { createSerialQueue } from '../../../shared/node/createSerialQueue.ts';
import { writeFileAtomically } from '../../../shared/node/writeFileAtomically.ts';

interface RememberedAccount extends SessionSummary {
  remembered: boolean;
  lastUsedAt: string;
}

const mode = 0o600;

/** The accounts that have signed in on this computer, the last used first. No secrets. */
export class RememberedAccountsFile {
  readonly #path: string;
  readonly #mutateCachedAccounts = createSerialQueue();

  constructor(path: string) {
    this.#path = path;
  }

  /** A file that is missing or damaged reads as an empty list. */
  async readCachedAccounts(): Promise<RememberedAccount[]> {
    await chmod(this.#path, mode).catch(() => undefined); // earlier versions let others read it
    try {
      const entries: unknown = JSON.parse(await readFile(this.#path, 'utf8'));
      return Array.isArray(entries) ? (entries as RememberedAccount[]) : [];
    } catch {
      return [];
    }
  }

  /** Puts the account first. `getProfile` is asked when its turn comes; when it throws, nothing is written. */
  async rememberAccount(getProfile: () => SessionSummary): Promise<void> {
    await this.#mutateCachedAccounts(async () => {
      const entries = await this.readCachedAccounts();
      const { userId, accountId, username, createdAt } = getProfile();
      const entry = { userId, accountId, username, createdAt, remembered: true, lastUsedAt: new Date().toISOString() };
      await this.#writeCachedAccounts([entry, ...entries.filter((other) => other.userId !== userId)]);
    });
  }

  async forgetAccount(userId: string): Promise<void> {
    await this.#mutateCachedAccounts(async () => {
      const entries = await this.readCachedAccounts();
      await this.#writeCachedAccounts(entries.filter((entry) => entry.userId !== userId));
    });
  }

  async #writeCachedAccounts(entries: RememberedAccount[]): Promise<void> {
    await writeFileAtomically(this.#path, JSON.stringify(entries, null, 2), { mode });
  }
}
