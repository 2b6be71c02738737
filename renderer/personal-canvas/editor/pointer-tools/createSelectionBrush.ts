/*
 * Turns a pointer drag into a change of the selection in three calls: one makes the operation, one
 * is run for each new piece of the path, one commits the result. The operation carries two
 * proxy-sized masks between the calls, the selection as it was at the start and the stroke alone.
 * They serve the live tint and the pixel count in the message, while the stored selection is
 * worked out from the whole path in document points.
 */
import { combineMasks } from '../../engine/pixels/CoverageMask.ts';
import { brushSizeToProxy } from '../../engine/geometry/editorView.ts';
import { brushSelection } from '../../engine/selections/brushSelection.ts';
import { paintStrokeSegment } from '../../engine/brushes/strokeMask.ts';
import type { EditorCore } from '../createEditor.ts';
import { selectionToProxyMask } from '../selectionToProxyMask.ts';
import type { PointerPath, SelectionBrushOperation } from './CanvasPointerOperation.ts';
import { type Tint, tintCoverage } from './tintCoverage.ts';

/**
 * Full coverage of 255 is drawn at alpha 132, about half opaque, while a soft edge covered by 60
 * keeps its 60.
 */
const tints: Record<SelectionBrushOperation['selectionBrushMode'], Tint> = {
  add: { colour: [68, 190, 236], maxAlpha: 132 },
  subtract: { colour: [244, 86, 86], maxAlpha: 132 },
};

/** Paints a selection, or away from it. */
export function createSelectionBrush({ store, elements, artboard, selectionTrail, showEditorToast }: EditorCore) {
  function startSelectionBrush(path: PointerPath, isSubtracting: boolean): SelectionBrushOperation {
    const { document, selectionToolOptions } = store.get();
    const { selection, proxyWidth, proxyHeight } = document;
    // Without its soft edge, which is laid on again at the end: otherwise the selection would grow with every dab.
    const mask = selectionToProxyMask(selection && { ...selection, feather: 0 }, document);
    const operation: SelectionBrushOperation = {
      ...path,
      mode: 'selection-brush',
      selectionMask: mask ?? new Uint8Array(proxyWidth * proxyHeight),
      selectionStrokeMask: new Uint8Array(proxyWidth * proxyHeight),
      selectionBrushMode: isSubtracting ? 'subtract' : selectionToolOptions.mode,
    };
    // What the path holds so far is painted at once, without waiting for the first move.
    continueSelectionBrush(operation);
    return operation;
  }

  /** Paints from the last point but one to the last. */
  function continueSelectionBrush({ points, selectionStrokeMask, selectionBrushMode }: SelectionBrushOperation): void {
    const { document, brushOptions } = store.get();
    const { width, proxyWidth, proxyHeight } = document;
    // Two points make one segment, so this must run after each point that is added, or the mask
    // gets a gap. A brush that comes out as 0.4 proxy pixels is painted as 1.
    const dirtyRect = paintStrokeSegment(selectionStrokeMask, proxyWidth, proxyHeight, points.slice(-2), {
      size: Math.max(1, brushSizeToProxy(brushOptions.size, width, proxyWidth)),
      hardness: brushOptions.hardness,
      opacity: 100,
    });
    if (dirtyRect) tintCoverage(elements.interaction, selectionStrokeMask, dirtyRect, tints[selectionBrushMode]);
  }

  function finishSelectionBrush(operation: SelectionBrushOperation): void {
    const { points, selectionMask, selectionStrokeMask, selectionBrushMode: mode } = operation;
    const { document, brushOptions } = store.get();
    artboard.clearStrokePreview();
    const stroke = {
      points: points.map(artboard.proxyToDocumentPoint),
      brush: { ...brushOptions, opacity: 100 },
      mode,
    };
    // Starts from the selection in the store with its soft edge, not from the mask taken at the
    // start.
    const selection = brushSelection(document.selection, stroke, document);
    selectionTrail.changeSelection({ type: 'selection/set', selection });
    // A pixel counts as soon as it is covered at all, so soft edges count in full and the message
    // says "about".
    const selectedPixels = combineMasks(selectionMask, selectionStrokeMask, mode).filter(Boolean).length;
    const verb = mode === 'add' ? '添加' : '减去';
    if (selection) showEditorToast(`选区画笔已${verb}约 ${selectedPixels.toLocaleString()} 个预览像素。`, 'success');
    else showEditorToast('当前选区已清空。');
  }

  return { startSelectionBrush, continueSelectionBrush, finishSelectionBrush };
}
