/*
 * Turns the view to another picture by telling the page through its two callbacks; the store is
 * only read. A picture goes out as a source with the project id cleared, a blank project as an id
 * with the source cleared. Files are chosen, imported or stored before the page hears of them, so
 * a failure there leaves the view where it was.
 */
import type { CanvasAiEditResult, CanvasRepairSource } from '../../../shared/records/canvas.ts';
import type { ImageDimensions } from '../../../shared/records/images.ts';
import { withoutImportTime } from '../../../shared/withoutImportTime.ts';
import { fileNameFromPath } from '../../../shared/fileNames.ts';
import { createBlankProject } from './createBlankProject.ts';
import type { RepairStore } from './createRepairSession.ts';
import { newProjectOptions } from './RepairViewProps.ts';
import { savePng } from './savePng.ts';

/** How the editor names a picture without a title of its own. */
export const editorTitle = (source: CanvasRepairSource | null): string => source?.title || '修复图片';

/** The ways in which the retouch view itself turns to another picture. */
export function createNewRepairs({ get }: RepairStore) {
  // The path serves as both imagePath and originalPath: the picture counts as its own original.
  function openPicture(
    path: string,
    { width: naturalWidth, height: naturalHeight }: ImageDimensions,
    title: string,
    kind: CanvasRepairSource['kind'] = 'standalone',
  ): void {
    // Read at the time of the call, as the props may have changed while the caller was waiting.
    const { props } = get();
    props.onActiveProjectIdChange(null);
    props.onSourceChange({ kind, imagePath: path, originalPath: path, naturalWidth, naturalHeight, title });
  }

  async function createProjectFromImage(): Promise<void> {
    const image = await window.lensmora.selectImage();
    if (!image) return;
    const { sourceImagePath, dimensions } = image;
    openPicture(sourceImagePath, dimensions, withoutImportTime(fileNameFromPath(sourceImagePath, '导入图片')));
  }

  async function createAndOpenBlankProject(): Promise<void> {
    const projectId = await createBlankProject(newProjectOptions(get().props));
    const { props } = get();
    // A source goes before a project id in resolvePersonalCanvasEntryMode, so one that stayed
    // would keep the new project from being opened.
    props.onSourceChange(null);
    props.onActiveProjectIdChange(projectId);
  }

  async function openAiOutpaintResult({ imagePath, dimensions: made }: CanvasAiEditResult): Promise<void> {
    // Put together before the import, while the store still has the source that was extended. A
    // result of 1536 by 1024 ends in "AI 扩图 1536×1024".
    const title = `${editorTitle(get().source)} · AI 扩图 ${made.width}×${made.height}`;
    const { sourceImagePath, dimensions } = await window.lensmora.importImage(imagePath);
    openPicture(sourceImagePath, dimensions, title);
  }

  /** Goes on with a flat picture of the older project, which itself stays as it is. */
  async function flattenLegacyProject(picture: Blob): Promise<void> {
    // Without an older project there is nothing to store the picture in, and the call does
    // nothing.
    const project = get().legacyProject;
    if (!project) return;
    const { imagePath } = await savePng(project.id, 'merged', picture);
    openPicture(imagePath, project, `${project.title} · 平面副本`, 'legacyCanvas');
  }

  return { createProjectFromImage, createAndOpenBlankProject, openAiOutpaintResult, flattenLegacyProject };
}
