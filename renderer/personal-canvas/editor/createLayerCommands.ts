import { clamp } from '../../../shared/clamp.ts';
import { createPersonalCanvasId } from '../engine/document/createPersonalCanvasId.ts';
import { isOriginalLayer } from '../engine/document/layerEdits.ts';
import { coversPoint, offsetPerspective } from '../engine/geometry/perspective.ts';
import type {
  CanvasPoint,
  ImageLayer,
  PersonalCanvasLayer,
  RasterLayer,
  TextLayer,
} from '../engine/document/PersonalCanvasDocument.ts';
import { createRepairLayer } from '../engine/document/personalCanvasLayers.ts';
import { activeLayerOf } from './activeLayerOf.ts';
import type { createArtboard } from './createArtboard.ts';
import type { EditorContext } from './EditorContext.ts';
import { listOwnStrokes, listStrokeLayers } from './listStrokeLayers.ts';

/** How far a copy lies from its original, in document pixels. */
const copyOffset = 24;

export function createLayerCommands(
  { store, dispatch, showEditorToast }: EditorContext,
  artboard: ReturnType<typeof createArtboard>,
) {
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

  /** Lays a copy right above the layer, and above what was painted on it, and makes it active. */
  function duplicateLayer(layer: PersonalCanvasLayer): void {
    const { document, rasterEngine } = store.get();
    if (!rasterEngine) return;
    const copy = createCopy(layer);
    if (copy.kind === 'raster') rasterEngine.duplicateRaster(layer.id, copy.id);
    const picture = copy.kind === 'image' && rasterEngine.getImageSource(layer.id);
    if (picture) rasterEngine.setImageSource(copy.id, picture);
    const strokes = layer.kind === 'image' ? listStrokeLayers(document, layer.id) : [];
    const { id: highestId } = strokes.at(-1) ?? layer;
    const index = document.layers.findIndex(({ id }) => id === highestId);
    dispatch({ type: 'layer/add', layer: copy, ...(index >= 0 && { index: index + 1 }) });
    showEditorToast(`已复制“${layer.name}”。`, 'success');
  }

  function createCopy(layer: PersonalCanvasLayer): PersonalCanvasLayer {
    const own = {
      id: createPersonalCanvasId(layer.kind === 'raster' ? 'repair' : layer.kind),
      createdAt: Date.now(),
      name: `${layer.name} 副本`,
      locked: false,
    };
    if (layer.kind === 'adjustment') return { ...layer, ...own };
    if (layer.kind === 'raster') {
      const stored = { imagePath: undefined, tilePaths: undefined, tiles: undefined };
      return { ...layer, ...own, ...stored, role: isOriginalLayer(layer) ? 'merged' : layer.role };
    }
    const place = findCopyPlace(layer);
    if (layer.kind === 'text' || !layer.perspective) return { ...layer, ...own, ...place };
    const perspective = offsetPerspective(layer.perspective, place.x - layer.x, place.y - layer.y);
    return { ...layer, ...own, ...place, perspective };
  }

  function findCopyPlace({ x, y, width, height }: TextLayer | ImageLayer): CanvasPoint {
    const { document } = store.get();
    return {
      x: clamp(x + copyOffset, 0, Math.max(0, document.width - width)),
      y: clamp(y + copyOffset, 0, Math.max(0, document.height - height)),
    };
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
  function createStrokeTargetLayer(name = '新修复图层', index = findPaintIndex()): RasterLayer | null {
    const { rasterEngine } = store.get();
    if (!rasterEngine) return null;
    const layer = createRepairLayer(name);
    rasterEngine.createEmptyRaster(layer.id);
    dispatch({ type: 'layer/add', layer, index, mergeKey: layer.id });
    return layer;
  }

  function findPaintIndex(): number {
    const { layers } = store.get().document;
    const firstAdjustment = layers.findIndex(({ kind }) => kind === 'adjustment');
    return firstAdjustment < 0 ? layers.length : firstAdjustment;
  }

  /**
   * The layer that takes a stroke through these document points: the active one, else the one beside the place of a new
   * layer. Moving the view makes another layer active; a new one after each time would soon slow everything down. Below
   * a picture that the stroke touches, nothing would be seen of it.
   */
  function currentEditableRaster(points: readonly CanvasPoint[] = [], reach = 0): RasterLayer | null {
    const { document, rasterEngine } = store.get();
    const { layers } = document;
    const touched = layers.findLastIndex(
      (layer) => layer.kind === 'image' && layer.visible && points.some((point) => coversPoint(layer, point, reach)),
    );
    const place = Math.max(findPaintIndex(), touched + 1);
    const highest = place > touched + 1 ? place - 1 : place;
    const near = layers.slice(touched + 1, highest + 1); // others may lie above a text, and cover it
    const isUsable = (layer?: PersonalCanvasLayer): layer is RasterLayer =>
      isPaintable(layer) && near.includes(layer) && !rasterEngine?.missingTiles.has(layer.id);
    return [findActiveLayer(), layers[highest]].find(isUsable) ?? createStrokeTargetLayer(undefined, place);
  }

  /** What lies under a document point, else the topmost layer that changes the picture as a whole. */
  function hitTestLayer(point: CanvasPoint): PersonalCanvasLayer | null {
    const tolerance = findTolerance();
    const shown = store
      .get()
      .document.layers.filter(({ visible }) => visible)
      .toReversed();
    const hit = shown.find(
      (layer) => (layer.kind === 'text' || layer.kind === 'image') && coversPoint(layer, point, tolerance),
    );
    const isBehind = (layer: PersonalCanvasLayer): boolean =>
      layer.kind === 'adjustment' || (layer.kind === 'raster' && !isOriginalLayer(layer));
    return hit ?? shown.find(isBehind) ?? null;
  }

  /** Twelve pixels of the screen in document pixels: how near a press must come to a handle or an edge. */
  function findTolerance(): number {
    const { document, zoom } = store.get();
    return (12 * document.width) / Math.max(0.01, document.proxyWidth * zoom);
  }

  function openLayerContextMenu(event: MouseEvent): void {
    event.preventDefault();
    event.stopPropagation();
    const isByKey = event.button < 0; // which says nothing of a place
    const hit = isByKey ? null : hitTestLayer(artboard.proxyToDocumentPoint(artboard.toProxyPoint(event)));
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
    currentEditableRaster,
    hitTestLayer,
    findTolerance,
    openLayerContextMenu,
  };
}

export const canDelete = (layer: PersonalCanvasLayer): boolean => !layer.locked && !isOriginalLayer(layer);

const isPaintable = (layer: PersonalCanvasLayer | undefined): layer is RasterLayer =>
  layer?.kind === 'raster' && layer.visible && !layer.locked && !layer.carried && !isOriginalLayer(layer);
