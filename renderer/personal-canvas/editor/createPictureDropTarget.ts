import type { DragEvent } from 'react';
import { isImageFile } from './isImageFile.ts';

const markTarget = ({ currentTarget }: DragEvent, isOver: boolean): void =>
  void currentTarget.toggleAttribute('data-drop-target', isOver);

/** For whatever takes a picture file: gets the first one of a drop, and shows meanwhile that it would. */
export const createPictureDropTarget = (onPicture: (file: File) => void) => ({
  onDragOver(event: DragEvent): void {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer.dropEffect = 'copy';
    markTarget(event, true);
  },
  onDragLeave(event: DragEvent): void {
    const { currentTarget, relatedTarget } = event;
    if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) markTarget(event, false);
  },
  onDrop(event: DragEvent): void {
    markTarget(event, false);
    const files = [...event.dataTransfer.files];
    if (files.length === 0) return;
    event.preventDefault();
    event.stopPropagation();
    const picture = files.find(isImageFile);
    if (picture) onPicture(picture);
  },
});
