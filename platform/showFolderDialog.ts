import type { Dirent } from 'node:fs';
import { mkdir, opendir, readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, parse, resolve } from 'node:path';
import { succeeds } from '../shared/succeeds.ts';
import { withTimeLimit } from '../shared/withTimeLimit.ts';
import type { FolderChooserContent, FolderStep } from './dialogContent.ts';
import type { DialogHost } from './DialogHost.ts';
import { listDrives } from './listDrives.ts';

type Listing = Pick<FolderChooserContent, 'folder' | 'names' | 'problem' | 'wanted'>;

/** A network drive that sleeps needs a while; one that is gone never answers. */
const patience = 5000;
const linkPatience = 1000;

/** Those that have not answered yet. Each holds one of the few threads with which works are saved too. */
const readings = new Map<string, Promise<Dirent[]>>();

/** Who asks once more waits for the same answer. */
function readFolder(folder: string): Promise<Dirent[]> {
  let reading = readings.get(folder);
  if (!reading) {
    reading = readdir(folder, { withFileTypes: true }).finally(() => readings.delete(folder));
    readings.set(folder, reading);
  }
  return reading;
}

/** A link counts when it leads to a folder that opens: Windows keeps old names that only look like folders. */
async function isFolder(entry: Dirent): Promise<boolean> {
  if (!entry.isSymbolicLink()) return entry.isDirectory();
  const open = async () => (await opendir(join(entry.parentPath, entry.name))).close();
  return succeeds(withTimeLimit(linkPatience, new Error('The drive does not answer.'), open));
}

/** On Windows the drives lie side by side above their roots, which is written "". */
async function listFolder(folder: string): Promise<Listing> {
  if (!folder) return { folder, names: await listDrives() };
  const entries = await withTimeLimit(patience, new Error('The drive does not answer.'), () => readFolder(folder));
  const visible = entries.filter(({ name }) => !name.startsWith('.'));
  const areFolders = await Promise.all(visible.map(isFolder));
  const names = visible.filter((_, index) => areFolders[index]).map(({ name }) => name);
  return { folder, names: names.toSorted(new Intl.Collator('zh-CN', { numeric: true }).compare) };
}

function findTarget(folder: string, path: string): string {
  const isAboveDrives = process.platform === 'win32' && path === '..' && folder === parse(folder).root;
  if (isAboveDrives) return '';
  return path === '..' ? dirname(folder) : resolve(folder, path.trim());
}

async function takeStep(listing: Listing, step: FolderStep): Promise<Listing> {
  const isNew = 'create' in step;
  // Windows makes folders whose names end with dots, and opens none of them.
  const target = isNew
    ? join(listing.folder, step.create.replace(/[. ]+$/, ''))
    : findTarget(listing.folder, step.open);
  try {
    if (isNew && dirname(target) !== resolve(listing.folder)) throw new Error('The name is a path.');
    if (isNew) await mkdir(target);
    return await listFolder(target);
  } catch {
    const problem = isNew ? '无法在这里新建这个文件夹，请换个名称或位置。' : '无法打开这个文件夹。';
    const isTyped = isNew || !listing.names.includes(step.open);
    return { ...listing, problem, ...(isTyped && { wanted: target }) };
  }
}

/** The folder that the user chooses, or "". */
export async function showFolderDialog(dialog: DialogHost, title: string, startFolder: string): Promise<string> {
  let listing = await listFolder(startFolder).catch(() => listFolder(homedir()));
  try {
    for (;;) {
      const step = await dialog.ask({ folderChooser: { title, ...listing } });
      if (step === null || typeof step === 'number') return '';
      if ('isChosen' in step && step.open === listing.folder) return listing.folder;
      listing = await takeStep({ folder: listing.folder, names: listing.names }, step);
      if ('isChosen' in step && !listing.problem) return listing.folder;
    }
  } finally {
    await dialog.close();
  }
}
