import { detectImageMimeType } from '../../shared/imageFileValidation.ts';
import type { AccountAvatarPreset, AccountAvatarProfile } from '../../shared/records/account.ts';
import type { Clock } from '../Clock.ts';
import { HttpError, notFound } from '../http/HttpError.ts';
import type { Assets, AssetRow } from '../storage/Assets.ts';
import type { Database } from '../storage/Database.ts';
import type { FileStore } from '../storage/FileStore.ts';

interface AvatarRow {
  avatar_revision: number;
  avatar_preset: AccountAvatarPreset;
  avatar_asset: string | null;
  avatar_updated_at: string | null;
}

/** The app refuses to read a larger one back. */
const pictureLimit = 147_456;

/** Each change needs the revision that the sender last saw, so that two pages never overwrite each other. */
export class Avatars {
  readonly #database: Database;
  readonly #assets: Assets;
  readonly #files: FileStore;
  readonly #clock: Clock;

  constructor(database: Database, assets: Assets, files: FileStore, clock: Clock) {
    this.#database = database;
    this.#assets = assets;
    this.#files = files;
    this.#clock = clock;
  }

  getProfile(userId: string): AccountAvatarProfile {
    const { avatar_revision: revision, avatar_preset: preset, avatar_updated_at: updatedAt } = this.#read(userId);
    const picture = this.#findPicture(userId);
    return {
      userId,
      revision,
      preset,
      updatedAt,
      asset: picture && {
        id: picture.id,
        mimeType: picture.mime_type as 'image/png',
        sizeBytes: picture.size_bytes,
        sha256: picture.sha256,
      },
      contentPath: picture && `/api/me/avatar/bytes?revision=${revision}`,
    };
  }

  async setPicture(userId: string, expectedRevision: number, picture: File): Promise<AccountAvatarProfile> {
    if (picture.size > pictureLimit) throw new HttpError(413, '头像图片过大，请压缩后重试。');
    const bytes = Buffer.from(await picture.arrayBuffer());
    if (detectImageMimeType(bytes) !== picture.type) throw new HttpError(415, '头像图片格式不受支持，请重新选择。');
    const details = { purpose: 'avatar', role: 'avatar', mimeType: picture.type, originalName: picture.name } as const;
    return this.setPreset(userId, expectedRevision, 'custom', await this.#assets.store(userId, bytes, details));
  }

  setPreset(
    userId: string,
    expectedRevision: number,
    preset: AccountAvatarPreset,
    assetId: string | null = null,
  ): AccountAvatarProfile {
    const changed = this.#database.run(
      `update users set avatar_preset = ?, avatar_asset = ?, avatar_updated_at = ?, avatar_revision = ? + 1
      where id = ? and avatar_revision = ?`,
      [preset, assetId, this.#clock().toISOString(), expectedRevision, userId, expectedRevision],
    );
    if (changed === 0) throw new HttpError(409, '头像已在其他页面更新，请刷新后重新选择。');
    return this.getProfile(userId);
  }

  /** The path and type of the picture of this revision. */
  getPicture(userId: string, revision: string | null): { path: string; mimeType: string } {
    const picture = this.#findPicture(userId);
    if (!picture || revision !== String(this.#read(userId).avatar_revision)) throw notFound();
    return { path: this.#files.path(picture.file), mimeType: picture.mime_type };
  }

  #findPicture(userId: string): AssetRow | null {
    const { avatar_asset: assetId } = this.#read(userId);
    return assetId === null ? null : this.#assets.get(userId, assetId);
  }

  #read(userId: string): AvatarRow {
    const row = this.#database.row<AvatarRow>('select * from users where id = ?', [userId]);
    if (!row) throw notFound();
    return row;
  }
}
