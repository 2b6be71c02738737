/*
 * Passes the rendered PNG as bytes to the app's export, together with the title and the stored
 * export folder, if any.
 */
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import { readExportFolder } from '../../page/pageStorage.ts';

export async function exportLegacyProject({ title }: CanvasProject, picture: Blob): Promise<void> {
  const bytes = new Uint8Array(await picture.arrayBuffer());
  const startDir = readExportFolder() || undefined;
  await window.lensmora.exportCanvasBinary({ bytes, mimeType: 'image/png', title, format: 'png', startDir });
}
