/*
 * Runs exports of images, zips, videos and edited pictures through exportService, each wrapped in
 * withTrackedExport. Choosing the default folder is not tracked, since it only opens a dialog over
 * the asking window.
 */
import type { ShellWindow } from '../../platform/index.ts';
import type { RunningExports } from '../export/RunningExports.ts';
import type { ExportService } from '../export/ExportService.ts';
import type { IpcHandlers } from './IpcHandlers.ts';

interface ExportDependencies {
  exportService: ExportService;
  runningExports: RunningExports;
  /** The chosen folder, or "". */
  showFolderDialog: (window: ShellWindow | null, title: string) => Promise<string>;
}

export function createExportHandlers({
  exportService,
  runningExports,
  showFolderDialog,
}: ExportDependencies): IpcHandlers<'export'> {
  // The exports are passed as functions, not as started promises. Calling exportService first and
  // handing over its promise would let the work begin before the tracker knows of it.
  return {
    'export:select-dir': ({ sender }) => showFolderDialog(sender, '选择默认导出文件夹'),
    'export:images': (_context, request) => runningExports.withTrackedExport(() => exportService.exportImages(request)),
    'export:images-zip': (_context, request) =>
      runningExports.withTrackedExport(() => exportService.exportImagesZip(request)),
    'export:videos': (_context, request) => runningExports.withTrackedExport(() => exportService.exportVideos(request)),
    'export:save-edited-image': (_context, request) =>
      runningExports.withTrackedExport(() => exportService.saveEditedImage(request)),
  };
}
