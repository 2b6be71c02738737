import { randomUUID } from 'node:crypto';
import type { Assets, AssetRow } from '../storage/Assets.ts';
import type { Database } from '../storage/Database.ts';

/** The files of library items. A conflict copy has assets of its own, which share the files of the first ones. */
export class LibraryAssets {
  readonly #database: Database;
  readonly #assets: Assets;

  constructor(database: Database, assets: Assets) {
    this.#database = database;
    this.#assets = assets;
  }

  get(userId: string, id: string): AssetRow {
    return this.#assets.get(userId, id);
  }

  describe(userId: string, id: string) {
    const { role, sha256, status } = this.get(userId, id);
    return { id, role, sha256, status: status === 'given-up' ? 'ready' : status };
  }

  copy(id: string): string {
    const copyId = randomUUID();
    this.#database.run(
      `insert into assets select ?, user_id, purpose, file, role, mime_type, original_name, size_bytes, sha256, status,
        created_at from assets where id = ?`,
      [copyId, id],
    );
    return copyId;
  }

  /** The asset of a single result, by whichever of the two is known. */
  find(userId: string, id: string | undefined, sha256: string | undefined): AssetRow | undefined {
    return this.#database.row<AssetRow>(
      `select * from assets where user_id = ? and purpose = 'library' and status = 'ready' and (id = ? or sha256 = ?)
      order by id = ? desc`,
      [userId, id, sha256, id],
    );
  }

  /** The user wants these deleted for good. Those that an item still shows go when it no longer does. */
  giveUp(ids: string[]): void {
    for (const id of ids) this.#database.run("update assets set status = 'given-up' where id = ?", [id]);
  }

  /** Answers the files that can be removed. */
  purgeGivenUp(userId: string): string[] {
    const purged = this.#database.rows<AssetRow>(
      `select * from assets where user_id = ?1 and status = 'given-up' and id not in
        (select value from items, json_each(items.asset_ids) where items.user_id = ?1)`,
      [userId],
    );
    for (const { id } of purged) this.#database.run("update assets set status = 'purged' where id = ?", [id]);
    const isUsed = (file: string): boolean =>
      this.#database.row("select 1 from assets where file = ? and status != 'purged'", [file]) !== undefined;
    return purged.map(({ file }) => file).filter((file) => !isUsed(file));
  }
}
