import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

/** The folder that the user's settings name for exports, or the default one in the documents folder. */
export function resolveSettingsExportPath(value: unknown): string {
  const path = typeof value === 'string' ? value.trim() : '';
  return path ? resolve(path) : join(homedir(), 'Documents', 'Tovira导出');
}
