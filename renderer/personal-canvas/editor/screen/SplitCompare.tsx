/*
 * Compares the original with the edited picture, divided by a line that can be dragged or moved
 * with the arrow keys. The position is a fraction of the visible viewport and not of the whole
 * picture. Dragging and keys hand a new position to the view, and the state then moves both the
 * line and the clipping of the original.
 */
import { MoveHorizontal } from 'lucide-react';
import { type PointerEvent, useEffect, useRef } from 'react';
import { findViewport } from '../createView.ts';
import { useEditor, useEditorState, useElementRef } from '../useEditor.ts';
import { PictureDetail } from './PictureDetail.tsx';
import { splitPositionFromPointer } from './splitPositionFromPointer.ts';
import styles from './SplitCompare.module.css';

/**
 * One key press moves the line by 2% of the viewport's width.
 */
const keyStep = 0.02;

/** The untouched picture over the left part of the edited one. */
export function SplitCompare() {
  const { artboard, view } = useEditor();
  const { position, shown, fullWidth } = useEditorState((state) => ({
    position: state.splitPosition,
    shown: findViewport(state),
    fullWidth: state.document.proxyWidth,
  }));
  const frameRef = useRef<HTMLDivElement>(null);
  // The canvas for the original is new at each mount, so a redraw is requested once it is in
  // place.
  useEffect(() => artboard.redrawArtboard(), [artboard]);
  const drag = ({ currentTarget, clientX, pointerId }: PointerEvent): void => {
    // Without the capture set on press, the pointer is merely passing over the handle.
    if (!currentTarget.hasPointerCapture(pointerId)) return;
    const box = frameRef.current?.getBoundingClientRect();
    if (box) view.setSplitPosition(splitPositionFromPointer(clientX, box.left, box.width));
  };
  const { x: left, y: top, width, height } = shown;
  // The clip is measured from the right edge of the whole proxy. With a proxy 1000 wide and a
  // viewport at 100 that is 400 wide, position 0.5 cuts off 1000 - 100 - 200 = 700, so the
  // original ends at 300, right under the line.
  const hidden = fullWidth - left - position * width;
  return (
    <>
      <div className={styles.original} style={{ clipPath: `inset(0 ${hidden}px 0 0)` }}>
        <canvas ref={useElementRef('splitCompare')} />
        <PictureDetail isOriginal />
      </div>
      <div ref={frameRef} className={styles.frame} style={{ left, top, width, height }}>
        <span className={styles.label}>原图</span>
        <span className={styles.label}>编辑后</span>
        <div className={styles.line} style={{ left: `${position * 100}%` }}>
          <div
            role="slider"
            tabIndex={0}
            aria-label="原图与编辑后分割位置"
            aria-valuemin={2}
            aria-valuemax={98}
            aria-valuenow={Math.round(position * 100)}
            className={styles.handle}
            onPointerDown={(event) => {
              // Keeps the press from bubbling to the handlers of the elements around it.
              event.stopPropagation();
              // Must come before the call to drag, which ignores a pointer that isn't captured.
              event.currentTarget.setPointerCapture(event.pointerId);
              drag(event);
            }}
            onPointerMove={drag}
            onKeyDown={(event) => {
              // Other keys find no entry and keep their usual effect.
              const steps = { ArrowLeft: -keyStep, ArrowRight: keyStep }[event.key];
              if (!steps) return;
              event.preventDefault();
              view.setSplitPosition(position + steps);
            }}
          >
            <MoveHorizontal size={18} aria-hidden />
          </div>
        </div>
      </div>
    </>
  );
}
