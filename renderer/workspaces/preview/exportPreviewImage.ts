/*
 * Exports one previewed picture by one of two ways, depending on whether it has a file. A file is
 * handed to the bridge by its path; a picture without one is encoded here and sent as a data URL.
 * Both ways use the same names and saved preferences, and end in a path or an error.
 */
import type { ImageExportFormat } from '../../../shared/records/generation.ts';
import { loadSettingsPreferences } from '../../page/settingsPreferencesStore.ts';
import type { ImagePreviewRecord } from '../../works/previewRecords.ts';
import { reencodeImageAsDataUrl } from './reencodeImageAsDataUrl.ts';

/** Writes one picture into the folder and answers where it lies. Fails with the reason for the user. */
export async function exportPreviewImage(
  record: ImagePreviewRecord,
  format: ImageExportFormat,
  targetDir: string,
): Promise<string> {
  const bridge = window.lensmora;
  const filePreferences = loadSettingsPreferences().export;
  // Empty names are passed over like missing ones.
  const names = {
    originalName: record.exportOriginalName || record.fileName || record.title,
    templateName: record.exportTemplateName || '原图',
  };
  let path: string | undefined;
  if (record.filePath) {
    const images = [{ imagePath: record.filePath, ...names }];
    const { exportedPaths, warnings } = await bridge.exportImages({ images, format, targetDir, filePreferences });
    path = exportedPaths[0];
    // No path means that nothing was written, so the first warning becomes the error.
    if (!path) throw new Error(warnings[0] || '未保存任何图片。');
  } else {
    const dataUrl = await reencodeImageAsDataUrl(record.src, format);
    const { success, imagePath } = await bridge.saveEditedImage({ dataUrl, targetDir, ...names, filePreferences });
    if (!success || !imagePath) throw new Error('同名文件已存在，已按设置跳过保存。');
    path = imagePath;
  }
  if (filePreferences.openFolderAfterExport) {
    // Not awaited, and its failure is ignored: the picture is already written, and a folder that
    // won't open must not make the export fail.
    bridge.openStorageLocation('export', targetDir).catch(() => undefined);
  }
  return path;
}
