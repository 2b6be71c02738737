/*
 * Answers the settings page's questions about storage. The export path from the page goes through
 * `resolveSettingsExportPath` first, so that an empty or non-text value becomes the default folder
 * before the storage service sees it.
 */
import { mkdir } from 'node:fs/promises';
import type { SettingsStorageService } from '../storage/SettingsStorageService.ts';
import { resolveSettingsExportPath } from './resolveSettingsExportPath.ts';
import { type IpcHandlers, requireSignedIn } from './IpcHandlers.ts';

interface StorageDependencies {
  settingsStorageService: SettingsStorageService;
  openWithSystem: (path: string) => Promise<void>;
}

export function createStorageHandlers({
  settingsStorageService,
  openWithSystem,
}: StorageDependencies): IpcHandlers<'storage'> {
  return {
    'storage:get-status': async ({ userId }, exportPath) =>
      settingsStorageService.getStatus(userId, resolveSettingsExportPath(exportPath)),
    'storage:open-location': async (context, kind, exportPath) => {
      requireSignedIn(context);
      const folder = settingsStorageService.getLocationPath(kind, resolveSettingsExportPath(exportPath));
      // The user may open the export folder before anything was exported. An existing folder is no
      // error, thanks to `recursive`; a failure here rejects before the system is asked to open
      // it.
      if (kind === 'export') await mkdir(folder, { recursive: true });
      await openWithSystem(folder);
    },
    'storage:set-cloud-cache-limit': async ({ userId }, bytes, exportPath) =>
      settingsStorageService.setCloudCacheLimit(userId, bytes, resolveSettingsExportPath(exportPath)),
    'storage:cleanup': async ({ userId }, kind, exportPath) =>
      settingsStorageService.cleanup(userId, kind, resolveSettingsExportPath(exportPath)),
  };
}
