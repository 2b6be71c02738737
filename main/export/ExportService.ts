/*
 * Exports images, image archives, videos and edited pictures into a folder that the request names
 * or the user picks. Images and videos take the same path: absent works are sorted out first, then
 * the rest are written one by one, and what was written or skipped is gathered into one response.
 * An archive sorts its works the same way but is built in memory and written as a single file. A
 * null path from a writer means that the file was skipped over its name, which becomes a warning,
 * or success: false for an edited picture.
 */
import { basename, extname, parse } from 'node:path';
import { isNameless, stripExtension } from '../../shared/fileNames.ts';
import { isLocalOnlyPath, readLocalOnlyName } from '../../shared/localOnlyPaths.ts';
import type {
  ExportImagesRequest,
  ExportImagesZipRequest,
  ExportResponse,
  ExportVideosRequest,
  ImageExportEntry,
  SaveEditedImageRequest,
  SaveEditedImageResult,
} from '../../shared/records/library.ts';
import { buildArchiveName, makeUniqueArchiveName } from './archiveFileNames.ts';
import { convertImage } from './convertImage.ts';
import { createStoredZipArchive } from './createStoredZipArchive.ts';
import { copyFileToConfiguredExportPath, writeFileToConfiguredExportPath } from './writeExportFile.ts';

type FileQuestion = (path: string) => Promise<boolean>;

/**
 * The batch exports return this as a warning, while saveEditedImage throws it.
 */
const canceled = 'Export canceled.';

/** Writes the user's works into a folder of their choice. Nothing there is ever overwritten. */
export class ExportService {
  readonly #showFolderDialog: (title: string) => Promise<string>;
  readonly #hasWork: FileQuestion;
  readonly #findName: (path: string) => string;

  /**
   * `showFolderDialog` answers the chosen folder, or "" for none. Without a dialog every request names its folder. What
   * `hasWork` misses is left out; without it a missing file ends the export. `findName` knows what a work shows, of
   * which its file's own name may not tell.
   */
  constructor(
    showFolderDialog: (title: string) => Promise<string> = () => Promise.resolve(''),
    hasWork: FileQuestion = () => Promise.resolve(true),
    findName: (path: string) => string = (path) => path,
  ) {
    this.#showFolderDialog = showFolderDialog;
    this.#hasWork = hasWork;
    this.#findName = findName;
  }

  async exportImages(request: ExportImagesRequest): Promise<ExportResponse> {
    const exportDirectory = await this.#selectExportFolder(request.targetDir);
    if (!exportDirectory) return createExportResponse([], [canceled]);
    // A filled `images` wins over `imagePaths`. With neither, the list is empty and the response
    // reports no success and no warnings.
    const images: ImageExportEntry[] = request.images?.length
      ? request.images
      : (request.imagePaths ?? []).map((imagePath) => ({ imagePath }));
    return this.#exportEach(images, describeImage, async ({ imagePath, originalName, templateName }, identity) => {
      const isNamed = originalName && !isNameless(stripExtension(originalName));
      // The request's own name comes first, unless it says nothing once its extension is off. Then
      // comes the name the work is known by, and last the file's own.
      const sourceName = isNamed ? originalName : parse(this.#findName(imagePath)).name || parse(imagePath).name;
      // An image that can't be converted throws here and ends the batch; files written before it
      // stay in the folder.
      const path = await writeFileToConfiguredExportPath(await convertImage(imagePath, request.format), {
        exportDirectory,
        originalName: sourceName,
        templateName: templateName || inferTemplateName(imagePath),
        extension: request.format,
        filePreferences: request.filePreferences,
        identity,
      });
      return { path, sourceName };
    });
  }

  async exportImagesZip({
    targetDir,
    images,
    archiveName,
    filePreferences,
  }: ExportImagesZipRequest): Promise<ExportResponse> {
    const exportDirectory = await this.#selectExportFolder(targetDir);
    if (!exportDirectory) return createExportResponse([], [canceled]);
    if (images.length === 0) return createExportResponse([], ['没有可导出的图片。']);
    const { present, warnings } = await leaveOutAbsent(images, describeImage, this.#hasWork);
    // Reached when every image stayed on another computer, or some did and the rest are gone. If
    // all are gone, leaveOutAbsent has already thrown.
    if (present.length === 0) return createExportResponse([], warnings);
    // Shared by all entries, so that equal names are told apart: two images called "cup.png"
    // become "cup.png" and "cup_2.png".
    const usedNames = new Set<string>();
    const archive = await createStoredZipArchive(
      present.map((image, index) => ({
        sourcePath: image.imagePath,
        archiveName: makeUniqueArchiveName(buildArchiveName(image, index + 1), usedNames),
      })),
    );
    // Nothing is written until the whole archive has been built, so an unreadable image leaves no
    // partial archive behind.
    const path = await writeFileToConfiguredExportPath(archive, {
      exportDirectory,
      originalName: archiveName || '历史作品',
      templateName: '批量导出',
      extension: 'zip',
      filePreferences,
    });
    return path ? createExportResponse([path], warnings) : createExportResponse([], ['已跳过同名压缩包。']);
  }

  async exportVideos({ targetDir, videoPaths, filePreferences }: ExportVideosRequest): Promise<ExportResponse> {
    const exportDirectory = await this.#selectExportFolder(targetDir);
    if (!exportDirectory) return createExportResponse([], [canceled]);
    return this.#exportEach(videoPaths, describeVideo, async (videoPath, identity) => {
      // The numbered name steps in only when #findName gives no name; the third video present
      // would then be "视频-3".
      const sourceName = parse(this.#findName(videoPath)).name || `视频-${identity.sequence}`;
      const path = await copyFileToConfiguredExportPath(videoPath, {
        exportDirectory,
        originalName: sourceName,
        templateName: '视频导出',
        extension: extname(videoPath) || 'mp4',
        filePreferences,
        identity,
      });
      return { path, sourceName };
    });
  }

  /** Fails where the other exports only warn: the page holds work that would be lost. */
  async saveEditedImage(request: SaveEditedImageRequest): Promise<SaveEditedImageResult> {
    const exportDirectory = await this.#selectExportFolder(request.targetDir);
    if (!exportDirectory) throw new Error(canceled);
    // Without a match the empty array leaves both parts undefined, and the check below throws. The
    // type is matched in either case, so "JPEG" passes here and ends up as the extension "jpg".
    const [, type, payload] = /^data:image\/(png|jpe?g|webp);base64,(.+)$/i.exec(request.dataUrl) ?? [];
    if (!type || !payload) throw new Error('Unsupported edited image payload.');
    const path = await writeFileToConfiguredExportPath(Buffer.from(payload, 'base64'), {
      exportDirectory,
      originalName: request.originalName || request.fileName || 'product-shot',
      templateName: request.templateName || '编辑结果',
      extension: type.toLowerCase().replace('jpeg', 'jpg'),
      filePreferences: request.filePreferences,
    });
    // A skipped name doesn't throw, so the caller must look at `success` before treating the edit
    // as saved.
    return path
      ? { success: true, fileName: basename(path), imagePath: path }
      : { success: false, fileName: '', imagePath: '' };
  }

  /** One after another, all with the same time in their names and numbered by their place. */
  async #exportEach<Item>(
    items: readonly Item[],
    describe: (item: Item) => ExportedWork,
    exportItem: (
      item: Item,
      identity: { now: Date; sequence: number },
    ) => Promise<{ path: string | null; sourceName: string }>,
  ): Promise<ExportResponse> {
    // Taken once, before the loop, so a slow batch doesn't spread over several times.
    const now = new Date();
    const paths: string[] = [];
    const { present, warnings } = await leaveOutAbsent(items, describe, this.#hasWork);
    // Places are counted among the works present: if the second of three is missing, the third
    // gets sequence 2. Each export is awaited before the next begins, which keeps files and
    // warnings in the order of the items.
    for (const [index, item] of present.entries()) {
      const { path, sourceName } = await exportItem(item, { now, sequence: index + 1 });
      if (path) paths.push(path);
      else warnings.push(`已跳过同名文件：${sourceName}`);
    }
    return createExportResponse(paths, warnings);
  }

  async #selectExportFolder(targetDir: string | undefined): Promise<string> {
    // A targetDir of blanks counts as none and brings up the dialog.
    return targetDir?.trim() || this.#showFolderDialog('选择导出文件夹');
  }
}

