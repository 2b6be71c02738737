import { randomUUID } from 'node:crypto';
import type { Clock } from '../Clock.ts';
import { nameConflictCopy } from '../../shared/nameConflictCopy.ts';
import { HttpError, notFound } from '../http/HttpError.ts';
import type { Database } from '../storage/Database.ts';
import { type FileStore, sha256 } from '../storage/FileStore.ts';
import type { LibraryAssets } from './LibraryAssets.ts';
import { dropFiles, listFileRoles, toPayloadText } from './payloadText.ts';

export interface ItemInput {
  kind: string;
  title: string;
  mediaType: string;
  sourceEntityId: string;
  /** The revision that the sender knows; 0 for a new item. */
  expectedRevision: number;
  payload: unknown;
  assetIds: string[];
}

interface ItemRow {
  id: string;
  user_id: string;
  kind: string;
  title: string;
  media_type: string;
  source_entity_id: string;
  conflict_of_id: string | null;
  revision: number;
  payload_file: string;
  payload_sha256: string;
  asset_ids: string;
  deleted_at: string | null;
  updated_at: string;
  seq: number;
}

const newItem = { revision: 0, conflict_of_id: null, deleted_at: null };

/**
 * The works of each user in the cloud. Every change gives its item the user's next change number, and the feed lists
 * the items by it. Payloads lie in files of their own, because the database is always written as a whole.
 */
export class Library {
  readonly #database: Database;
  readonly #files: FileStore;
  readonly #assets: LibraryAssets;
  readonly #clock: Clock;

  constructor(database: Database, files: FileStore, assets: LibraryAssets, clock: Clock) {
    this.#database = database;
    this.#files = files;
    this.#assets = assets;
    this.#clock = clock;
  }

  listChanges(userId: string, cursor: number, limit: number) {
    const rows = this.#database.rows<ItemRow>(
      'select * from items where user_id = ? and seq > ? order by seq limit ?',
      [userId, cursor, limit + 1],
    );
    const page = rows.slice(0, limit);
    return {
      items: page.filter((row) => this.#hasPayload(row)).map((row) => this.#describe(row)),
      // After a backup was restored, apps may be ahead: they would miss what comes next.
      nextCursor: String(page.at(-1)?.seq ?? Math.min(cursor, this.#newestChange(userId))),
      hasMore: rows.length > limit,
    };
  }

  /** When somebody else has changed the item meanwhile, it stays, and the sender's version becomes a copy beside it. */
  async put(userId: string, id: string, input: ItemInput) {
    const { text, assetIds, stored } = this.#checkFiles(userId, input);
    const payload = await this.#writePayload(text);
    const content = {
      ...payload,
      kind: input.kind,
      title: input.title,
      media_type: input.mediaType,
      source_entity_id: input.sourceEntityId,
      asset_ids: JSON.stringify(assetIds),
    };
    return this.#change(userId, id, payload.payload_file, (known) => {
      if (!known)
        return { item: this.#store({ ...newItem, ...content, user_id: userId, id }, stored), conflict: false };
      // A put that is sent again because its answer was lost looks like this.
      const isSame = known.title === content.title && known.payload_sha256 === content.payload_sha256;
      if (isSame) return { item: this.#describe(known, stored), conflict: false };
      if (known.revision === input.expectedRevision) {
        return { item: this.#store({ ...known, ...content }, stored), conflict: false };
      }
      const copyId = randomUUID();
      const copy = {
        ...newItem,
        ...content,
        user_id: userId,
        id: copyId,
        conflict_of_id: id,
        title: nameConflictCopy(input.title),
        source_entity_id: `${known.conflict_of_id ? id : known.source_entity_id}:conflict:${copyId}`,
        asset_ids: JSON.stringify(assetIds.map((assetId) => this.#assets.copy(assetId))),
      };
      return { item: this.#store(copy, stored), conflict: true, current: this.#describe(known) };
    });
  }

  /** Moves the item into the recycle bin of the cloud, or out of it. */
  setTrashed(userId: string, id: string, isTrashed: boolean) {
    return this.#database.transaction(() => {
      const known = this.#find(userId, id);
      if (!known) throw notFound();
      if ((known.deleted_at !== null) === isTrashed) return this.#describe(known);
      return this.#store({ ...known, deleted_at: isTrashed ? this.#clock().toISOString() : null });
    });
  }

  /**
   * Deletes the item's files for good. What is left stays in the feed, so that other devices drop the item too. Items
   * that the library has never seen count as purged: the app names jobs by ids that may not have come here.
   */
  async purge(userId: string, id: string): Promise<void> {
    const item = this.#find(userId, id);
    if (!item) return;
    const text = dropFiles(this.#files.readNow(item.payload_file).toString(), () => true);
    const payload = await this.#writePayload(text);
    await this.#change(userId, id, payload.payload_file, (known) => {
      if (!known) return;
      this.#assets.giveUp(JSON.parse(known.asset_ids) as string[]);
      const deleted_at = known.deleted_at ?? this.#clock().toISOString();
      this.#store({ ...known, ...payload, asset_ids: '[]', deleted_at });
    });
  }

  /** The file of a single picture of an item, by its asset's id or its digest, whichever is known. */
  findPicture(userId: string, itemId: string, assetId?: string, digest?: string): string | undefined {
    return this.#find(userId, itemId) && this.#assets.find(userId, assetId, digest)?.id;
  }

  async purgePicture(userId: string, assetId: string): Promise<void> {
    const unused = this.#database.transaction(() => {
      this.#assets.giveUp([assetId]);
      return this.#assets.purgeGivenUp(userId);
    });
    await this.#free(unused);
  }

  /**
   * Every file that the payload names must be there, or no other device could ever take the item over. Those deleted
   * for good, which the sender may not know yet, are left out.
   */
  #checkFiles(userId: string, { payload, assetIds }: ItemInput) {
    const assets = assetIds.map((id) => this.#assets.get(userId, id));
    const purged = assets.filter(({ status }) => status === 'purged');
    const present = assets.filter(({ status }) => status === 'ready' || status === 'given-up');
    const text = dropFiles(toPayloadText(payload), (role) => purged.some((asset) => asset.role === role));
    if (listFileRoles(text).some((role) => !present.some((asset) => asset.role === role))) {
      throw new HttpError(422, '作品文件尚未全部上传，请稍后重试。');
    }
    const stored: unknown = purged.length > 0 ? JSON.parse(text) : payload;
    return { text, stored, assetIds: present.map(({ id }) => id) };
  }

  async #writePayload(text: string): Promise<Pick<ItemRow, 'payload_file' | 'payload_sha256'>> {
    const id = randomUUID();
    await this.#files.write(id, Buffer.from(text));
    return { payload_file: id, payload_sha256: sha256(text) };
  }

