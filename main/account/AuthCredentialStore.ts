import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { type Keychain, loadKeychain, type StringEncryption, systemEncryption } from '../../platform/index.ts';
import type { SavedAuthCredentials } from '../../shared/records/account.ts';
import { removeWhenFree } from '../../shared/node/whenFree.ts';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';
import {
  decodeLegacyReversibleCredential,
  normalizeSavedCredentials,
  normalizeUsername,
  parseSavedCredentials,
} from './savedCredentials.ts';
import type { SecretFacilities } from '../cloud/session/SecureBackendSessionStore.ts';

/** What the fallback file may hold; earlier versions left other shapes too. */
interface FallbackFile {
  version?: unknown;
  username?: unknown;
  /** The credentials, protected or (in older files) merely encoded. */
  value?: unknown;
}

const service = 'Lensmora';
const account = 'auth.savedCredentials';

/**
 * What the login form remembers. The password is written only where the system protects it: in the keychain, or
 * encrypted in a file; elsewhere the user name stands alone.
 */
export class AuthCredentialStore {
  readonly #keychain: Keychain | null;
  readonly #encryption: StringEncryption;
  readonly #fallbackPath: string;

  constructor(
    userDataPath: string,
    { keychain = loadKeychain(), encryption = systemEncryption() }: SecretFacilities = {},
  ) {
    this.#keychain = keychain;
    this.#encryption = encryption;
    this.#fallbackPath = join(userDataPath, 'auth-credentials.enc.json');
  }

  /** Brings older forms into the current one on the way. */
  async get(): Promise<SavedAuthCredentials | null> {
    if (!this.#keychain) return this.#getFromFile();
    const item = await this.#keychain.read(service, account);
    const credentials = item ? this.#decode(item) : null;
    if (!credentials) return this.#moveFileIntoKeychain();
    await this.#removeFallbackFile();
    return credentials;
  }

  async save(input: SavedAuthCredentials): Promise<void> {
    const credentials = normalizeSavedCredentials(input);
    if (!credentials) return this.clear();
    const json = JSON.stringify(credentials);
    if (this.#keychain) {
      const secret = this.#encryption.isAvailable() ? this.#encryption.encrypt(json) : Buffer.from(json);
      await this.#keychain.write(service, account, secret.toString('base64'));
      await this.#removeFallbackFile();
      return;
    }
    const { username, rememberPassword } = credentials;
    if (rememberPassword && this.#encryption.isAvailable()) {
      try {
        await this.#writeFallbackFile({ username, value: this.#encryption.encrypt(json).toString('base64') });
        return;
      } catch {
        // Forgetting the password is better than leaving an older one on the disk.
      }
    }
    await this.#writeFallbackFile({ username });
  }

  /** The file goes even when the keychain fails. */
  async clear(): Promise<void> {
    try {
      await this.#keychain?.delete(service, account);
    } finally {
      await this.#removeFallbackFile();
    }
  }

  async #moveFileIntoKeychain(): Promise<SavedAuthCredentials | null> {
    const file = await this.#readFallbackFile();
    if (!file) return null;
    const value = typeof file.value === 'string' ? file.value : '';
    const decoded = value ? this.#decode(value) : null;
    const username = normalizeUsername(file.username);
    const credentials = decoded ?? (username ? { username, rememberPassword: false } : null);
    const mayBeReadableLater = !decoded && value && file.version === 2 && !this.#encryption.isAvailable();
    if (mayBeReadableLater) return credentials;
    if (credentials) await this.save(credentials);
    else await this.#removeFallbackFile();
    return credentials;
  }

  async #getFromFile(): Promise<SavedAuthCredentials | null> {
    const file = await this.#readFallbackFile();
    if (!file) return null;
    if (this.#encryption.isAvailable() && typeof file.value === 'string') {
      const credentials = this.#decodeStoredCredential(file.value);
      if (credentials) {
        await this.#writeFallbackFile({ username: credentials.username, value: file.value }, file);
        return credentials;
      }
      const legacy = decodeLegacyReversibleCredential(file.value);
      if (legacy) {
        await this.save(legacy);
        return legacy;
      }
    }
    return this.#sanitizeUnprotectedFallback(file);
  }

  async #sanitizeUnprotectedFallback(file: FallbackFile): Promise<SavedAuthCredentials | null> {
    const legacy = typeof file.value === 'string' ? decodeLegacyReversibleCredential(file.value) : null;
    const username = normalizeUsername(file.username) || legacy?.username;
    if (!username) {
      await this.#removeFallbackFile();
      return null;
    }
    await this.#writeFallbackFile({ username }, file);
    return { username, rememberPassword: false };
  }

  #decode(text: string): SavedAuthCredentials | null {
    return this.#decodeStoredCredential(text) ?? decodeLegacyReversibleCredential(text);
  }

  /** While strings can't be encrypted, the keychain holds them merely encoded. */
  #decodeStoredCredential(text: string): SavedAuthCredentials | null {
    const bytes = Buffer.from(text, 'base64');
    try {
      return parseSavedCredentials(this.#encryption.isAvailable() ? this.#encryption.decrypt(bytes) : bytes.toString());
    } catch {
      return null;
    }
  }

  /** Null only when there is no file; a damaged one reads as empty, and is then removed. */
  async #readFallbackFile(): Promise<FallbackFile | null> {
    try {
      const content: unknown = JSON.parse(await readFile(this.#fallbackPath, 'utf8'));
      return typeof content === 'object' && content !== null && !Array.isArray(content) ? content : {};
    } catch (error) {
      return (error as NodeJS.ErrnoException).code === 'ENOENT' ? null : {};
    }
  }

  /** A file that already reads so is left alone. */
  async #writeFallbackFile(content: { username: string; value?: string }, current?: FallbackFile): Promise<void> {
    const file = { version: 2, ...content };
    if (isDeepStrictEqual(file, current)) return;
    await writeFileAtomically(this.#fallbackPath, JSON.stringify(file, null, 2), { mode: 0o600 });
  }

  async #removeFallbackFile(): Promise<void> {
    await removeWhenFree(this.#fallbackPath);
  }
}
