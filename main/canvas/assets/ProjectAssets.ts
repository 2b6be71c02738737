/*
 * Stores retouch pictures under the SHA-256 of their bytes in an assets folder for each project,
 * and removes those that no record names. Saving and cleaning up may overlap, so a file counts as
 * in use for five minutes after it was written or last asked for. The file's own date covers the
 * first case and a map in memory the second. Both use comparable paths as keys, and that must stay
 * so for a lookup to find its entry.
 */
import { createHash } from 'node:crypto';
import { readdir, rm, stat } from 'node:fs/promises';
import { extname, join, resolve } from 'node:path';
import { MEBIBYTE } from '../../../shared/imageFileValidation.ts';
import type { ManagedCanvasAsset } from '../../../shared/records/canvas.ts';
import type { ImageMimeType } from '../../../shared/records/images.ts';
import { fileExists } from '../../../shared/node/fileExists.ts';
import { hasErrorCode } from '../../../shared/node/hasErrorCode.ts';
import { isInsideFolder } from '../../../shared/node/isInsideFolder.ts';
import { resolveComparablePath } from '../../../shared/node/resolveComparablePath.ts';
import type { Clock } from '../../../shared/node/systemClock.ts';
import { removeWhenFree } from '../../../shared/node/whenFree.ts';
import { writeFileAtomically } from '../../../shared/node/writeFileAtomically.ts';
import { requireSafeId } from '../../files/canvasAssetNames.ts';
import { assertImageBytes, formatOfMimeType } from './encodedImages.ts';

/**
 * For one picture, and also for the summed bytes of a batch of repair tiles.
 */
export const MAX_ASSET_BYTES = 256 * MEBIBYTE;
/**
 * The three endings that formatOfMimeType gives, so stored names always fit; '.jpeg' is not among
 * them.
 */
const extensions = new Set(['.png', '.jpg', '.webp']);
/** How long a new file may wait for a record that names it. */
const grace = 5 * 60 * 1000;

/** The pictures of retouch projects, each stored once in its project under the name of its content. */
export class ProjectAssets {
  readonly #root: string;
  readonly #now: Clock['now'];
  /** When files that were there already were last asked for: they keep their old date. */
  readonly #uses = new Map<string, number>();

  constructor(root: string, now: Clock['now']) {
    this.#root = root;
    this.#now = now;
  }

  async save(projectId: string, bytes: Uint8Array, mimeType: ImageMimeType): Promise<ManagedCanvasAsset> {
    // Checked before hashing, so a stored name never carries an ending that contradicts its
    // content.
    assertImageBytes(bytes, mimeType);
    if (bytes.length > MAX_ASSET_BYTES) throw new Error('Managed canvas image is too large.');
    const contentHash = createHash('sha256').update(bytes).digest('hex');
    const name = `${contentHash}.${formatOfMimeType(mimeType)}`;
    const imagePath = join(this.#folderOf(projectId), 'assets', name);
    // Before looking: a clean-up must not remove the file between this and its use.
    this.#uses.set(resolveComparablePath(imagePath), this.#now());
    if (!(await fileExists(imagePath))) {
      // The write gives the file a fresh date, which protects it by itself, so the map only needs
      // files that were there already.
      this.#uses.delete(resolveComparablePath(imagePath));
      // Mode 0o600 leaves reading and writing to the owner alone, where the system has such modes.
      await writeFileAtomically(imagePath, bytes, { mode: 0o600 }).catch(async (error: unknown) => {
        if (!(await fileExists(imagePath))) throw error; // Somebody else has stored the same picture.
      });
    }
    return { imagePath, contentHash, mimeType, sizeBytes: bytes.length };
  }

  has(projectId: string, path: string): boolean {
    return isInsideFolder(this.#folderOf(projectId), path);
  }

  /**
   * Place and ending are judged from the path alone, before the disk is touched. A missing file is
   * then reported by stat itself, an empty or oversized one here.
   */
  async assertUsable(projectId: string, path: string): Promise<void> {
    if (!this.has(projectId, path)) throw new Error('Canvas asset is outside the managed project directory.');
    if (!extensions.has(extname(path).toLowerCase())) throw new Error('Unsupported managed canvas asset.');
    const file = await stat(path);
    if (!file.isFile() || file.size < 1 || file.size > MAX_ASSET_BYTES) {
      throw new Error('Managed canvas asset is missing or invalid.');
    }
  }

  async delete(projectId: string, paths: readonly string[]): Promise<void> {
    // Paths outside the project are passed over without an error. Resolving before the set is
    // built makes two spellings of one path a single removal.
    const own = paths.filter((path) => this.has(projectId, path)).map((path) => resolve(path));
    for (const path of new Set(own)) await removeWhenFree(path);
  }

  /** Removes what nothing names. Without force, new files stay: the record that names them may still be to come. */
  async cleanUp(projectId: string, referencedPaths: readonly string[], force: boolean): Promise<void> {
    const folder = this.#folderOf(projectId);
    const own = referencedPaths.filter((path) => isInsideFolder(folder, path));
    // Takes the whole project folder, not just assets. One named file is enough to go through them
    // one by one instead.
    if (force && own.length === 0) return rm(folder, { recursive: true, force: true, maxRetries: 5 });
    const referenced = new Set(own.map((path) => resolveComparablePath(path)));
    const assets = join(folder, 'assets');
    // No assets folder means nothing to clean. Other read errors are passed on, so a failed
    // listing does not look like a finished clean-up.
    const names = await readdir(assets).catch((error: unknown) => {
      if (hasErrorCode(error, 'ENOENT')) return [];
      throw error;
    });
    for (const name of names) {
      const path = join(assets, name);
      // A named file is kept without asking the disk, and with force its age is not asked at all.
      const isKept = referenced.has(resolveComparablePath(path)) || (!force && (await this.#isInUse(path)));
      if (!isKept) await removeWhenFree(path);
    }
    // An entry older than the grace period can no longer protect its file. Dropping those of all
    // projects here keeps the map from growing without end.
    for (const [path, time] of this.#uses) if (time < this.#now() - grace) this.#uses.delete(path);
  }

  async #isInUse(path: string): Promise<boolean> {
    // A file whose date cannot be read counts as changed at Infinity, so it is in use and stays.
    const changedAt = await stat(path).then(
      ({ mtimeMs }) => mtimeMs,
      () => Infinity,
    );
    // The later of the two times decides: a picture written last week but asked for two minutes
    // ago is still within the five minutes and stays. Without an entry, 0 leaves the date to
    // decide.
    const usedAt = Math.max(changedAt, this.#uses.get(resolveComparablePath(path)) ?? 0);
    return usedAt >= this.#now() - grace;
  }

  #folderOf(projectId: string): string {
    // The id is checked each time a path is built from it, before it can become part of one.
    return join(this.#root, requireSafeId(projectId, 'projectId'));
  }
}
