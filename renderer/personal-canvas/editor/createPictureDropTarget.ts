import type { DragEvent } from 'react';
import { leaveDropTarget, markDropTarget } from '../../ui/markDropTarget.ts';
import { isImageFile } from './isImageFile.ts';

/** For whatever takes a picture file: gets the first one of a drop, and shows meanwhile that it would. */
export const createPictureDropTarget = (onPicture: (file: File) => void) => ({
  onDragOver(event: DragEvent): void {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer.dropEffect = 'copy';
    markDropTarget(event, true);
  },
  onDragLeave: leaveDropTarget,
  onDrop(event: DragEvent): void {
    markDropTarget(event, false);
    const files = [...event.dataTransfer.files];
    if (files.length === 0) return;
    event.preventDefault();
    event.stopPropagation();
    const picture = files.find(isImageFile);
    if (picture) onPicture(picture);
  },
});
