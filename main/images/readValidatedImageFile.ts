import { open } from 'node:fs/promises';
import { basename } from 'node:path';
import {
  detectImageMimeType,
  MAX_GENERATION_IMAGE_BYTES,
  MAX_GENERATION_TASK_BYTES,
  MEBIBYTE,
} from '../../shared/imageFileValidation.ts';
import type { ImageMimeType } from '../../shared/records/images.ts';

export interface ValidatedImageFile {
  path: string;
  bytes: Uint8Array;
  mimeType: ImageMimeType;
}

/** Reads a PNG, JPEG or WebP file of bounded size. The label names the image in the sentence that the user reads. */
export async function readValidatedImageFile(
  filePath: string,
  label = '图片',
  maximumBytes = MAX_GENERATION_IMAGE_BYTES,
): Promise<ValidatedImageFile> {
  const file = await open(filePath);
  try {
    if (!Number.isSafeInteger(maximumBytes) || maximumBytes < 1) throw new Error('图片大小上限配置无效。');
    const facts = await file.stat();
    if (facts.isDirectory()) throw new Error(`“${basename(filePath)}”是文件夹，请选择其中的图片文件。`);
    // Before reading: a film picked by mistake would fill the memory.
    if (facts.size > maximumBytes) {
      throw new Error(`${label}超过 ${Math.floor(maximumBytes / MEBIBYTE)}MB，请压缩后重试。`);
    }
    const bytes = await file.readFile();
    const mimeType = detectImageMimeType(bytes);
    if (!mimeType) throw new Error(`${label}的真实文件类型不受支持，请上传 PNG、JPEG 或 WebP 图片。`);
    return { path: filePath, bytes, mimeType };
  } finally {
    await file.close();
  }
}

/** Reads the images of one generation, which are bounded together too. */
export async function readValidatedGenerationImages(
  entries: readonly { path: string; label?: string }[],
): Promise<ValidatedImageFile[]> {
  const files: ValidatedImageFile[] = [];
  let totalBytes = 0;
  for (const { path, label } of entries) {
    const file = await readValidatedImageFile(path, label);
    totalBytes += file.bytes.length;
    if (totalBytes > MAX_GENERATION_TASK_BYTES) {
      throw new Error('本次任务上传图片总量超过 100MB，请减少图片数量或压缩后重试。');
    }
    files.push(file);
  }
  return files;
}
