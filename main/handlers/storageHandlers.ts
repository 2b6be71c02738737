import { mkdir } from 'node:fs/promises';
import { resolveSettingsExportPath } from '../utils/resolveSettingsExportPath.ts';
import { type IpcHandlers, requireSignedIn } from './IpcHandlers.ts';

export interface StorageDependencies {
  userDataPath: string;
  documentsPath: string;
  openWithSystem: (path: string) => Promise<void>;
}

export function createStorageHandlers({
  userDataPath,
  documentsPath,
  openWithSystem,
}: StorageDependencies): Pick<IpcHandlers<'storage'>, 'storage:open-location'> {
  return {
    'storage:open-location': async (context, kind, exportPath) => {
      requireSignedIn(context);
      const folders = { appData: userDataPath, export: resolveSettingsExportPath(exportPath, documentsPath) };
      if (!Object.hasOwn(folders, kind)) throw new Error('Unsupported storage location.');
      if (kind === 'export') await mkdir(folders.export, { recursive: true });
      await openWithSystem(folders[kind]);
    },
  };
}
