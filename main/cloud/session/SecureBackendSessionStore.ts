/*
 * Persists one signed-in session as encrypted JSON in base64, either in the keychain or in a file
 * in the user data folder. Saving checks the session, encrypts it and writes it; reading runs the
 * same steps backwards, so stored text that can't be decrypted or parsed, or isn't a whole
 * session, comes out as null. The value is encrypted before it reaches the keychain too, so both
 * homes depend on the encryption being available. Reading, saving and clearing also remove the
 * plaintext file.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type Keychain, loadKeychain, type StringEncryption, systemEncryption } from '../../../platform/index.ts';
import { removeWhenFree } from '../../../shared/node/whenFree.ts';
import { writeFileAtomically } from '../../../shared/node/writeFileAtomically.ts';
import type { BackendSessionStore, StoredBackendSession } from './StoredBackendSession.ts';

export interface SecretFacilities {
  /** Null: work without one. */
  keychain?: Keychain | null;
  encryption?: StringEncryption;
}

const service = 'Lensmora';
const account = 'auth.backendSession';

/**
 * Keeps the session where the system protects it: in the keychain, or without one in an encrypted file. Where strings
 * can't be encrypted, nothing is kept.
 */
export class SecureBackendSessionStore implements BackendSessionStore {
  readonly #keychain: Keychain | null;
  readonly #encryption: StringEncryption;
  readonly #encryptedPath: string;
  /** Earlier versions kept the session there in the clear. */
  readonly #legacyPath: string;

  constructor(
    userDataPath: string,
    { keychain = loadKeychain(), encryption = systemEncryption() }: SecretFacilities = {},
  ) {
    // The default stands in only for undefined: an explicit null arrives here and selects the
    // encrypted file.
    this.#keychain = keychain;
    this.#encryption = encryption;
    this.#encryptedPath = join(userDataPath, 'backend-session.enc.json');
    this.#legacyPath = join(userDataPath, 'backend-session.json');
  }

  async get(): Promise<StoredBackendSession | null> {
    await this.removeLegacyPlaintext();
    if (!this.#encryption.isAvailable()) return null;
    if (!this.#keychain) return this.#decodeSession(await this.#readEncryptedFile());
    const session = this.#decodeSession(await this.#keychain.read(service, account));
    // Only a session that decoded from the keychain makes the file redundant, so the file stays
    // while the keychain yields nothing usable.
    if (session) await removeWhenFree(this.#encryptedPath);
    return session;
  }

  async save(session: StoredBackendSession): Promise<void> {
    // A session that can't be stored still clears the stored one, so that an older session doesn't
    // come back with the next get().
    if (!normalizeStoredSession(session) || !this.#encryption.isAvailable()) return this.clear();
    const value = this.#encryption.encrypt(JSON.stringify(session)).toString('base64');
    if (this.#keychain) {
      // The keychain must take the value before the file goes: if the write throws, the file's
      // copy is still there.
      await this.#keychain.write(service, account, value);
      await removeWhenFree(this.#encryptedPath);
    } else {
      // #readEncryptedFile accepts this version number alone, so the two must change together.
      const content = JSON.stringify({ version: 1, value }, null, 2);
      await writeFileAtomically(this.#encryptedPath, content, { mode: 0o600 });
    }
    await this.removeLegacyPlaintext();
  }

  /** The files go even when the keychain fails. */
  async clear(): Promise<void> {
    try {
      // A keychain error still reaches the caller, but only after the removals below have run.
      await this.#keychain?.delete(service, account);
    } finally {
      await Promise.all([removeWhenFree(this.#encryptedPath), this.removeLegacyPlaintext()]);
    }
  }

  async removeLegacyPlaintext(): Promise<void> {
    await removeWhenFree(this.#legacyPath);
  }

  async #readEncryptedFile(): Promise<string | null> {
    try {
      // A missing file, broken JSON and a bare JSON null, which can't be destructured, all end in
      // the catch.
      const { version, value } = JSON.parse(await readFile(this.#encryptedPath, 'utf8')) as Record<string, unknown>;
      return version === 1 && typeof value === 'string' ? value : null;
    } catch {
      return null;
    }
  }

  #decodeSession(value: string | null): StoredBackendSession | null {
    if (!value) return null;
    try {
      return normalizeStoredSession(JSON.parse(this.#encryption.decrypt(Buffer.from(value, 'base64'))));
    } catch {
      return null;
    }
  }
}

/** The value itself when it is a whole session. */
function normalizeStoredSession(value: unknown): StoredBackendSession | null {
  // Null turns into an empty object, which fails the checks below instead of throwing.
  const session = (value ?? {}) as Partial<StoredBackendSession>;
  // An empty refreshToken passes, since only its type is checked, but userId and accountId must
  // not be empty. Expiries need only be readable dates: one that has long passed still counts as
  // whole.
  const isWhole =
    typeof session.token === 'string' &&
    typeof session.refreshToken === 'string' &&
    isDate(session.accessTokenExpiresAt) &&
    isDate(session.refreshTokenExpiresAt) &&
    Boolean(session.session?.userId && session.session.accountId);
  return isWhole ? (session as StoredBackendSession) : null;
}

function isDate(value: unknown): boolean {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value));
}
