/*
 * Loads a picture by its path, with overlay wording for failures.
 */
import { loadCanvasImageElement } from '../project/loadCanvasImageElement.ts';

export const loadOverlayImage = (filePath: string): Promise<HTMLImageElement> =>
  loadCanvasImageElement(filePath, '无法读取叠加图片，请确认文件仍然存在。');
