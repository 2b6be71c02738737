/*
 * Cuts one JPEG data URL per annotation out of the picture, in the order of the annotations. Their
 * rects are measured in the input size, while the picture may have been sent smaller, so they are
 * scaled first.
 */
import { createCanvas } from '../canvasPictures.ts';
import type { CanvasAiEditAnnotation } from '../editorProps.ts';

const largestWidth = 360;

/** The framed regions of the picture that is sent, as small pictures of their own. */
export async function cutAnnotationThumbnails(
  pictureUrl: string,
  annotations: readonly CanvasAiEditAnnotation[],
  inputWidth: number,
  inputHeight: number,
): Promise<string[]> {
  const picture = new Image();
  picture.src = pictureUrl;
  await picture.decode();
  const { naturalWidth, naturalHeight } = picture;
  const scaleX = naturalWidth / Math.max(1, inputWidth);
  const scaleY = naturalHeight / Math.max(1, inputHeight);
  return annotations.map(({ rect }) => {
    // Rounds outwards, so that no edge is lost, and stays inside the picture. At a scale of 0.5, x
    // 101 and width 301 become 50 and 151.
    const x = Math.max(0, Math.floor(rect.x * scaleX));
    const y = Math.max(0, Math.floor(rect.y * scaleY));
    const width = Math.max(1, Math.min(naturalWidth - x, Math.ceil(rect.width * scaleX)));
    const height = Math.max(1, Math.min(naturalHeight - y, Math.ceil(rect.height * scaleY)));
    // Shrinks but does not enlarge: 720 × 540 becomes 360 × 270.
    const shownWidth = Math.min(largestWidth, width);
    const canvas = createCanvas(shownWidth, Math.max(1, Math.round((height * shownWidth) / width)));
    const context = canvas.getContext('2d');
    // An empty string keeps the results aligned with the annotations.
    if (!context) return '';
    context.drawImage(picture, x, y, width, height, 0, 0, canvas.width, canvas.height);
    return canvas.toDataURL('image/jpeg', 0.88);
  });
}
