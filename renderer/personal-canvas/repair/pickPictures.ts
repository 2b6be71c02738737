/*
 * Pictures picked through the bridge or dropped onto the editor all end in one overlay shape,
 * built from the import's own path and size, with a title that each route supplies.
 */
import type { ImportedImage } from '../../../shared/records/images.ts';
import { toFileUrl } from '../../utils/toFileUrl.ts';
import { fileNameFromPath } from '../../../shared/fileNames.ts';
import type { PersonalCanvasOverlayImage } from '../editor/editorProps.ts';

const toOverlayImage = ({ sourceImagePath, dimensions }: ImportedImage, title: string): PersonalCanvasOverlayImage => ({
  imagePath: sourceImagePath,
  imageUrl: toFileUrl(sourceImagePath),
  title,
  width: dimensions.width,
  height: dimensions.height,
});

async function selectPicture(unnamed: string): Promise<PersonalCanvasOverlayImage | null> {
  const image = await window.lensmora.selectImage();
  // A null from the bridge is passed on as null, so no title is worked out for it.
  return image && toOverlayImage(image, fileNameFromPath(image.originalPath, unnamed));
}

export const selectOverlayImageThroughBridge = (): Promise<PersonalCanvasOverlayImage | null> =>
  selectPicture('叠加图片');

export const selectAiReferenceImageThroughBridge = (): Promise<PersonalCanvasOverlayImage | null> =>
  selectPicture('AI 修改参考图');

/** A file that was dropped onto the editor; null when it has no place on the disk. */
export async function importDroppedImage(file: File): Promise<PersonalCanvasOverlayImage | null> {
  const path = window.lensmora.getFilePath(file);
  // An empty path returns null before anything is imported. `||` also replaces an empty name,
  // which `??` would keep as the title.
  return path ? toOverlayImage(await window.lensmora.importImage(path), file.name || '导入图片') : null;
}
