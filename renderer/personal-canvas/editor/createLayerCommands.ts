import { createPersonalCanvasId } from '../engine/document/createPersonalCanvasId.ts';
import { isOriginalLayer, updateImageLayer } from '../engine/document/layerEdits.ts';
import { findOutline, offsetPerspective } from '../engine/geometry/perspective.ts';
import type {
  CanvasPoint,
  ImageLayer,
  PersonalCanvasLayer,
  RasterLayer,
} from '../engine/document/PersonalCanvasDocument.ts';
import { createRepairLayer } from '../engine/document/personalCanvasLayers.ts';
import { findWayInside } from '../engine/geometry/rects.ts';
import { hasCustomAdjustments } from '../engine/layers/psdLayers.ts';
import { activeLayerOf } from './activeLayerOf.ts';
import type { createArtboard } from './createArtboard.ts';
import { createLayerPicking } from './createLayerPicking.ts';
import type { EditorContext } from './EditorContext.ts';
import { findTopLayers } from './findTopLayers.ts';
import { listOwnStrokes } from './listStrokeLayers.ts';

/** How far a copy lies from its original, in document pixels. */
const copyOffset = 24;

export function createLayerCommands(context: EditorContext, artboard: ReturnType<typeof createArtboard>) {
  const { store, dispatch, showEditorToast } = context;
  const picking = createLayerPicking(context);

  const findLayer = (layerId: string | null): PersonalCanvasLayer | undefined =>
    store.get().document.layers.find(({ id }) => id === layerId);

  const findActiveLayer = (): PersonalCanvasLayer | undefined => activeLayerOf(store.get().document);

  function copyLayer({ id, name }: PersonalCanvasLayer): void {
    store.set({ layerClipboard: id });
    showEditorToast(`已复制“${name}”，按 Ctrl+V 粘贴。`);
  }

  function pasteLayer(): void {
    const layer = findLayer(store.get().layerClipboard);
    if (layer) {
      duplicateLayer(layer);
    } else {
      store.set({ layerClipboard: null });
      showEditorToast('剪贴板中的图层已不存在，请重新复制。', 'warning');
    }
  }

  /** Lays a copy, retouched as the layer is, right above it and what was painted on it, and makes it active. */
  function duplicateLayer(layer: PersonalCanvasLayer): void {
    const { document, rasterEngine } = store.get();
    if (!rasterEngine) return;
    const place = document.layers.findIndex(({ id }) => id === layer.id);
    const index = layer.kind === 'image' ? findPaintIndex(place) : place + 1;
    const strokeIds = listOwnStrokes(document, rasterEngine, layer);
    const copies = [layer, ...document.layers.filter(({ id }) => strokeIds.includes(id))].map((source) => {
      const copy = createCopy(source);
      const picture = rasterEngine.getImageSource(source.id);
      if (picture) rasterEngine.setImageSource(copy.id, picture);
      if (source.kind === 'raster') rasterEngine.duplicateRaster(source.id, copy.id);
      return copy;
    });
    moveCopy(copies);
    const mergeKey = `copy-${copies[0]!.id}`;
    for (const copy of copies.toReversed()) dispatch({ type: 'layer/add', layer: copy, index, mergeKey });
    showEditorToast(`已复制“${layer.name}”。`, 'success');
  }

  function createCopy(layer: PersonalCanvasLayer): PersonalCanvasLayer {
    const own = {
      id: createPersonalCanvasId(layer.kind === 'raster' ? 'repair' : layer.kind),
      createdAt: Date.now(),
      name: `${layer.name} 副本`,
      visible: true,
      locked: false,
    };
    if (layer.kind !== 'raster') return { ...layer, ...own };
    const stored = { imagePath: undefined, tilePaths: undefined, tiles: undefined };
    return { ...layer, ...own, ...stored, role: isOriginalLayer(layer) ? 'merged' : layer.role };
  }

  /** Moves a text or picture, with what was painted on it, a little away from its original. */
  function moveCopy(layers: PersonalCanvasLayer[]): void {
    const [copy] = layers;
    if (copy?.kind !== 'text' && copy?.kind !== 'image') return;
    const { document } = store.get();
    const [right, down] = findWayInside(findOutline(copy), document, copyOffset);
    const place = { x: copy.x + right, y: copy.y + down };
    if (copy.kind === 'text') {
      Object.assign(copy, place);
    } else {
      const perspective = copy.perspective && offsetPerspective(copy.perspective, right, down);
      const ids = layers.map(({ id }) => id);
      updateImageLayer({ ...document, layers }, copy.id, { ...place, perspective }, ids);
    }
  }

  function deleteEditorLayer(layer: PersonalCanvasLayer): void {
    const { document, rasterEngine } = store.get();
    if (!canDelete(layer)) return;
    const strokeIds = rasterEngine ? listOwnStrokes(document, rasterEngine, layer) : [];
    dispatch({ type: 'layer/delete', layerId: layer.id, strokeIds });
  }

  /** A copy and a deletion: a later paste finds the layer gone, and says so. */
  function cutLayer(layer: PersonalCanvasLayer): void {
    if (!canDelete(layer)) return;
    copyLayer(layer);
    deleteEditorLayer(layer);
  }

  /** A new layer to paint on, below everything that changes what is painted, unless another place is given. */
  function createStrokeTargetLayer(
    name = '新修复图层',
    index = findPaintIndex(),
    mergeKey?: string,
  ): RasterLayer | null {
    const { rasterEngine } = store.get();
    if (!rasterEngine) return null;
    const layer = createRepairLayer(name);
    rasterEngine.createEmptyRaster(layer.id);
    dispatch({ type: 'layer/add', layer, index, mergeKey: mergeKey ?? layer.id });
    return layer;
  }

  /** The layer right below a picture that takes what a stroke has painted beside the picture. */
  function findLayerBelow(picture: ImageLayer): string | null {
    const { document, rasterEngine, undoStack } = store.get();
    let index = document.layers.findIndex(({ id }) => id === picture.id);
    while (isIdle(document.layers[index - 1])) index -= 1; // its sliders may still be moved, and mean the repair, too
    const below = document.layers[index - 1];
    if (isPaintable(below) && !rasterEngine?.missingTiles.has(below.id)) return below.id;
    // All layers that one stroke needs come and go in one step.
    const latest = undoStack.at(-1)?.mergeKey;
    const mergeKey = document.layers.some(({ id }) => id === latest) ? latest : undefined;
    const layer = createStrokeTargetLayer(undefined, index, mergeKey);
    dispatch({ type: 'layer/select', layerId: document.activeLayerId });
    return layer?.id ?? null;
  }

  /** Right above what was painted on the layer at this place in the stack, but below texts and other pictures. */
  function findPaintIndex(lowest = 0): number {
    const { layers } = store.get().document;
    const next = layers.findIndex(({ kind }, index) => index > lowest && kind !== 'raster');
    return next < 0 ? layers.length : next;
  }

  /**
   * The layer that takes a stroke through these document points: the active one, else the one beside the place of a new
   * layer. Moving the view makes another layer active; a new one after each time would soon slow everything down.
   */
  function currentEditableRaster(points: readonly CanvasPoint[] = [], reach = 0): RasterLayer | null {
    const { document, rasterEngine } = store.get();
    if (!rasterEngine) return null;
    const highest = Math.max(0, ...findTopLayers(document, rasterEngine, points, reach));
    const place = findPaintIndex(highest);
    const near = document.layers.slice(highest, place);
    const isUsable = (layer?: PersonalCanvasLayer): layer is RasterLayer =>
      isPaintable(layer) && near.includes(layer) && !rasterEngine.missingTiles.has(layer.id);
    return [findActiveLayer(), near.at(-1)].find(isUsable) ?? createStrokeTargetLayer(undefined, place);
  }

  function openLayerContextMenu(event: MouseEvent): void {
    event.preventDefault();
    event.stopPropagation();
    const isByKey = event.button < 0; // which says nothing of a place
    const hit = isByKey ? null : picking.hitTestLayer(artboard.proxyToDocumentPoint(artboard.toProxyPoint(event)));
    if (hit) dispatch({ type: 'layer/select', layerId: hit.id });
    const layer = hit ?? findActiveLayer();
    store.set({ layerContextMenu: { x: event.clientX, y: event.clientY, layerId: layer?.id ?? null } });
  }

  return {
    findLayer,
    findActiveLayer,
    copyLayer,
    cutLayer,
    pasteLayer,
    duplicateLayer,
    deleteEditorLayer,
    createStrokeTargetLayer,
    findLayerBelow,
    findPaintIndex,
    currentEditableRaster,
    ...picking,
    openLayerContextMenu,
  };
}

export const canDelete = (layer: PersonalCanvasLayer): boolean => !layer.locked && !isOriginalLayer(layer);

const isPaintable = (layer: PersonalCanvasLayer | undefined): layer is RasterLayer =>
  layer?.kind === 'raster' && layer.visible && !layer.locked && !layer.carried && !isOriginalLayer(layer);

const isIdle = (layer: PersonalCanvasLayer | undefined): boolean =>
  layer?.kind === 'adjustment' && !hasCustomAdjustments(layer.adjustments);
