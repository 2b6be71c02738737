/*
 * Fetches a newer release into a folder within the installed app and leaves the swap to a separate
 * process. The calls belong in the order `checkForUpdates`, `downloadUpdate`, `quitAndInstall`:
 * the check stores the release whose signature was verified, the download fills the `new` folder
 * from its file list, and the started program moves that folder's entries into place. Files come
 * over the network only when neither `new` nor the installed version has them with the right hash.
 * Progress and results go out as events, while a failure rejects the promise of the call.
 */
import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { copyFile, mkdir, readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { limitPieces } from '../cloud/joinPieces.ts';
import { fileExists } from '../../shared/node/fileExists.ts';
import { hashFileIfPresent } from '../../shared/node/hashFileIfPresent.ts';
import { isInsideFolder } from '../../shared/node/isInsideFolder.ts';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';
import type { UpdateClient } from './AppUpdateService.ts';
import { fetchFromFeed, readNewestRelease, type Release, type ReleaseFeed, type ReleaseFile } from './releaseFeed.ts';
import { updateFolders } from './replaceInstalledFiles.ts';

interface FileUpdateOptions {
  feed: ReleaseFeed;
  installFolder: string;
  currentVersion: string;
  quit: () => void;
}

const countBytes = (files: ReleaseFile[]): number => files.reduce((sum, { size }) => sum + size, 0);

/** Renews an installed app file by file: what has not changed is taken from the installed version. */
export class FileUpdateClient extends EventEmitter implements UpdateClient {
  autoDownload = false;
  autoInstallOnAppQuit = false;
  disableDifferentialDownload = false;
  disableWebInstaller = true;
  logger: UpdateClient['logger'] = null;
  readonly #options: FileUpdateOptions;
  #release: Release | null = null;

  constructor(options: FileUpdateOptions) {
    super();
    this.#options = options;
  }

  async checkForUpdates(): Promise<void> {
    const { feed, currentVersion, installFolder } = this.#options;
    this.emit('checking-for-update');
    const { all, replaced } = updateFolders(installFolder);
    const remove = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 10 });
    await remove(replaced); // an earlier update could not remove the program that it ran as
    const release = await readNewestRelease(feed);
    // Numeric comparison ranks 1.10.0 above 1.9.0, since 10 > 9; as plain text it would rank
    // below, because "1" sorts before "9".
    const isNewer = release.version.localeCompare(currentVersion, 'en', { numeric: true }) > 0;
    // Without a newer release a leftover download has no use. With one it stays, so that
    // `downloadUpdate` can reuse its files.
    if (!isNewer) await remove(all);
    this.#release = isNewer ? release : null;
    this.emit(isNewer ? 'update-available' : 'update-not-available', { version: release.version });
  }

  /** Puts what will take the place of the installed version together beside it. */
  async downloadUpdate(): Promise<void> {
    const release = this.#release;
    if (!release) throw new Error('There is no newer release.');
    const { installFolder } = this.#options;
    const { fresh } = updateFolders(installFolder);
    const missing: ReleaseFile[] = [];
    // This has to come before the loop: it deletes whatever differs from the release, and so the
    // loop may take mere existence in `fresh` as proof of the right content.
    await keepReleasedFiles(fresh, release);
    for (const file of release.files) {
      const path = join(fresh, file.path);
      // `join` resolves `..`, so a path such as `../x` would end up beside `new` instead of in it.
      if (!isInsideFolder(fresh, path)) throw new Error(`The release names a file outside the app: ${file.path}`);
      if (await fileExists(path)) continue;
      const installed = join(installFolder, file.path);
      if ((await hashFileIfPresent(installed)) !== file.sha256) missing.push(file);
      // A folder is replaced as a whole; the programs beside it stay where they are.
      else if (file.path.includes('/')) {
        await mkdir(dirname(path), { recursive: true });
        await copyFile(installed, path);
      }
    }
    const [full, total] = [countBytes(release.files), countBytes(missing)];
    this.logger?.info(`Full: ${full} bytes, To download: ${total} bytes (${Math.ceil((total / full) * 100)}%)`);

    const report = this.#createProgressReport(total);
    for (const file of missing) await this.#download(file, join(fresh, file.path), report);
    this.emit('update-downloaded', { version: release.version });
  }

  /** The new version takes the old one's place once this process has ended. */
  quitAndInstall(): void {
    const { installFolder, quit } = this.#options;
    const program = join(import.meta.dirname, 'installUpdate.js');
    const options = { cwd: installFolder, detached: true, stdio: 'ignore' } as const;
    // The helper gets this process's id and polls it until it has gone, then renames the files.
    // Being detached and without shared streams, it can outlive the app, and `unref` keeps it from
    // holding the app open.
    spawn(process.execPath, [program, String(process.pid), installFolder], options).unref();
    quit();
  }

  /** Takes the bytes as they arrive, and tells every full percent. */
  #createProgressReport(total: number): (byteCount: number) => void {
    const started = Date.now();
    let [transferred, shownPercent] = [0, 0];
    return (byteCount) => {
      transferred += byteCount;
      // The count runs across all files of one download. With a total of 1000 bytes and chunks of
      // 4, the first two stay at 0 percent and are silent; the third makes 12 bytes and reports 1
      // percent.
      const percent = Math.floor((transferred / total) * 100);
      if (percent === shownPercent) return;
      shownPercent = percent;
      const bytesPerSecond = (transferred * 1000) / Math.max(1, Date.now() - started);
      this.emit('download-progress', { percent, transferred, total, bytesPerSecond });
    };
  }

  async #download(file: ReleaseFile, target: string, report: (byteCount: number) => void): Promise<void> {
    const { path, size, sha256 } = file;
    const { body } = await fetchFromFeed(this.#options.feed.url, `files/${sha256}`);
    const createDamageError = (): Error => new Error(`${path} did not arrive as it was released.`);
    const chunks = limitPieces(body as unknown as AsyncIterable<Uint8Array>, size, createDamageError);
    await writeFileAtomically(target, countChunks(chunks, report));
    // A file that fails here stops the download. If it is still in `fresh` at the next attempt,
    // `keepReleasedFiles` removes it because of its hash, while the files finished before it are
    // kept.
    if ((await hashFileIfPresent(target)) !== sha256) throw createDamageError();
  }
}

/** Of an earlier download, which broke off or was not installed, all that the release has too. */
async function keepReleasedFiles(folder: string, { files }: Release): Promise<void> {
  const hashes = new Map(files.map(({ path, sha256 }) => [join(folder, path), sha256]));
  // Before the first download the folder does not exist, which counts as empty.
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    const path = join(entry.parentPath, entry.name);
    if (entry.isFile() && hashes.get(path) !== (await hashFileIfPresent(path))) await rm(path);
  }
}

async function* countChunks(
  chunks: AsyncIterable<Uint8Array>,
  report: (byteCount: number) => void,
): AsyncGenerator<Uint8Array> {
  for await (const chunk of chunks) {
    report(chunk.length);
    yield chunk;
  }
}
