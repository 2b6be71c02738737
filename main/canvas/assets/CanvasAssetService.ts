/*
 * Keeps the canvases' picture files in folders under the user data path and writes exports to a
 * folder the user picks. Retouch pictures, repair tiles included, all pass through one
 * ProjectAssets, which names them by content, while queue images get a folder for each project. An
 * export settles its folder first, then checks or decodes the bytes, then writes to a unique path;
 * writeDataUrl replaces instead. Deleting a project clears queue images, retouch pictures and
 * thumbnail in turn, and in the first two spares paths that are still named.
 */
import { readdir, rm } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import type {
  CanvasBinaryExportRequest,
  CanvasExportResult,
  CanvasImageExportRequest,
  ManagedCanvasAsset,
  ManagedCanvasImageRequest,
  RepairTileBatch,
  SavedRepairTiles,
} from '../../../shared/records/canvas.ts';
import type { ImageMimeType } from '../../../shared/records/images.ts';
import { mapWithLimit, requireAll } from '../../../shared/mapWithLimit.ts';
import { isInsideFolder } from '../../../shared/node/isInsideFolder.ts';
import { type Clock, systemClock } from '../../../shared/node/systemClock.ts';
import { removeWhenFree } from '../../../shared/node/whenFree.ts';
import { writeFileAtomically } from '../../../shared/node/writeFileAtomically.ts';
import { archiveWorkflowResults, type WorkflowArchiveRequest } from './archiveWorkflowResults.ts';
import {
  queueImageFolder,
  renderFolder,
  requireSafeId,
  retouchFolder,
  toFileName,
  toPathSegment,
} from '../../files/canvasAssetNames.ts';
import {
  assertImageBytes,
  assertPsdBytes,
  decodeImageDataUrl,
  formatOfMimeType,
  normalizeFormat,
} from './encodedImages.ts';
import { MAX_ASSET_BYTES, ProjectAssets } from './ProjectAssets.ts';
import { type StagedQueueImage, stageQueueImage } from './stageQueueImage.ts';
import { sourceFolders } from '../../images/resolveManagedSourcePath.ts';
import { writeFileToUniqueExportPath } from '../../export/writeExportFile.ts';

/**
 * A gate only: the role affects neither the folder nor the name under which a picture is stored.
 */
const roles = new Set(['render', 'thumbnail', 'merged', 'history', 'ai-input', 'ai-reference', 'ai-mask', 'ai-result']);
/**
 * Added to a project id to name its thumbnail and cut off again to get the id back, so both uses
 * must share it.
 */
const thumbnailEnding = '-thumbnail.png';
/**
 * Tiles in one batch. The error text in saveRepairTiles spells out this number and the side
 * length, so change them together.
 */
const maximumTiles = 512;
const maximumTileSide = 512;
/** Each write waits for the disk. */
const tileWritesAtOnce = 8;

type FolderQuestion = (title: string, startFolder?: string) => Promise<string>;

/** The files of both canvases: product pictures of workflows, pictures of retouch projects, thumbnails and exports. */
export class CanvasAssetService {
  readonly #importFolder: string;
  readonly #inputFolder: string;
  readonly #retouchFolder: string;
  readonly #thumbnailFolder: string;
  readonly #renderFolder: string;
  readonly #projectAssets: ProjectAssets;
  readonly #showFolderDialog: FolderQuestion;
  readonly #clock: Clock;

  /** `showFolderDialog` answers the chosen folder, or "" for none. Without a dialog every export names its folder. */
  constructor(userDataPath: string, showFolderDialog: FolderQuestion = () => Promise.resolve(''), clock = systemClock) {
    this.#importFolder = join(userDataPath, sourceFolders.imports);
    this.#inputFolder = join(userDataPath, queueImageFolder);
    this.#retouchFolder = join(userDataPath, retouchFolder);
    this.#thumbnailFolder = join(userDataPath, 'canvas-thumbnails');
    this.#renderFolder = join(userDataPath, renderFolder);
    // One instance for the whole service: it remembers in memory which files were lately asked
    // for, and a clean-up must see what the saves have noted.
    this.#projectAssets = new ProjectAssets(this.#retouchFolder, clock.now);
    this.#showFolderDialog = showFolderDialog;
    this.#clock = clock;
  }