  /** Runs the change as one transaction, and removes the files that nothing needs after it. */
  async #change<Result>(
    userId: string,
    id: string,
    newFile: string,
    change: (known: ItemRow | undefined) => Result,
  ): Promise<Result> {
    const unused: string[] = [];
    const result = this.#database.transaction(() => {
      const known = this.#find(userId, id);
      const answer = change(known);
      const payloads = [newFile, ...(known ? [known.payload_file] : [])];
      unused.push(...payloads.filter((file) => !this.#isPayload(file)), ...this.#assets.purgeGivenUp(userId));
      return answer;
    });
    await this.#free(unused);
    return result;
  }

  /** Files go only when the change that makes them superfluous can't be lost any more. */
  async #free(files: string[]): Promise<void> {
    await this.#database.saved();
    await this.#files.remove(files);
  }

  /** A database from a backup also names files that have gone since. The apps send such items again. */
  #hasPayload(row: ItemRow): boolean {
    return this.#files.has(row.payload_file);
  }

  #isPayload(file: string): boolean {
    return this.#database.row('select 1 from items where payload_file = ?', [file]) !== undefined;
  }

  #find(userId: string, id: string): ItemRow | undefined {
    const row = this.#database.row<ItemRow>('select * from items where user_id = ? and id = ?', [userId, id]);
    return row && this.#hasPayload(row) ? row : undefined;
  }

  #newestChange(userId: string): number {
    return (
      this.#database.row<{ seq: number }>('select max(seq) as seq from items where user_id = ?', [userId])?.seq ?? 0
    );
  }

  #store(item: Omit<ItemRow, 'seq' | 'updated_at'>, payload?: unknown) {
    const row: ItemRow = {
      ...item,
      revision: item.revision + 1,
      // After a backup was restored, apps have passed numbers that are free again.
      seq: Math.max(this.#newestChange(item.user_id) + 1, this.#clock().getTime()),
      updated_at: this.#clock().toISOString(),
    };
    this.#database.insert('items', { ...row }, 'replace');
    return this.#describe(row, payload);
  }

  /** Reading a large payload again takes seconds: whoever has it hands it on. */
  #describe(row: ItemRow, payload?: unknown) {
    const assetIds = JSON.parse(row.asset_ids) as string[];
    return {
      id: row.id,
      kind: row.kind,
      title: row.title,
      mediaType: row.media_type,
      sourceEntityId: row.source_entity_id,
      conflictOfId: row.conflict_of_id ?? undefined,
      revision: row.revision,
      // Read at once: a moment later the item may have another payload.
      payload: payload ?? (JSON.parse(this.#files.readNow(row.payload_file).toString()) as unknown),
      assets: assetIds.map((id) => this.#assets.describe(row.user_id, id)),
      deletedAt: row.deleted_at ?? undefined,
      updatedAt: row.updated_at,
    };
  }
}
