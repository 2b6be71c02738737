import { stat } from 'node:fs/promises';
import type { CanvasQueueItem } from '../../shared/records/workflow.ts';

/** Whether a file still holds the picture that was queued from it, told without reading it. */
export async function isQueuedPicture(path: string, item: CanvasQueueItem): Promise<boolean> {
  try {
    const [file, copy] = await Promise.all([stat(path), stat(item.sourcePath)]);
    // A copied file keeps its old date, but not the time of its last change.
    return file.size === copy.size && Math.max(file.mtimeMs, file.ctimeMs) < Date.parse(item.createdAt);
  } catch {
    return false;
  }
}
