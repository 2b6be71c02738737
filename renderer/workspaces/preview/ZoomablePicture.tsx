/*
 * Turns the wheel, drags and double clicks on one picture into changes of its view, which the
 * owner keeps. Each gesture calls onViewChange with the picture's id and a function that makes the
 * new view. Only the drag under way is remembered here, from pointer down to pointer up or cancel,
 * in a ref because nothing is drawn from it.
 */
import { type PointerEvent, useRef } from 'react';
import type { PreviewEntry } from './comparison.ts';
import { PreviewImageStage } from './PreviewImageStage.tsx';
import { defaultPreviewViewport, type Point, type PreviewViewState, zoomPreview } from './previewViewport.ts';

interface ZoomablePictureProps {
  entry: PreviewEntry;
  viewState: PreviewViewState;
  fitPadding: number;
  onFitScaleChange: (id: string, scale: number) => void;
  /**
   * The change is a function of the view, so it can build on the newest one instead of the one
   * last drawn.
   */
  onViewChange: (id: string, change: (view: PreviewViewState) => PreviewViewState) => void;
  onSelect: (id: string) => void;
}

/** The wheel looks closer at the point below the pointer, a drag moves the picture, a double click shows it whole. */
export function ZoomablePicture({
  entry: { id, src, title },
  viewState,
  fitPadding,
  onFitScaleChange,
  onViewChange,
  onSelect,
}: ZoomablePictureProps) {
  // Where the pointer and the pan were when the drag began; null while there is no drag.
  const dragRef = useRef<{ pointerId: number; from: Point; pan: Point } | null>(null);
  const endDrag = ({ pointerId }: PointerEvent): void => {
    // Another pointer, such as a second finger, doesn't end the drag.
    if (dragRef.current?.pointerId === pointerId) dragRef.current = null;
  };
  return (
    <PreviewImageStage
      imageKey={id}
      src={src}
      alt={title}
      viewState={viewState}
      fitPadding={fitPadding}
      onFitScaleChange={onFitScaleChange}
      onWheel={(event) => {
        // Works because useWheel adds its listener as not passive.
        event.preventDefault();
        if (event.deltaY === 0) return; // turned sideways
        const box = (event.currentTarget as HTMLElement).getBoundingClientRect();
        // zoomPreview counts from the centre of the box. In a box 800 wide that begins at 100, a
        // clientX of 700 gives 700 - 100 - 400 = 200.
        const point = {
          x: event.clientX - box.left - box.width / 2,
          y: event.clientY - box.top - box.height / 2,
        };
        // From zoom 1 and pan 0, one turn closer asks for 1.12, and the point at 200 gives a pan
        // of 200 - 200 * 1.12 = -24, which keeps that spot under the pointer.
        onViewChange(id, (view) => zoomPreview(view, view.zoom * (event.deltaY > 0 ? 0.88 : 1.12), point));
      }}
      onPointerDown={({ button, pointerId, clientX, clientY, currentTarget }) => {
        if (button !== 0) return;
        onSelect(id);
        // Up to zoom 1 zoomPreview keeps the picture centred, so there is nothing to drag. The
        // press has selected the picture all the same.
        if (viewState.zoom <= 1) return;
        // With the pointer captured, moves keep coming when it leaves the box.
        currentTarget.setPointerCapture(pointerId);
        dragRef.current = { pointerId, from: { x: clientX, y: clientY }, pan: viewState.pan };
      }}
      onPointerMove={({ pointerId, clientX, clientY }) => {
        const drag = dragRef.current;
        if (drag?.pointerId !== pointerId) return;
        // Counted from the start of the drag, not from the last move, so a skipped move loses
        // nothing. A pan of 10 and a pointer gone from 300 to 350 give 60.
        const pan = { x: drag.pan.x + clientX - drag.from.x, y: drag.pan.y + clientY - drag.from.y };
        onViewChange(id, (view) => ({ ...view, pan }));
      }}
      onPointerUp={endDrag}
      onPointerCancel={endDrag}
      onDoubleClick={() => onViewChange(id, () => defaultPreviewViewport)}
    />
  );
}
