/*
 * Decides what a press grabs among texts and pictures, and turns the following moves into document
 * changes. The press yields an operation that carries the layer's geometry at that moment;
 * dragLayer hands it to the drag geometry together with the current document and point. Whether a
 * layer can be grabbed depends on the active tool. The cursor uses the same handle tests as the
 * press, so changes to one usually concern the other.
 */
import { hitTestLayerCorner } from '../../engine/geometry/layerGeometry.ts';
import type {
  CanvasPoint,
  ImageLayer,
  PersonalCanvasLayer,
  TextLayer,
} from '../../engine/document/PersonalCanvasDocument.ts';
import {
  clonePerspective,
  coversPoint,
  pickPerspectiveCorner,
  pointInPerspective,
} from '../../engine/geometry/perspective.ts';
import type { EditorCore } from '../createEditor.ts';
import type { EditorToolId } from '../editorTools.ts';
import { listOwnStrokes } from '../listStrokeLayers.ts';
import type { createTextLayers } from '../layers/createTextLayers.ts';
import type {
  CanvasPointerOperation,
  LayerOperation,
  PerspectiveOperation,
  PointerPath,
} from './CanvasPointerOperation.ts';
import { applyLayerTransform, applyPerspectiveDrag } from './dragGeometry.ts';

type BoxLayer = TextLayer | ImageLayer;

/**
 * A tool that isn't listed handles no layer: isHandled is false for it.
 */
const kindsOfTool: Partial<Record<EditorToolId, readonly PersonalCanvasLayer['kind'][]>> = {
  move: ['text', 'image'],
  text: ['text'],
  image: ['image'],
  perspective: ['image'],
};

