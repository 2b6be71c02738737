/*
 * Names the files of a job, keeps their paths inside a folder, and tells by size and first bytes
 * whether an image is whole. Fresh bytes are judged by validateImageArtifact, which throws, and
 * stored files by isCompleteArtifactFile, which answers false. The kind of error matters:
 * fetchSoundFile passes a JobEndedError on at once, while a plain Error from a check lets it fetch
 * again.
 */
import { createHash } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { isAbsolute, relative, resolve } from 'node:path';
import { readBeginning } from '../../shared/node/readBeginning.ts';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';
import { JobEndedError } from './JobEndedError.ts';

// How the files that a job makes are named, checked and written.

export const MAX_IMAGE_ARTIFACT_BYTES = 50 * 1024 * 1024;

/**
 * In WebP, bytes 4 to 7 hold a length that differs from file to file, so the test joins the four
 * bytes before them with the four after.
 */
const signatures: Record<string, (head: Buffer) => boolean> = {
  'image/png': (head) => head.subarray(0, 8).equals(Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])),
  'image/jpeg': (head) => head.subarray(0, 3).equals(Buffer.from([0xff, 0xd8, 0xff])),
  'image/webp': (head) => head.toString('latin1', 0, 4) + head.toString('latin1', 8, 12) === 'RIFFWEBP',
};

export function hasExpectedImageMagic(bytes: Uint8Array, mimeType: string): boolean {
  // Object.hasOwn keeps a type such as "constructor" from finding an inherited function.
  const test = Object.hasOwn(signatures, mimeType) ? signatures[mimeType] : undefined;
  if (!test) throw new JobEndedError('云端图片产物类型不受支持，已停止下载。');
  return test(Buffer.from(bytes.subarray(0, 16)));
}

/** The file's place inside the folder; nothing is ever written elsewhere. */
export function resolveContainedFile(folder: string, name: string): string {
  const root = resolve(folder);
  const path = resolve(root, name);
  const way = relative(root, path);
  // From /data/out, "a.png" passes, while "../x" leads outside and "." is the folder itself. An
  // absolute result appears on Windows when the name lies on another drive.
  if (!way || way.startsWith('..') || isAbsolute(way)) throw new Error('图片产物路径越界，已停止写入。');
  return path;
}

export function resolveContainedJobDirectory(generatedDir: string, jobId: string): string {
  // One to 128 characters, the first a letter or digit, so separators and ".." fail before any
  // path is built.
  if (!/^[a-z0-9][a-z0-9._-]{0,127}$/i.test(jobId)) throw new Error('本地图片任务编号格式异常，已停止写入产物。');
  return resolveContainedFile(generatedDir, jobId);
}

export function assertArtifactSize(size: number): void {
  // Zero passes, since it stands for a size that was not declared.
  if (!Number.isFinite(size) || size < 0 || size > MAX_IMAGE_ARTIFACT_BYTES) {
    throw new JobEndedError('云端图片产物大小声明异常，已停止下载。');
  }
}

export function validateImageArtifact(bytes: Uint8Array, mimeType: string, declaredSize: number): void {
  if (bytes.length === 0 || bytes.length > MAX_IMAGE_ARTIFACT_BYTES) {
    throw new Error('下载的图片文件大小超出安全范围，已停止保存。');
  }
  if (declaredSize > 0 && bytes.length !== declaredSize) {
    throw new Error('下载的图片文件大小与云端产物不一致，请稍后重试。');
  }
  if (!hasExpectedImageMagic(bytes, mimeType)) throw new Error('下载的图片内容与声明格式不一致，已停止保存。');
}

/** Whether an earlier attempt has already stored this file whole. Reads only its first bytes. */
export async function isCompleteArtifactFile(path: string, declaredSize: number, mimeType: string): Promise<boolean> {
  try {
    const file = await stat(path);
    const isExpectedSize = file.size > 0 && file.size <= MAX_IMAGE_ARTIFACT_BYTES;
    if (!file.isFile() || !isExpectedSize || (declaredSize > 0 && file.size !== declaredSize)) return false;
    return hasExpectedImageMagic(await readBeginning(path), mimeType);
  } catch {
    // An unsupported type ends here as well, so it counts as not stored.
    return false;
  }
}

/** The same artifact always gets the same name, so that it is fetched and listed once. */
export function nameImageArtifact(parts: readonly (string | number)[], mimeType: string): string {
  // The separator keeps "a", "bc" apart from "ab", "c". The order of the parts counts.
  const token = createHash('sha256').update(parts.join('\0')).digest('hex').slice(0, 24);
  const extensions: Record<string, string> = { 'image/jpeg': 'jpg', 'image/webp': 'webp' };
  return `image-${token}.${extensions[mimeType] ?? 'png'}`;
}

export async function writeArtifactAtomically(
  path: string,
  content: Uint8Array | AsyncIterable<Uint8Array>,
): Promise<void> {
  // On POSIX systems the mode lets the owner alone read and write the file.
  await writeFileAtomically(path, content, { mode: 0o600 });
}
