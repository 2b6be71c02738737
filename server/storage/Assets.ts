/*
 * Takes in files from users and hands out addresses for them, with a database row for each asset
 * and its bytes in the file store. An upload has three steps: announcing inserts a pending row and
 * returns a signed address and a token, the bytes then arrive at that address, and completing
 * marks the row ready. Files that come inside a request skip these steps and are ready at once.
 * The signature of an address stands in for the user, so receiving and downloading check it
 * instead of an owner.
 */
import { createHash, randomUUID } from 'node:crypto';
import { access } from 'node:fs/promises';
import type { Clock } from '../Clock.ts';
import { HttpError, malformed, notFound } from '../http/HttpError.ts';
import type { Signer } from './createSigner.ts';
import type { Database } from './Database.ts';
import { type FileStore, sha256 } from './FileStore.ts';

export interface AssetDetails {
  purpose: 'input' | 'library' | 'avatar';
  role: string;
  mimeType: string;
  originalName: string;
  sizeBytes: number;
  /**
   * In lower-case hex, because it is compared as text with the digest of the received bytes.
   */
  sha256: string;
}

/**
 * A row as `select *` returns it, hence the column names. The table also has `purpose` and
 * `created_at`, which this type leaves out.
 */
export interface AssetRow {
  id: string;
  user_id: string;
  /** The name of its file, which copies of the asset share. */
  file: string;
  role: string;
  mime_type: string;
  original_name: string;
  size_bytes: number;
  sha256: string;
  /** "given-up" is still there for those who show it, but is to go. */
  status: 'pending' | 'ready' | 'given-up' | 'purged';
}

/**
 * Fifteen minutes in milliseconds, for uploads and downloads alike.
 */
const addressLifetime = 15 * 60_000;

/** Files that users send. Each is announced with its size and digest, sent to an address of its own and completed. */
export class Assets {
  readonly #database: Database;
  readonly #files: FileStore;
  readonly #signer: Signer;
  readonly #clock: Clock;
  /**
   * A function, because the port and with it the address are known only once the server listens,
   * after this has been created.
   */
  readonly #getBaseUrl: () => string;

  constructor(database: Database, files: FileStore, signer: Signer, clock: Clock, getBaseUrl: () => string) {
    this.#database = database;
    this.#files = files;
    this.#signer = signer;
    this.#clock = clock;
    this.#getBaseUrl = getBaseUrl;
  }

  /**
   * The token signs other words than the address does, so neither can be used in place of the
   * other.
   */
  announce(userId: string, details: AssetDetails) {
    const id = this.#insert(userId, details, 'pending');
    return {
      uploadUrl: this.#createAddress('PUT', id),
      headers: { 'content-type': details.mimeType },
      assetId: id,
      uploadToken: this.#signer.sign(`complete ${id}`),
    };
  }

  /** Takes the bytes of an announced asset; sending them twice is fine. */
  async receive(id: string, query: URLSearchParams, body: AsyncIterable<Uint8Array>): Promise<void> {
    // Comes before the lookup, so that an address without a valid signature gets the same 403
    // whether or not the asset exists.
    this.#checkAddress('PUT', id, query);
    const asset = this.#require(id);
    await this.#files.write(asset.file, verify(body, asset));
  }

  async complete(userId: string, id: string, uploadToken: string): Promise<AssetRow> {
    const asset = this.get(userId, id);
    if (!this.#signer.verify(`complete ${id}`, uploadToken)) throw notFound();
    // The row does not tell whether the bytes have arrived; only the file in the store does.
    await access(this.#files.path(asset.file)).catch(() => {
      throw malformed('文件尚未上传完成，请重新上传。');
    });
    // Moves only a pending row on. A repeated call changes nothing, and a row that was given up or
    // purged keeps its status.
    this.#database.run("update assets set status = 'ready' where id = ? and status = 'pending'", [id]);
    return { ...asset, status: 'ready' };
  }

  /** Keeps a file that came inside a request. */
  async store(userId: string, bytes: Buffer, details: Omit<AssetDetails, 'sizeBytes' | 'sha256'>): Promise<string> {
    const file = randomUUID();
    // The file goes first, so that a failed write leaves no row that points to nothing.
    await this.#files.write(file, bytes);
    return this.#insert(userId, { ...details, sizeBytes: bytes.length, sha256: sha256(bytes) }, 'ready', file);
  }

  get(userId: string, id: string): AssetRow {
    const asset = this.#require(id);
    // Another user's asset is answered like a missing one, which does not reveal that it exists.
    if (asset.user_id !== userId) throw notFound();
    return asset;
  }

  /**
   * Signs the id without looking it up, so whether the user may see the asset must be settled
   * before the call.
   */
  createDownloadAddress(id: string): string {
    return this.#createAddress('GET', id);
  }

  findForDownload(id: string, query: URLSearchParams): AssetRow {
    this.#checkAddress('GET', id, query);
    return this.#require(id);
  }

  /**
   * A new asset has the same id as its file. `store` passes the name in because it has already
   * written the file under it.
   */
  #insert(userId: string, details: AssetDetails, status: AssetRow['status'], file: string = randomUUID()): string {
    this.#database.insert('assets', {
      id: file,
      user_id: userId,
      purpose: details.purpose,
      file,
      role: details.role,
      mime_type: details.mimeType,
      original_name: details.originalName,
      size_bytes: details.sizeBytes,
      sha256: details.sha256,
      status,
      created_at: this.#clock().toISOString(),
    });
    return file;
  }

  #require(id: string): AssetRow {
    const asset = this.#database.row<AssetRow>('select * from assets where id = ?', [id]);
    if (!asset) throw notFound();
    return asset;
  }

  #createAddress(method: string, id: string): string {
    // The end stands readable in the address and is part of the signed text, so changing it spoils
    // the signature. At a clock of 1,000,000 it is 1,900,000.
    const expires = String(this.#clock().getTime() + addressLifetime);
    const signature = this.#signer.sign(`${method} ${id} ${expires}`);
    return `${this.#getBaseUrl()}/files/${id}?${new URLSearchParams({ expires, signature }).toString()}`;
  }

  /**
   * The method is signed too, so a download address cannot be used to upload.
   */
  #checkAddress(method: string, id: string, query: URLSearchParams): void {
    const expires = query.get('expires') ?? '';
    const isSigned = this.#signer.verify(`${method} ${id} ${expires}`, query.get('signature') ?? '');
    if (!isSigned || Number(expires) < this.#clock().getTime()) throw new HttpError(403, '文件地址已经失效，请重试。');
  }
}

/** Hands the bytes on and fails at the end unless they are those announced, so that no wrong file is ever kept. */
async function* verify(body: AsyncIterable<Uint8Array>, asset: AssetRow): AsyncIterable<Uint8Array> {
  const hash = createHash('sha256');
  let length = 0;
  for await (const chunk of body) {
    length += chunk.length;
    // Stops reading as soon as too much has come. With 100 bytes announced and two chunks of 60,
    // the second is neither hashed nor passed on, and the length of 120 then fails the check
    // below.
    if (length > asset.size_bytes) break;
    hash.update(chunk);
    yield chunk;
  }
  if (length !== asset.size_bytes || hash.digest('hex') !== asset.sha256) {
    throw malformed('上传的文件不完整，请重新上传。');
  }
}
