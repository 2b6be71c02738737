/*
 * Turns text into authenticated bytes and back with AES-256-GCM. The key is read from the keychain
 * at first use, or made and stored there, and then kept in memory for as long as the returned
 * object lives.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { loadKeyring } from './loadKeychain.ts';

export interface StringEncryption {
  isAvailable(): boolean;
  encrypt(text: string): Buffer;
  decrypt(bytes: Buffer): string;
}

const algorithm = 'aes-256-gcm';
const nonceLength = 12;
const tagLength = 16;

function readOrCreateKey(): Buffer {
  const item = loadKeyring().openItemNow('Lensmora', 'encryptionKey');
  const stored = item.getPassword();
  if (stored) return Buffer.from(stored, 'base64');
  // Stored before it is used: when the keychain refuses, this throws and nothing gets encrypted
  // with a key that would be lost.
  const key = randomBytes(32);
  item.setPassword(key.toString('base64'));
  return key;
}

/**
 * Encrypts with a key that the system's keychain keeps; available only where there is one.
 * The bytes are nonce, tag and encrypted text.
 */
export function systemEncryption(): StringEncryption {
  let key: Buffer | undefined;
  // A failure leaves `key` unset, so the next call tries the keychain again.
  const getKey = () => (key ??= readOrCreateKey());
  return {
    isAvailable() {
      try {
        return getKey().length === 32;
      } catch {
        return false;
      }
    },
    encrypt(text) {
      // GCM must not see the same nonce twice under one key.
      const nonce = randomBytes(nonceLength);
      const cipher = createCipheriv(algorithm, getKey(), nonce);
      const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), encrypted]);
    },
    decrypt(bytes) {
      // 12 + 16: the text starts at byte 28.
      const textStart = nonceLength + tagLength;
      const decipher = createDecipheriv(algorithm, getKey(), bytes.subarray(0, nonceLength), {
        authTagLength: tagLength,
      });
      decipher.setAuthTag(bytes.subarray(nonceLength, textStart));
      // `final` throws when the tag does not fit the key, nonce and text.
      return Buffer.concat([decipher.update(bytes.subarray(textStart)), decipher.final()]).toString('utf8');
    },
  };
}