  // Workflows

  async stageQueueImage(projectId: string, originalPath: string): Promise<StagedQueueImage> {
    // A picture from the import folder is staged without a delay function; one from elsewhere gets
    // the clock's.
    const isImport = isInsideFolder(this.#importFolder, originalPath);
    const folder = join(this.#inputFolder, toPathSegment(projectId));
    return stageQueueImage(folder, originalPath, isImport ? undefined : this.#clock.delay);
  }

  archiveWorkflowResults(request: WorkflowArchiveRequest): Promise<string[]> {
    return archiveWorkflowResults(request);
  }

  // Pictures of retouch projects

  async saveRepairTiles({ projectId, layerId, tiles }: RepairTileBatch): Promise<SavedRepairTiles> {
    // Both ids are checked before a tile is looked at, so a bad one fails with nothing written.
    const project = requireSafeId(projectId, 'projectId');
    const layer = requireSafeId(layerId, 'layerId');
    if (!Array.isArray(tiles) || tiles.length < 1 || tiles.length > maximumTiles) {
      throw new Error('A repair tile batch must contain between 1 and 512 tiles.');
    }
    // The limit for a single asset holds here for the whole batch. Bytes of a wrong type count as
    // 0 in this sum and are refused later, when that tile is saved.
    const size = tiles.reduce((total, { bytes }) => total + (bytes instanceof Uint8Array ? bytes.length : 0), 0);
    if (size > MAX_ASSET_BYTES) throw new Error('Repair tile batch is too large.');
    // Tiles are handled as if in order: when the third of five is misplaced, the index is 2, the
    // first two are still saved, and then the call fails. With -1 the whole batch is saved.
    const firstMisplaced = tiles.findIndex((tile) => !isTilePlace(tile));
    const placed = firstMisplaced === -1 ? tiles : tiles.slice(0, firstMisplaced);
    const saved = await mapWithLimit(placed, tileWritesAtOnce, async ({ x, y, width, height, bytes, mimeType }) => {
      // Each tile becomes an ordinary asset of the project, so tiles with the same bytes and type
      // share one file and differ only in their place.
      const { imagePath, contentHash } = await this.saveManagedBytes(project, bytes, mimeType);
      return { x, y, width, height, imagePath, contentHash };
    });
    // Evaluated before the misplaced tile is reported, so an error that requireAll raises for an
    // earlier tile comes first.
    const answer = { layerId: layer, tiles: requireAll(saved) };
    if (firstMisplaced !== -1) {
      throw new Error('Repair tiles must use non-negative integer coordinates and be at most 512 x 512 pixels.');
    }
    return answer;
  }

  async saveManagedImage(request: ManagedCanvasImageRequest): Promise<ManagedCanvasAsset> {
    // purpose stands in for a missing role; with neither, the empty string fails the check of
    // roles below.
    const { role = request.purpose ?? '', bytes, mimeType, extension } = request;
    const projectId = requireSafeId(request.projectId, 'projectId');
    if (!roles.has(role)) throw new Error('A managed canvas image requires a valid role.');
    // The extension is optional but must agree when given: 'JPEG' with image/jpeg passes, since
    // both come down to 'jpg'.
    if (extension && normalizeFormat(extension) !== formatOfMimeType(mimeType)) {
      throw new Error('The image extension does not match its MIME type.');
    }
    return this.saveManagedBytes(projectId, bytes, mimeType);
  }

  /** The same picture is written once for each project. */
  saveManagedBytes(projectId: string, bytes: Uint8Array, mimeType: ImageMimeType): Promise<ManagedCanvasAsset> {
    return this.#projectAssets.save(projectId, bytes, mimeType);
  }

  isManagedAssetPath(projectId: string, path: string): boolean {
    return this.#projectAssets.has(projectId, path);
  }

  assertManagedAssetPath(projectId: string, path: string): Promise<void> {
    return this.#projectAssets.assertUsable(projectId, path);
  }

  deleteManagedAssets(projectId: string, paths: readonly string[]): Promise<void> {
    return this.#projectAssets.delete(projectId, paths);
  }

  /** Removes the files that no path names; new ones only with force. */
  cleanupProjectAssets(projectId: string, referencedPaths: readonly string[], force = false): Promise<void> {
    return this.#projectAssets.cleanUp(projectId, referencedPaths, force);
  }

  /** Removes everything of a deleted project but what others still name. */
  async deleteProjectAssets(
    projectId: string,
    thumbnailPath?: string,
    referencedPaths: readonly string[] = [],
  ): Promise<void> {
    // Each step is awaited, so a failure stops the later ones. The files removed up to then stay
    // removed.
    await this.#deleteQueueImages(projectId, referencedPaths);
    // Forced, because a deleted project has no record still to come that could name a fresh file.
    await this.cleanupProjectAssets(projectId, referencedPaths, true);
    // The path comes from the caller, so it is removed only if it lies directly in the thumbnail
    // folder; one in a subfolder or elsewhere is left alone.
    if (thumbnailPath && dirname(resolve(thumbnailPath)) === resolve(this.#thumbnailFolder)) {
      await removeWhenFree(thumbnailPath);
    }
  }

  /** Their ids, also those of projects that were deleted. */
  async listProjectsWithFiles(): Promise<Set<string>> {
    const folders = [this.#inputFolder, this.#retouchFolder, this.#thumbnailFolder];
    // A folder that cannot be read counts as empty, as on a first start when none of them exists
    // yet.
    const names = await Promise.all(folders.map((folder) => readdir(folder).catch(() => [])));
    // Folder names stay as they are, while 'p1-thumbnail.png' becomes 'p1'; the set then merges a
    // project found in several folders. Queue folders carry the id as toPathSegment writes it.
    return new Set(names.flat().map((name) => name.replace(thumbnailEnding, '')));
  }

  async #deleteQueueImages(projectId: string, referencedPaths: readonly string[]): Promise<void> {
    const folder = join(this.#inputFolder, toPathSegment(projectId));
    // Reduced to file names, since the listing below gives names and not paths. Paths outside this
    // project's queue folder do not keep it alive.
    const kept = referencedPaths.filter((path) => isInsideFolder(folder, path)).map((path) => basename(path));
    // With nothing to keep, the folder itself goes too. force makes a missing folder no error, and
    // maxRetries repeats the attempt while files are busy.
    if (kept.length === 0) return rm(folder, { recursive: true, force: true, maxRetries: 5 });
    for (const name of await readdir(folder).catch(() => [])) {
      if (!kept.includes(name)) await rm(join(folder, name), { recursive: true, force: true, maxRetries: 5 });
    }
  }

  // Thumbnails and the gallery

  async saveThumbnail(projectId: string, dataUrl?: string): Promise<string | undefined> {
    const name = basename(this.locateThumbnail(projectId));
    // Without a picture nothing is written and an earlier thumbnail stays. The fixed 'png' puts
    // back the ending that writeDataUrl cuts off, so the file keeps the ending that
    // locateThumbnail expects.
    return dataUrl ? this.writeDataUrl(dataUrl, this.#thumbnailFolder, name, 'png') : undefined;
  }

  locateThumbnail(projectId: string): string {
    return join(this.#thumbnailFolder, projectId + thumbnailEnding);
  }

  /**
   * Goes to the render folder without a question to the user, and under a unique name, so an
   * earlier render is not replaced.
   */
  saveRenderForGallery(title: string, dataUrl: string, format?: string): Promise<string> {
    return this.#exportDataUrl({ title, dataUrl, format }, this.#renderFolder, '个人图库');
  }

  /** Replaces an earlier file of that name. */
  async writeDataUrl(dataUrl: string, folder: string, fileName: string, expectedFormat?: string): Promise<string> {
    const { bytes, format } = decodeImageDataUrl(dataUrl);
    // Only the last ending is cut: 'a.b.jpg' leaves 'a.b', and then the expected format or,
    // without one, that of the data URL is added.
    const path = join(folder, `${toFileName(fileName.replace(/\.[a-z\d]+$/i, ''))}.${expectedFormat || format}`);
    await writeFileAtomically(path, bytes);
    return path;
  }

  // Exports into a folder of the user's choice

  async exportImage(request: CanvasImageExportRequest): Promise<CanvasExportResult> {
    // The folder comes first, so a cancelled dialog ends the export before the picture is decoded.
    const folder = await this.#chooseExportFolder(request.targetDir);
    return describeExport(await this.#exportDataUrl(request, folder, '自由画布'));
  }

  async exportBinaryImage(request: CanvasBinaryExportRequest): Promise<CanvasExportResult> {
    const { targetDir, startDir, mimeType, bytes, title } = request;
    const exportDirectory = await this.#chooseExportFolder(targetDir, startDir);
    const target = { exportDirectory, originalName: title || 'personal-canvas' };
    // Has to come before formatOfMimeType, which knows only PNG, JPEG and WebP and would throw for
    // a layered file.
    if (mimeType === 'image/vnd.adobe.photoshop') {
      assertPsdBytes(bytes);
      const psd = { ...target, templateName: '个人画布分层', extension: 'psd' };
      return describeExport(await writeFileToUniqueExportPath(bytes, psd));
    }
    const extension = formatOfMimeType(mimeType);
    // The format is required here: a missing one becomes '' and equals no extension. 'jpeg' is
    // taken as 'jpg'.
    if (normalizeFormat(request.format ?? '') !== extension) {
      throw new Error('The requested export format does not match the encoded image bytes.');
    }
    assertImageBytes(bytes, mimeType);
    const picture = { ...target, templateName: '个人画布', extension };
    return describeExport(await writeFileToUniqueExportPath(bytes, picture));
  }

  async #exportDataUrl(
    { title, dataUrl, format }: Pick<CanvasImageExportRequest, 'title' | 'dataUrl' | 'format'>,
    exportDirectory: string,
    templateName: string,
  ): Promise<string> {
    const payload = decodeImageDataUrl(dataUrl);
    // An empty title or format counts as not given, because || also skips ''.
    const originalName = title || 'free-canvas';
    const extension = format || payload.format;
    return writeFileToUniqueExportPath(payload.bytes, { exportDirectory, originalName, templateName, extension });
  }

  async #chooseExportFolder(targetDir = '', startDir?: string): Promise<string> {
    // A targetDir of blanks is trimmed to '' and leads to the dialog. If that answers '' as well,
    // as the default one does, the export counts as cancelled.
    const folder = targetDir.trim() || (await this.#showFolderDialog('选择自由画布导出文件夹', startDir));
    if (!folder) throw new Error('Export canceled.');
    return folder;
  }
}

/**
 * Places start at 0 and sides at 1, so 512 passes while 513, 0, 1.5 and NaN fail. A tile may lie
 * anywhere; only its size has an upper limit.
 */
function isTilePlace({ x, y, width, height }: RepairTileBatch['tiles'][number]): boolean {
  const isSide = (side: number): boolean => Number.isInteger(side) && side >= 1 && side <= maximumTileSide;
  return Number.isInteger(x) && x >= 0 && Number.isInteger(y) && y >= 0 && isSide(width) && isSide(height);
}

function describeExport(imagePath: string): CanvasExportResult {
  return { success: true, fileName: basename(imagePath), imagePath };
}
