import { mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

/** The launcher knows where Windows keeps the documents: on another drive, or in the cloud's folder. */
const { TOVIRA_DOCUMENTS: documents = join(homedir(), 'Documents') } = process.env;

/** The folder that the user's settings name for exports, or the default one in the documents folder. */
export function resolveSettingsExportPath(value: unknown): string {
  const path = typeof value === 'string' ? value.trim() : '';
  return path ? resolve(path) : join(documents, 'Tovira导出');
}

/** For choosing a folder there before anything was exported. */
export async function createDefaultExportFolder(): Promise<string> {
  const folder = resolveSettingsExportPath('');
  await mkdir(folder, { recursive: true }).catch(() => undefined);
  return folder;
}
