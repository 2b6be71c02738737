/*
 * Brings a picture from anywhere on disk into the given folder: the path is made absolute, its
 * ending checked, the file awaited until it stops changing, and its bytes inspected, hashed and
 * written under that hash. The cheap checks come first, so a wrong ending is refused before the
 * disk is touched. Staging the same bytes with the same ending again finds the earlier copy and
 * writes nothing.
 */
import { createHash } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { basename, extname, join, resolve } from 'node:path';
import { MAX_GENERATION_IMAGE_BYTES } from '../../../shared/imageFileValidation.ts';
import { withoutImportTime } from '../../../shared/withoutImportTime.ts';
import { fileExists } from '../../../shared/node/fileExists.ts';
import { hasTooManyScans } from '../../../shared/node/hasTooManyScans.ts';
import type { Clock } from '../../../shared/node/systemClock.ts';
import { writeFileAtomically } from '../../../shared/node/writeFileAtomically.ts';

export interface StagedQueueImage {
  /** The app's own copy, which runs read. */
  sourcePath: string;
  originalPath: string;
  displayName: string;
  contentHash: string;
}

const extensions = new Set(['.png', '.jpg', '.jpeg', '.webp']);
const readings = 6;
const readingPeriod = 350;

/** Copies a product picture into the folder, under the name of its content. `delay` is left out for complete files. */
export async function stageQueueImage(
  folder: string,
  path: string,
  delay: Clock['delay'] | undefined,
): Promise<StagedQueueImage> {
  const originalPath = resolve(path);
  const extension = extname(originalPath).toLowerCase();
  if (!extensions.has(extension)) throw new Error('队列仅支持 PNG、JPG、JPEG 和 WebP 图片。');
  const size = await waitForStableFile(originalPath, delay);
  // Judged before the file is read, so an empty or oversized one is never loaded into memory.
  if (size < 1 || size > MAX_GENERATION_IMAGE_BYTES) throw new Error('图片大小必须在 20MB 以内。');
  const bytes = await readFile(originalPath);
  if (hasTooManyScans(bytes)) throw new Error('图片格式异常，请重新导出后重试。');
  const contentHash = createHash('sha256').update(bytes).digest('hex');
  // The ending was lower-cased above, so `A.JPEG` and `b.jpg` with equal bytes share one
  // `<hash>.jpg`.
  const sourcePath = join(folder, contentHash + extension.replace('.jpeg', '.jpg'));
  if (!(await fileExists(sourcePath))) await writeFileAtomically(sourcePath, bytes);
  return { sourcePath, originalPath, displayName: withoutImportTime(basename(originalPath)), contentHash };
}

/** Answers the size of a file that nobody writes any more: cameras and downloads take their time. */
async function waitForStableFile(path: string, delay: Clock['delay'] | undefined): Promise<number> {
  let previous = await stat(path);
  if (!previous.isFile()) throw new Error('选择的路径不是图片文件。');
  // Without `delay` a single look at the file has to do.
  if (!delay) return previous.size;
  for (let reading = 0; reading < readings; reading += 1) {
    await delay(readingPeriod);
    const current = await stat(path);
    // Neighbouring readings are compared, and both values must agree, since a rewrite may keep the
    // size. After 6 waits of 350 each without such a pair it gives up.
    if (current.size === previous.size && current.mtimeMs === previous.mtimeMs) return current.size;
    previous = current;
  }
  throw new Error('图片仍在写入，请稍后重试。');
}
