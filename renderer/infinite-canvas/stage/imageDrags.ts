/*
 * Carries pictures by drag and drop, both within the canvas and from outside it. The start of a
 * drag writes the picture's path into the event under a type of the canvas's own and again as
 * plain text. A drop target accepts a hovering drag by its types alone, and reads paths only at
 * the drop, the canvas's own type first. Nested targets agree through the event's
 * `defaultPrevented` flag.
 */
import type { DragEvent } from 'react';
import { toFileUrl } from '../../utils/toFileUrl.ts';
import { leaveDropTarget, markDropTarget } from '../../ui/markDropTarget.ts';
import { extractDroppedImagePaths } from './droppedImagePaths.ts';
import styles from './imageDrags.module.css';

/** Carries the path of a picture that is dragged within the canvas. */
export const infiniteCanvasImageDragType = 'application/x-tovira-infinite-canvas-image';

const acceptedTypes = [infiniteCanvasImageDragType, 'Files', 'text/uri-list', 'text/plain'];

export type ImageDragStart = (event: DragEvent, path: string) => void;

export function startInfiniteImageDrag(event: DragEvent, path: string): void {
  event.dataTransfer.effectAllowed = 'copy';
  event.dataTransfer.setData(infiniteCanvasImageDragType, path);
  event.dataTransfer.setData('text/plain', path);
  const image = new Image();
  image.src = event.target instanceof HTMLImageElement ? event.target.currentSrc : toFileUrl(path);
  image.alt = '拖动图片';
  const preview = document.createElement('div');
  preview.className = `infinite-image-drag-preview ${styles.preview}`;
  preview.append(image);
  // The browser draws an element other than an image as the drag picture only if it is in the
  // document.
  document.body.append(preview);
  event.dataTransfer.setDragImage(preview, 44, 44);
  setTimeout(() => preview.remove()); // the browser has drawn it by then
}

export function readCanvasImageDrag({ dataTransfer }: DragEvent): string | null {
  return dataTransfer.getData(infiniteCanvasImageDragType).trim() || null;
}

export function collectDroppedImagePaths({ dataTransfer }: DragEvent): string[] {
  return extractDroppedImagePaths({
    files: [...dataTransfer.files].map((file) => ({ path: window.lensmora.getFilePath(file), mimeType: file.type })),
    plainText: dataTransfer.getData('text/plain'),
    uriList: dataTransfer.getData('text/uri-list'),
    html: dataTransfer.getData('text/html'),
  });
}

/** For whatever takes pictures: a drop that brings none goes on to what lies behind. */
export const createImageDropTarget = (onDrop: (paths: string[], event: DragEvent) => void) => ({
  onDragOver(event: DragEvent): void {
    // During a hover the browser shows the types but withholds the data, so a drag accepted here
    // may still bring no picture.
    if (!acceptedTypes.some((type) => event.dataTransfer.types.includes(type))) return;
    // Without this the browser would refuse the drop.
    event.preventDefault();
    event.dataTransfer.dropEffect = 'copy';
    markDropTarget(event, true);
  },
  onDragLeave: leaveDropTarget,
  onDrop(event: DragEvent): void {
    markDropTarget(event, false);
    if (event.defaultPrevented) return; // a target within this one has taken it
    const path = readCanvasImageDrag(event);
    // A drag from the canvas also carries plain text, so its own type must win.
    const paths = path ? [path] : collectDroppedImagePaths(event);
    if (paths.length === 0) return;
    event.preventDefault();
    onDrop(paths, event);
  },
});
