/*
 * Runs the keychain on a map in place of the system's store. The map refuses items above 2560
 * bytes, so a long secret only gets through in parts.
 */
import { expect, test } from 'vitest';
import { createKeychain } from '../../../platform/createKeychain.ts';

test('keeps a secret that is longer than one item, and leaves no parts of it behind', async () => {
  const items = new Map<string, Uint8Array>();
  const keychain = createKeychain((_service, account) => ({
    getSecret: async () => items.get(account) ?? null,
    setSecret: async (bytes) => {
      if (bytes.length > 2560) throw new Error('The item is too long.');
      items.set(account, Uint8Array.from(bytes));
    },
    deleteCredential: async () => items.delete(account),
  }));
  // These 3200 characters take 9600 bytes in UTF-8 and 6400 in UTF-16, too many for one item
  // either way.
  const long = '会话令牌'.repeat(800);

  await keychain.write('app', 'session', 'short');
  expect(await keychain.read('app', 'session')).toBe('short');
  await keychain.write('app', 'session', long);
  expect(await keychain.read('app', 'session')).toBe(long);
  await keychain.write('app', 'session', 'short again');
  // A short value needs just the item named after the account, so the extra parts of the long one
  // must be gone.
  expect([...items.keys()]).toEqual(['session']);
  await keychain.write('app', 'session', long);
  await keychain.delete('app', 'session');
  expect(items.size).toBe(0);
  expect(await keychain.read('app', 'session')).toBe(null);
});
