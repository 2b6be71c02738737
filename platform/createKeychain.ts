import { randomUUID } from 'node:crypto';

/** One secret by service and account. */
export interface Keychain {
  read(service: string, account: string): Promise<string | null>;
  write(service: string, account: string, secret: string): Promise<void>;
  delete(service: string, account: string): Promise<void>;
}

/** An entry of the system's keychain. */
interface KeychainItem {
  getSecret(): Promise<ArrayLike<number> | null>;
  setSecret(bytes: Uint8Array): Promise<void>;
  deleteCredential(): Promise<unknown>;
}

/** Windows takes 2,560 bytes in one item. */
const itemLimit = 2500;
const splitMark = 'split-secret';

/** The accounts that hold the parts, when an item's text says that its secret is split. */
function listParts(account: string, head: string): string[] {
  const [mark, id, count] = head.split(':');
  return mark === splitMark ? Array.from({ length: Number(count) }, (_, index) => `${account}.${id}.${index}`) : [];
}

/** A keychain whose secrets may be longer than one item: such a one lies in parts, which its own item names. */
export function createKeychain(openItem: (service: string, account: string) => KeychainItem): Keychain {
  const readItem = async (service: string, account: string): Promise<Buffer | null> => {
    const bytes = await openItem(service, account).getSecret();
    return bytes && Buffer.from(bytes);
  };

  const deleteParts = async (service: string, account: string, head: Buffer | null): Promise<void> => {
    for (const part of listParts(account, head?.toString() ?? '')) await openItem(service, part).deleteCredential();
  };

  return {
    async read(service, account) {
      const head = await readItem(service, account);
      if (!head) return null;
      const names = listParts(account, head.toString());
      if (!names.length) return head.toString();
      const parts = await Promise.all(names.map((name) => readItem(service, name)));
      return Buffer.concat(parts.filter((part) => part !== null)).toString();
    },

    async write(service, account, secret) {
      const before = await readItem(service, account);
      let head = Buffer.from(secret);
      if (head.length > itemLimit) {
        const bytes = head;
        // New parts get new names, so that a write that breaks off leaves the old secret whole.
        head = Buffer.from([splitMark, randomUUID(), Math.ceil(bytes.length / itemLimit)].join(':'));
        for (const [index, part] of listParts(account, head.toString()).entries()) {
          await openItem(service, part).setSecret(bytes.subarray(index * itemLimit, (index + 1) * itemLimit));
        }
      }
      await openItem(service, account).setSecret(head);
      await deleteParts(service, account, before);
    },

    async delete(service, account) {
      const head = await readItem(service, account);
      if (!head) return;
      await openItem(service, account).deleteCredential();
      await deleteParts(service, account, head);
    },
  };
}
