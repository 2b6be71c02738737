/*
 * Copies a chosen picture into the app's folder and describes the copy for the page. The file is
 * read and checked first, then measured and previewed from the bytes in memory, and only then
 * stored, so the hash, size and preview belong to the very bytes that are written.
 */
import { createHash } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { extensionForImageMimeType } from '../../shared/imageFileValidation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import { fitFileName } from '../../shared/node/fitFileName.ts';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import { createPreviewDataUrl, readImageSize } from '../../shared/node/imageCodec.ts';
import { withoutImportTime } from '../../shared/withoutImportTime.ts';
import { readValidatedImageFile } from './readValidatedImageFile.ts';

/** Takes product photos into the library's own folder; what the user picked is never touched again. */
export class ImageService {
  readonly #folder: string;

  constructor(userDataPath: string) {
    this.#folder = join(userDataPath, 'source-images');
  }

  async importImage(originalPath: string): Promise<ImportedImage> {
    await mkdir(this.#folder, { recursive: true });
    const { bytes, mimeType } = await readValidatedImageFile(originalPath, '所选图片');
    const [dimensions, previewDataUrl] = await Promise.all([readImageSize(bytes), createPreviewDataUrl(bytes)]).catch(
      (error: unknown) => {
        throw new Error('无法读取所选图片，请确认文件未损坏后重试。', { cause: error });
      },
    );
    // Reached only when size and preview could be made: a picture that can't be decoded leaves no
    // file behind.
    return {
      sourceImagePath: await this.#store(originalPath, extensionForImageMimeType(mimeType), bytes),
      originalPath,
      contentHash: createHash('sha256').update(bytes).digest('hex'),
      previewDataUrl,
      mimeType,
      sizeBytes: bytes.length,
      dimensions,
    };
  }

  /** Many imports may begin in the same millisecond, some with the same name: those take the next ones. */
  async #store(originalPath: string, extension: string, bytes: Uint8Array): Promise<string> {
    const stem = withoutImportTime(parse(originalPath).name);
    for (let time = Date.now(); ; time += 1) {
      // Colons can't stand in Windows file names, so a time such as 10:20:30.123Z becomes
      // 10-20-30-123Z.
      const mark = new Date(time).toISOString().replace(/[:.]/g, '-');
      const path = join(
        this.#folder,
        fitFileName(stem, (part) => `${mark}-${part}.${extension}`),
      );
      try {
        // With `wx`, creating the file is itself the test whether the name is free; a separate
        // check beforehand would let two imports choose the same one.
        await writeFile(path, bytes, { flag: 'wx', flush: true });
        return path;
      } catch (error) {
        // This has to precede the removal below: here the file belongs to another import. Any
        // other failure may have left a partial file of our own.
        if (hasErrorCode(error, 'EEXIST')) continue;
        await rm(path, { force: true }).catch(() => undefined);
        throw error;
      }
    }
  }
}