interface ExportedWork {
  path: string;
  /** As the user knows it. */
  name: string;
}

/**
 * Names the image in the warning about a missing file: originalName "cup" and templateName "white"
 * give "cup_white", and with neither the file name serves.
 */
const describeImage = ({ imagePath: path, originalName, templateName }: ImageExportEntry): ExportedWork => ({
  path,
  name: [originalName, templateName].filter(Boolean).join('_') || basename(path),
});
const describeVideo = (path: string): ExportedWork => ({ path, name: basename(path) });

/** Works whose files are gone, or stayed on another computer, must not hold up the others. */
async function leaveOutAbsent<Item>(
  items: readonly Item[],
  describe: (item: Item) => ExportedWork,
  hasWork: FileQuestion,
): Promise<{ present: Item[]; warnings: string[] }> {
  const present: Item[] = [];
  const elsewhere: string[] = [];
  const gone: string[] = [];
  for (const item of items) {
    const { path, name } = describe(item);
    // Asked first, so that hasWork is never called with a local-only path; the name to show is
    // read from that path itself.
    if (isLocalOnlyPath(path)) elsewhere.push(readLocalOnlyName(path));
    else if (await hasWork(path)) present.push(item);
    else gone.push(name);
  }
  // Throws only when every item is gone. Three gone out of three throw, but two gone and one
  // elsewhere return an empty `present` with three warnings. An empty list passes through without
  // an error.
  if (gone.length > 0 && gone.length === items.length) throw new Error('文件已不在这台电脑上，无法导出。');
  return {
    present,
    warnings: [
      ...elsewhere.map((name) => `文件在另一台电脑上，未导出：${name}`),
      ...gone.map((name) => `文件已不在这台电脑上，未导出：${name}`),
    ],
  };
}

/**
 * One written file is enough for success, so a partly failed batch reports success along with its
 * warnings.
 */
export function createExportResponse(paths: string[], warnings: string[]): ExportResponse {
  return {
    success: paths.length > 0,
    exportedFiles: paths.map((fullPath) => ({ fileName: basename(fullPath), fullPath })),
    exportedPaths: paths,
    warnings,
  };
}

/** Generated images are numbered: "white-3" was made by the template "white". */
export function inferTemplateName(imagePath: string): string {
  const { name } = parse(imagePath);
  // Only the last number goes: "white-3" gives "white", and "white-3-2" gives "white-3". A name
  // without such a number stays the same, and "-3" leaves nothing; both get the general name
  // below.
  const template = name.replace(/[-_]\d+$/, '');
  return template && template !== name ? template : '图片导出';
}
