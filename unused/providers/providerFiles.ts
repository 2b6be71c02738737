/*
 * Moves pictures between disk and requests: a file is read into a blob with a type judged by its
 * extension, and picture data is written into a given folder. Base64 input is decoded first and
 * then takes the same way as raw bytes.
 */
import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { getOwnValue } from '../../shared/getOwnValue.ts';
import type { ImageExportFormat } from '../../shared/records/generation.ts';
import { resolveContainedFile, writeArtifactAtomically } from '../../main/generation/artifactFiles.ts';
import { createBlob } from '../../main/cloud/createBlob.ts';

const mimeTypes = { '.png': 'image/png', '.jpg': 'image/jpeg', '.jpeg': 'image/jpeg', '.webp': 'image/webp' };

export function getMimeType(path: string): string {
  // Lower case lets "A.PNG" match; an unlisted extension gets the general binary type.
  return getOwnValue(mimeTypes, extname(path).toLowerCase()) ?? 'application/octet-stream';
}

export async function fileToBlob(path: string, mimeType = getMimeType(path)): Promise<Blob> {
  return createBlob(await readFile(path), mimeType);
}

/** The formats are called like the extensions of their files. */
export const outputFormatToExtension = (format: ImageExportFormat): string => format;

/** Takes plain Base64 and data URLs. */
export function writeBase64Image(base64: string, folder: string, name: string): Promise<string> {
  return writeBinaryImage(Buffer.from(base64.replace(/^data:image\/[^;,]+;base64,/i, ''), 'base64'), folder, name);
}

export async function writeBinaryImage(bytes: Uint8Array, folder: string, name: string): Promise<string> {
  // The path is resolved against the folder before anything is written, so a name refused there
  // leaves no file.
  const path = resolveContainedFile(folder, name);
  await writeArtifactAtomically(path, bytes);
  return path;
}
