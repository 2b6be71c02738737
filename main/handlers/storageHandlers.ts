import { mkdir } from 'node:fs/promises';
import type { SettingsStorageService } from '../services/SettingsStorageService.ts';
import { resolveSettingsExportPath } from '../utils/resolveSettingsExportPath.ts';
import { type IpcHandlers, requireSignedIn } from './IpcHandlers.ts';

export interface StorageDependencies {
  documentsPath: string;
  settingsStorageService: SettingsStorageService;
  openWithSystem: (path: string) => Promise<void>;
}

export function createStorageHandlers({
  documentsPath,
  settingsStorageService,
  openWithSystem,
}: StorageDependencies): IpcHandlers<'storage'> {
  const findExportPath = (path: unknown): string => resolveSettingsExportPath(path, documentsPath);
  return {
    'storage:get-status': async ({ userId }, exportPath) =>
      settingsStorageService.getStatus(userId, findExportPath(exportPath)),
    'storage:open-location': async (context, kind, exportPath) => {
      requireSignedIn(context);
      const folder = settingsStorageService.getLocationPath(kind, findExportPath(exportPath));
      if (kind === 'export') await mkdir(folder, { recursive: true });
      await openWithSystem(folder);
    },
    'storage:set-cloud-cache-limit': async ({ userId }, bytes, exportPath) =>
      settingsStorageService.setCloudCacheLimit(userId, bytes, findExportPath(exportPath)),
    'storage:cleanup': async ({ userId }, kind, exportPath) =>
      settingsStorageService.cleanup(userId, kind, findExportPath(exportPath)),
  };
}
