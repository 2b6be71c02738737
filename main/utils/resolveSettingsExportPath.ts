import { join, resolve } from 'node:path';

/** The folder that the user's settings name for exports, or the default one in the documents folder. */
export function resolveSettingsExportPath(value: unknown, documentsPath: string): string {
  const path = typeof value === 'string' ? value.trim() : '';
  return path ? resolve(path) : join(documentsPath, 'Tovira导出');
}
