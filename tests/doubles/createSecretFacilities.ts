/*
 * Holds secrets in memory in place of the system's keychain and string encryption. The stores and
 * a mutable `state` are handed out together, so a test can look into `items` or switch a failure
 * on at any time.
 */
import type { Keychain, StringEncryption } from '../../platform/index.ts';

/** A keychain and an encryption in memory. The "encryption" only turns the bits, yet refuses foreign bytes. */
export function createSecretFacilities() {
  const items = new Map<string, string>();
  // Read afresh at every call: a flag set after creation counts from the next call on.
  const state = { isEncryptionAvailable: true, isKeychainBroken: false };
  const refuseWhenBroken = (): void => {
    if (state.isKeychainBroken) throw new Error('keychain locked');
  };
  const keychain: Keychain = {
    read: async (service, account) => {
      refuseWhenBroken();
      return items.get(`${service}/${account}`) ?? null;
    },
    write: async (service, account, secret) => {
      refuseWhenBroken();
      items.set(`${service}/${account}`, secret);
    },
    delete: async (service, account) => {
      refuseWhenBroken();
      items.delete(`${service}/${account}`);
    },
  };
  const encryption: StringEncryption = {
    isAvailable: () => state.isEncryptionAvailable,
    encrypt: (text) => turnBits(Buffer.from(`sealed:${text}`)),
    decrypt: (bytes) => {
      const text = turnBits(bytes).toString();
      if (!text.startsWith('sealed:')) throw new Error('foreign bytes');
      return text.slice('sealed:'.length);
    },
  };
  return { items, state, keychain, encryption };
}

function turnBits(bytes: Buffer): Buffer {
  // XOR with 0xff is its own inverse, so one function serves both ways: 0x73 becomes 0x8c, and
  // 0x8c becomes 0x73 again.
  return Buffer.from(bytes.map((byte) => byte ^ 0xff));
}
