import { realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { fileExists } from '../../shared/node/fileExists.ts';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import { isPathInside } from '../../shared/node/isInsideFolder.ts';
import { readBeginning } from '../../shared/node/readBeginning.ts';

// What a record names as its picture may be any file of this computer: other computers write into the library, and
// whoever knows the account's password is one of them. So what records name is sent, written or deleted only where these
// functions allow it. What the user picks elsewhere is copied into the app's own folders first.

/**
 * The folders below the user-data folder that hold no works. All others do: works in a folder that was missing from a
 * list of theirs would quietly stay on this computer.
 */
const otherFolders = ['page-profile', 'ai-ratio-adaptation', 'canvas-ai-edit'];

const mediaName = /\.(?:png|jpe?g|webp|avif|gif|bmp|mp4|webm|mov|m4v)$/i;
/** How programs, archives, documents and libraries begin. */
const otherContent = /^(?:MZ|.ELF|#!|PK|%PDF-|SQLite format|\{)/;
const missingCodes = ['ENOENT', 'ENOTDIR'];
const impossibleCodes = ['ENAMETOOLONG', 'ELOOP'];

/** By its name. The library, the sign-in and the tasks, which lie beside the pictures, are called otherwise. */
export const isPictureOrFilm = (path: string): boolean => mediaName.test(path);

/**
 * On a network, a mere look at a path tells its owner who is signed in to this Windows. There, only the user-data folder
 * is looked at.
 */
export const mayLookAt = (userDataPath: string, path: string): boolean =>
  process.platform !== 'win32' || !/^[\\/]{2}/.test(path) || isPathInside(userDataPath, path);

/** True for a place of a picture or film among the works, whether or not there is one now. Follows links. */
export async function isOwnFile(userDataPath: string, path: string): Promise<boolean> {
  // On Windows, "lensmora.sqlite:cup.png" is a part of the library.
  const isOdd = path.includes('\0') || (process.platform === 'win32' && path.slice(2).includes(':'));
  if (!isPictureOrFilm(path) || !isAbsolute(path) || isOdd || !mayLookAt(userDataPath, path)) return false;
  try {
    const [root, file] = [await followLinks(userDataPath), await followLinks(path)];
    return isPathInside(root, file) && !otherFolders.some((folder) => isPathInside(join(root, folder), file));
  } catch (error) {
    if (impossibleCodes.some((code) => hasErrorCode(error, code))) return false;
    throw error;
  }
}

/** Whether a work can be handed out. A path elsewhere comes from a stranger who wrote into the library of a former version. */
export const hasOwnFile = async (userDataPath: string, path: string): Promise<boolean> =>
  (await isOwnFile(userDataPath, path)) && (await fileExists(path)) && !(await isDisguised(path));

/** Whether something else goes by the name of a picture or film. */
export const isDisguised = async (path: string): Promise<boolean> =>
  otherContent.test((await readBeginning(path)).toString('latin1'));

/** Fails when one of the files isn't the app's to send. */
export type FileCheck = (paths: readonly string[]) => Promise<void>;

/** Before files leave this computer. Every other place counts as if nothing were there. */
export const createFileCheck =
  (userDataPath: string): FileCheck =>
  async (paths) => {
    for (const path of paths) {
      if (!(await isOwnFile(userDataPath, path))) throw new Error(`No such file or directory among the works: ${path}`);
    }
  };

/** The real place. What is missing lies where its nearest folder does. */
async function followLinks(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    if (!missingCodes.some((code) => hasErrorCode(error, code))) throw error;
    return join(await followLinks(dirname(path)), basename(path));
  }
}
