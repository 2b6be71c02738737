/*
 * Shows at the pointer what the active tool would do there, by a CSS cursor and by a ring as large
 * as the brush. An update takes the same position twice: the document point goes to the hit tests
 * of the crop tool or the layer drags, the client position is turned into proxy coordinates for
 * the ring. Nothing is kept between updates.
 */
import type { CropHandle } from '../../engine/geometry/cropGeometry.ts';
import { brushSizeToProxy } from '../../engine/geometry/editorView.ts';
import type { CanvasPoint } from '../../engine/document/PersonalCanvasDocument.ts';
import type { EditorCore } from '../createEditor.ts';
import { isBrushTool } from '../editorTools.ts';
import type { createCropTool } from './createCropTool.ts';
import type { createLayerDrags } from './createLayerDrags.ts';

const cropCursors: Record<CropHandle, string> = {
  nw: 'nwse-resize',
  se: 'nwse-resize',
  ne: 'nesw-resize',
  sw: 'nesw-resize',
  n: 'ns-resize',
  s: 'ns-resize',
  e: 'ew-resize',
  w: 'ew-resize',
  move: 'move',
};

/**
 * No handle means that a drag draws a new frame, hence the crosshair.
 */
export const cropHandleCursor = (handle: CropHandle | null): string => (handle ? cropCursors[handle] : 'crosshair');

/** Shows at the pointer what a press would do. */
export function createBrushCursor(
  { store, elements, artboard }: EditorCore,
  { findCropHandle }: ReturnType<typeof createCropTool>,
  { findLayerCursor }: ReturnType<typeof createLayerDrags>,
) {
  function updateBrushCursor(event: Pick<PointerEvent, 'clientX' | 'clientY'>, point: CanvasPoint): void {
    const { activeTool, brushOptions, document, pointerOperation } = store.get();
    const { interaction, brushCursor: ring } = elements;
    if (interaction) {
      // An empty string from findLayerCursor removes the inline cursor, so the stylesheet applies
      // again.
      interaction.style.cursor =
        activeTool === 'crop' ? cropHandleCursor(findCropHandle(point)) : findLayerCursor(point);
    }
    if (!ring) return;
    const isBrush = isBrushTool(activeTool) || activeTool === 'selection-brush';
    ring.hidden = !isBrush || pointerOperation?.mode === 'pan'; // the picture moves away under it
    const { x, y } = artboard.toProxyPoint(event);
    const size = brushSizeToProxy(brushOptions.size, document.width, document.proxyWidth);
    // Half the size is taken off to centre the ring: 40px wide at x 100, it starts at 80.
    Object.assign(ring.style, {
      width: `${size}px`,
      height: `${size}px`,
      transform: `translate(${x - size / 2}px, ${y - size / 2}px)`,
    });
  }

  function hideBrushCursor(): void {
    if (elements.brushCursor) elements.brushCursor.hidden = true;
  }

  return { updateBrushCursor, hideBrushCursor };
}
