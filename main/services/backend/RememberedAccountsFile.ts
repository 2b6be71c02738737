import { readFile } from 'node:fs/promises';
import type { SessionSummary } from '../../../shared/records/account.ts';
import { createSerialQueue } from '../../utils/createSerialQueue.ts';
import { writeFileAtomically } from '../../utils/writeFileAtomically.ts';

interface RememberedAccountEntry extends SessionSummary {
  remembered: boolean;
  lastUsedAt: string;
}

/** The accounts that have signed in on this computer, the last used first. No secrets. */
export class RememberedAccountsFile {
  readonly #path: string;
  readonly #mutate = createSerialQueue();

  constructor(path: string) {
    this.#path = path;
  }

  /** A file that is missing or damaged reads as an empty list. */
  async read(): Promise<RememberedAccountEntry[]> {
    try {
      const entries: unknown = JSON.parse(await readFile(this.#path, 'utf8'));
      return Array.isArray(entries) ? (entries as RememberedAccountEntry[]) : [];
    } catch {
      return [];
    }
  }

  /** Puts the account first. `getProfile` is asked when its turn comes; when it throws, nothing is written. */
  async remember(getProfile: () => SessionSummary): Promise<void> {
    await this.#mutate(async () => {
      const entries = await this.read();
      const { userId, accountId, username, createdAt } = getProfile();
      const entry = { userId, accountId, username, createdAt, remembered: true, lastUsedAt: new Date().toISOString() };
      await this.#write([entry, ...entries.filter((other) => other.userId !== userId)]);
    });
  }

  async forget(userId: string): Promise<void> {
    await this.#mutate(async () => {
      const entries = await this.read();
      await this.#write(entries.filter((entry) => entry.userId !== userId));
    });
  }

  async #write(entries: RememberedAccountEntry[]): Promise<void> {
    await writeFileAtomically(this.#path, JSON.stringify(entries, null, 2));
  }
}
