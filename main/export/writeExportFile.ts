/*
 * Puts bytes or a copy of an existing file into the export folder under a name that no other file
 * there bears. The four writers differ in the create step they hand over and in the loop that
 * picks the names: one follows the user's preferences, the other searches for a free path. The
 * exclusive creation claims a name, not the look beforehand, so two exports running at once cannot
 * share a file. A failure other than a taken name ends the loop and reaches the caller.
 */
import { constants, copyFile, lstat, mkdir, open, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import {
  buildConfiguredExportName,
  buildUniqueExportName,
  createExportMark,
  type ExportIdentity,
  type ExportTarget,
  formatExportDate,
} from './exportFileNames.ts';

/** Makes a new file and fails with "EEXIST" when there is one: no export ever replaces a file. */
type CreateFile = (path: string) => Promise<void>;

/** Names the file by the user's preferences, if there are any. Answers its path, or null when they say to skip it. */
export function writeFileToConfiguredExportPath(data: Uint8Array, target: ExportTarget): Promise<string | null> {
  return writeConfiguredExportPath(target, (path) => createFile(path, data));
}

export function copyFileToConfiguredExportPath(sourcePath: string, target: ExportTarget): Promise<string | null> {
  // COPYFILE_EXCL makes a taken name fail with "EEXIST", which isCreated turns into false; a plain
  // copy would overwrite the file.
  return writeConfiguredExportPath(target, (path) => copyFile(sourcePath, path, constants.COPYFILE_EXCL));
}

export function writeFileToUniqueExportPath(data: Uint8Array, target: ExportTarget): Promise<string> {
  return writeUniqueExportPath(target, (path) => createFile(path, data));
}

export function copyFileToUniqueExportPath(sourcePath: string, target: ExportTarget): Promise<string> {
  return writeUniqueExportPath(target, (path) => copyFile(sourcePath, path, constants.COPYFILE_EXCL));
}

async function writeConfiguredExportPath(target: ExportTarget, create: CreateFile): Promise<string | null> {
  const { filePreferences, identity = {} } = target;
  if (!filePreferences) return writeUniqueExportPath(target, create);
  const folder = resolve(target.exportDirectory);
  await mkdir(folder, { recursive: true });
  const date = formatExportDate(identity.now ?? new Date());
  // Rounded and at least 1: a sequence of 2.6 starts at 3, one of 0 or -4 at 1.
  for (let sequence = Math.max(1, Math.round(identity.sequence ?? 1)); ; sequence += 1) {
    const path = join(folder, buildConfiguredExportName(target, date, sequence));
    if (await isCreated(create, path)) return path;
    if (filePreferences.collisionPolicy === 'skip') return null;
  }
}

async function writeUniqueExportPath(target: ExportTarget, create: CreateFile): Promise<string> {
  const { exportDirectory, originalName, templateName, extension, identity } = target;
  for (;;) {
    const path = await generateUniqueExportPath(exportDirectory, originalName, templateName, extension, identity);
    // Another program may take the path between the look and the creation; then the search starts
    // again.
    if (await isCreated(create, path)) return path;
  }
}

/** A path that is free for now. */
export async function generateUniqueExportPath(
  exportDirectory: string,
  originalName: string | undefined,
  templateName: string | undefined,
  extension: string,
  identity?: ExportIdentity,
): Promise<string> {
  const folder = resolve(exportDirectory);
  await mkdir(folder, { recursive: true });
  const target = { exportDirectory, originalName, templateName, extension };
  const mark = createExportMark(identity);
  for (let number = 1; ; number += 1) {
    // The first candidate bears the bare mark, the next ones "_2", "_3" and so on.
    const path = join(folder, buildUniqueExportName(target, number === 1 ? mark : `${mark}_${number}`));
    if (!(await pathExists(path))) return path;
  }
}

async function pathExists(path: string): Promise<boolean> {
  try {
    // Looks at a link itself, so a link to nothing counts as taken, just as exclusive creation
    // refuses it.
    await lstat(path);
    return true;
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return false;
    throw error;
  }
}

async function isCreated(create: CreateFile, path: string): Promise<boolean> {
  try {
    await create(path);
    return true;
  } catch (error) {
    if (hasErrorCode(error, 'EEXIST')) return false;
    throw error;
  }
}

/** A file that could not be written whole, as on a full disk, goes away again. */
async function createFile(path: string, data: Uint8Array): Promise<void> {
  // Opened outside the try: when the name is taken, the file belongs to somebody else and must not
  // reach the removal below.
  const file = await open(path, 'wx');
  try {
    await file.writeFile(data).finally(() => file.close());
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  }
}
