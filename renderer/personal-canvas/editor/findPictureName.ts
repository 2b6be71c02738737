/*
 * Names a picture from its path, with the title or a fixed text as fallback.
 */
import { fileNameFromPath } from '../../workspaces/fileNames.ts';
import type { PersonalCanvasEditorSource } from './editorProps.ts';

export const findPictureName = ({ imagePath, title }: PersonalCanvasEditorSource): string =>
  fileNameFromPath(imagePath, title || '未命名图片');