/** Moves and resizes texts and pictures, and stretches pictures by their corners. */
export function createLayerDrags(
  { store, dispatch, layers }: EditorCore,
  { addTextLayer }: ReturnType<typeof createTextLayers>,
) {
  /** Whether the active tool works on the layer. */
  const isHandled = (layer: PersonalCanvasLayer | undefined): layer is BoxLayer =>
    layer?.visible === true && (kindsOfTool[store.get().activeTool]?.includes(layer.kind) ?? false);

  // The order settles who gets the press: the active layer's corners come before a layer that may
  // lie over them, then the topmost hit, then the empty canvas. The perspective tool works on the
  // active layer alone and selects no other.
  function startLayerDrag(path: PointerPath): CanvasPointerOperation | null {
    const { activeTool } = store.get();
    const { documentStart: point } = path;
    const active = layers.findActiveLayer();
    if (activeTool === 'perspective') return isHandled(active) ? startPerspectiveDrag(active, path) : null;

    const resizeHandle = findResizeHandle(active, point);
    // findResizeHandle has already checked isHandled; here the test narrows the type.
    if (resizeHandle && isHandled(active)) {
      return { ...grabLayer(active, path, 'layer-resize'), mode: 'layer-resize', resizeHandle };
    }
    const hit = findHit(point, active);
    if (!hit) return pressBesideLayers(path);
    dispatch({ type: 'layer/select', layerId: hit.id });
    const drag = grabLayer(hit, path, 'layer-move');
    const perspectiveOrigin = readPerspective(hit);
    // A picture with perspective is moved by its four corners, others by their box, so the two
    // need different operations.
    return perspectiveOrigin
      ? { ...drag, mode: 'perspective-move', perspectiveOrigin }
      : { ...drag, mode: 'layer-move' };
  }

  /** The topmost layer that is seen at the point; the chosen one is taken by its clear parts too. */
  function findHit(point: CanvasPoint, chosen?: PersonalCanvasLayer): BoxLayer | undefined {
    // The chosen layer gets no precedence in the stack: a layer above it that is pressed still
    // wins.
    const isHit = (layer: PersonalCanvasLayer): layer is BoxLayer =>
      isHandled(layer) &&
      (layer === chosen ? coversPoint(layer, point, layers.findTolerance()) : layers.isPressed(layer, point));
    return store.get().document.layers.findLast(isHit);
  }

  /** What was pressed and not dragged is what is seen there. */
  function clickLayer(path: PointerPath): void {
    if (store.get().activeTool === 'perspective') return;
    // Called without a chosen layer, unlike at the press. A click on a clear part of the active
    // layer thus selects what shows through it, or counts as a press beside the layers.
    const hit = findHit(path.documentStart);
    if (hit) dispatch({ type: 'layer/select', layerId: hit.id });
    else pressBesideLayers(path);
  }

  function startPerspectiveDrag(layer: BoxLayer, path: PointerPath): PerspectiveOperation | null {
    const perspectiveOrigin = readPerspective(layer);
    if (!perspectiveOrigin || layer.locked) return null;
    const drag = { ...grabLayer(layer, path, 'perspective'), perspectiveOrigin };
    // Corners are tried before the inside, because the tolerance around a corner reaches into the
    // picture.
    const perspectiveCorner = pickPerspectiveCorner(path.documentStart, perspectiveOrigin, layers.findTolerance());
    if (perspectiveCorner) return { ...drag, mode: 'perspective-corner', perspectiveCorner };
    return pointInPerspective(path.documentStart, perspectiveOrigin) ? { ...drag, mode: 'perspective-move' } : null;
  }

  function pressBesideLayers(path: PointerPath): CanvasPointerOperation | null {
    const { activeTool } = store.get();
    if (activeTool === 'text') addTextLayer(path.documentStart);
    if (activeTool !== 'move') return null;
    // findHit knows just the kinds that the tool handles. A layer found here is selected, but the
    // drag still pans the view.
    const layer = layers.hitTestLayer(path.documentStart);
    if (layer) dispatch({ type: 'layer/select', layerId: layer.id });
    return { ...path, mode: 'pan' };
  }

  function grabLayer(layer: BoxLayer, path: PointerPath, action: string) {
    const { document, rasterEngine } = store.get();
    const { id: layerId, kind: layerKind, x, y, width, height, rotation } = layer;
    const transformOrigin = {
      x,
      y,
      width,
      height,
      rotation,
      ...(layer.kind === 'text' && { fontSize: layer.fontSize }),
    };
    // One mergeKey serves the whole drag, as the operation is built once. The time in it tells a
    // later drag of the same layer apart. Without a raster engine no strokes go along.
    return {
      ...path,
      layerId,
      layerKind,
      transformOrigin,
      strokeIds: rasterEngine ? listOwnStrokes(document, rasterEngine, layer) : [],
      mergeKey: `${action}-${layerId}-${Date.now()}-${path.pointerId}`,
    };
  }

  // A picture with perspective has no box corners to resize by; its own corners are dragged with
  // the perspective tool.
  const findResizeHandle = (layer: PersonalCanvasLayer | undefined, point: CanvasPoint) =>
    isHandled(layer) && !readPerspective(layer) ? hitTestLayerCorner(point, layer, layers.findTolerance()) : null;

  function dragLayer(operation: LayerOperation | PerspectiveOperation, point: CanvasPoint): void {
    // Read anew at each step, while the starting geometry comes from the operation.
    const { document } = store.get();
    const isPlain = operation.mode === 'layer-move' || operation.mode === 'layer-resize';
    dispatch(
      isPlain ? applyLayerTransform(document, operation, point) : applyPerspectiveDrag(document, operation, point),
    );
  }

  /** The pointer's look over the active layer; none when the tool has nothing to do with it. */
  function findLayerCursor(point: CanvasPoint): string {
    const { activeTool } = store.get();
    const layer = layers.findActiveLayer();
    if (!isHandled(layer)) return '';
    // Tests run from the smallest target to the largest: corner, handle, then the whole layer.
    // Otherwise 'move' would hide the corners.
    const perspective = readPerspective(layer);
    if (perspective && pickPerspectiveCorner(point, perspective, layers.findTolerance())) return 'crosshair';
    const handle = findResizeHandle(layer, point);
    if (handle) return handle === 'nw' || handle === 'se' ? 'nwse-resize' : 'nesw-resize';
    if (coversPoint(layer, point, layers.findTolerance())) return 'move';
    // Beside the layer, the move tool pans.
    if (activeTool === 'move') return 'grab';
    return activeTool === 'text' ? 'text' : 'default';
  }

  return { startLayerDrag, dragLayer, clickLayer, findLayerCursor };
}

const readPerspective = (layer: BoxLayer) => (layer.kind === 'image' ? clonePerspective(layer.perspective) : undefined);
