/*
 * Reads a picture for the canvas after checking twice that it lies in the user-data folder: first
 * by the path as written, then by where it really leads.
 */
import { lstat, realpath } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import { isLocalOnlyPath } from '../../shared/localOnlyPaths.ts';
import type { LocalCanvasImage } from '../../shared/records/images.ts';
import { isPathInside } from '../../shared/node/isInsideFolder.ts';
import { createScreenCopy } from '../../shared/node/imageCodec.ts';
import { readValidatedImageFile } from './readValidatedImageFile.ts';

export const MAX_LOCAL_CANVAS_IMAGE_BYTES = 50 * 1024 * 1024;

/** Hands the page the bytes of a picture that the system keeps; files elsewhere are none of its business. */
export async function readLocalCanvasImage(userDataPath: string, requestedPath: string): Promise<LocalCanvasImage> {
  const wanted = typeof requestedPath === 'string' ? requestedPath.trim() : '';
  // Comes before the check for an absolute path, so that such a path gets its own message.
  if (isLocalOnlyPath(wanted)) throw new Error(`The picture stayed on another computer: ${wanted}`);
  if (!isAbsolute(wanted)) throw new Error('画布图片路径无效。');
  const path = resolve(wanted);
  // A linked user-data folder has two legitimate names.
  const root = await realpath(userDataPath);
  if (!isPathInside(userDataPath, path) && !isPathInside(root, path)) throw createForeignFileError();
  // `lstat` doesn't follow a link, so a link in the last place is no plain file and is refused.
  // Folders above it may still be links, which is why the real path is checked next.
  const file = await lstat(path).catch(() => null);
  if (!file?.isFile()) throw new Error('画布图片不存在或不是普通文件。');
  const realFile = await realpath(path);
  if (!isPathInside(root, realFile)) throw createForeignFileError();
  const { bytes, mimeType } = await readValidatedImageFile(realFile, '画布图片', MAX_LOCAL_CANVAS_IMAGE_BYTES);
  // Only a JPEG gets a screen copy; when none can be made, the original bytes go out under the
  // same type.
  const copy = mimeType === 'image/jpeg' ? await createScreenCopy(bytes).catch(() => null) : null;
  return { bytes: copy ?? bytes, mimeType };
}

function createForeignFileError(): Error {
  return new Error('画布只能读取应用管理目录内的图片。');
}
