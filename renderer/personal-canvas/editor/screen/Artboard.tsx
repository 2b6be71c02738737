/*
 * Lays the picture, the canvas that takes the pointer and all frames into one element measured in
 * proxy pixels, then zooms and pans them together with a single transform. Pointer events go from
 * the upper canvas to the pointer tools as native events, so no tool logic lives here. The
 * canvases and the brush cursor are handed to the editor by ref, and the editor draws on them.
 */
import { type CSSProperties, useEffect } from 'react';
import { classNames } from '../../../ui/classNames.ts';
import { artboardTransform } from '../../engine/geometry/editorView.ts';
import { findViewport } from '../createView.ts';
import { useEditor, useEditorState, useElementRef } from '../useEditor.ts';
import styles from './Artboard.module.css';
import { CloneSample } from './CloneSample.tsx';
import { CropFrame } from './CropFrame.tsx';
import { LayerFrame } from './LayerFrame.tsx';
import { PictureDetail } from './PictureDetail.tsx';
import { RegionFrames } from './RegionFrames.tsx';
import { SelectionFrame } from './SelectionFrame.tsx';
import { SplitCompare } from './SplitCompare.tsx';

/**
 * The picture with everything that lies on it, laid out in proxy pixels. Only the part in view is drawn and takes the
 * pointer; frames and their handles may reach beyond it.
 */
export function Artboard() {
  const { artboard, pointerTools, layers } = useEditor();
  const { viewport, width, height, zoom, viewPan, splitCompareOn, compareOriginal, isSpaceHeld, isPanning } =
    useEditorState((state) => ({
      viewport: findViewport(state),
      width: state.document.proxyWidth,
      height: state.document.proxyHeight,
      zoom: state.zoom,
      viewPan: state.viewPan,
      splitCompareOn: state.splitCompareOn,
      compareOriginal: state.compareOriginal,
      isSpaceHeld: state.spacePanHeld,
      isPanning: state.pointerOperation?.mode === 'pan',
    }));
  // Refs are set before effects run, so the canvases are there for this first redraw.
  useEffect(() => artboard.redrawArtboard(), [artboard]);
  // Insets are counted from each edge: in a width of 1000, a viewport at 200 that is 500 wide
  // leaves 300 on the right.
  const right = width - viewport.x - viewport.width;
  const bottom = height - viewport.y - viewport.height;
  // The last part of a transform acts first, so the corner of the viewport is brought to the
  // element's own corner before zoom and pan apply. "--pixel" is the length that shows as one
  // pixel on screen, 0.5px at zoom 2 and 4px at zoom 0.25; the floor of 0.05 caps it at 20px. The
  // cast is needed because CSSProperties knows no custom properties.
  const style = {
    width,
    height,
    transform: `${artboardTransform(viewport, zoom, viewPan)} translate(${-viewport.x}px, ${-viewport.y}px)`,
    '--pixel': `${1 / Math.max(0.05, zoom)}px`,
    '--view': `inset(${viewport.y}px ${right}px ${bottom}px ${viewport.x}px)`,
  } as CSSProperties;
  // The upper canvas has exactly one pixel for each proxy pixel, which the tinting of masks relies
  // on. A cancelled pointer is handled like a released one, so a drag that the system breaks off
  // ends as well. The refs come from hooks called within the markup, so these elements must not
  // become conditional.
  return (
    <div
      style={style}
      className={classNames(styles.artboard, isSpaceHeld && styles.grab, isPanning && styles.grabbing)}
    >
      <div className={styles.ground} style={{ inset: `${viewport.y}px ${right}px ${bottom}px ${viewport.x}px` }} />
      <canvas ref={useElementRef('artboard')} className={styles.picture} />
      <PictureDetail isHidden={compareOriginal} />
      {compareOriginal && <PictureDetail isOriginal />}
      {splitCompareOn && <SplitCompare />}
      <canvas
        ref={useElementRef('interaction')}
        width={width}
        height={height}
        className={styles.picture}
        onPointerEnter={({ nativeEvent }) => pointerTools.updateBrushCursor(nativeEvent)}
        onPointerDown={({ nativeEvent }) => pointerTools.handleCanvasPointerDown(nativeEvent)}
        onPointerMove={({ nativeEvent }) => pointerTools.handleCanvasPointerMove(nativeEvent)}
        onPointerUp={({ nativeEvent }) => pointerTools.handleCanvasPointerUp(nativeEvent)}
        onPointerCancel={({ nativeEvent }) => pointerTools.handleCanvasPointerUp(nativeEvent)}
        onPointerLeave={({ nativeEvent }) => pointerTools.handleCanvasPointerLeave(nativeEvent)}
        onContextMenu={({ nativeEvent }) => layers.openLayerContextMenu(nativeEvent)}
      />
      <div className={styles.marks}>
        <RegionFrames />
        <SelectionFrame />
        <div ref={useElementRef('brushCursor')} hidden className={styles.brush} />
      </div>
      <CropFrame />
      <LayerFrame />
      <CloneSample />
    </div>
  );
}
