import { isOriginalLayer } from '../engine/document/layerEdits.ts';
import { defaultTileSize, listGridTiles } from '../engine/geometry/listGridTiles.ts';
import type { CanvasRect, PersonalCanvasDocument } from '../engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasRasterEngine } from '../engine/PersonalCanvasRasterEngine.ts';
import type { RasterImage } from '../engine/pixels/RasterImage.ts';
import { wholeRect } from '../engine/pixels/rasterRegions.ts';
import { clampRect, scaleRect } from '../engine/geometry/rects.ts';
import { encodeRasterAs } from './canvasPictures.ts';
import type { EditorTile } from './editorProps.ts';

/** Holds its pixels until they are encoded, then only the file. */
interface KeptTile extends CanvasRect {
  content: RasterImage | Blob;
}

/** By layer and place. */
const keptTiles = new WeakMap<PersonalCanvasRasterEngine, Map<string, Map<string, KeptTile>>>();

/**
 * The full-size tiles of the painted layers, as PNG. All pixels are taken before the first wait, so that a stroke drawn
 * meanwhile is either whole in the save or not in it; and only what was painted since the last call is encoded again.
 */
export async function collectRepairTiles(
  engine: PersonalCanvasRasterEngine,
  document: PersonalCanvasDocument,
): Promise<EditorTile[]> {
  const layers = document.layers.filter((layer) => layer.kind === 'raster' && !isOriginalLayer(layer));
  const tiles = layers.flatMap(({ id }) => takeTiles(engine, id).map((tile) => ({ layerId: id, tile })));
  const encoded: EditorTile[] = [];
  for (const { layerId, tile } of tiles) {
    const { x, y, width, height, content } = tile;
    const blob = content instanceof Blob ? content : await encodeRasterAs(content, 'png');
    tile.content = blob;
    encoded.push({ layerId, x, y, width, height, blob });
  }
  return encoded;
}

function takeTiles(engine: PersonalCanvasRasterEngine, layerId: string): KeptTile[] {
  const layers = keptTiles.get(engine) ?? new Map<string, Map<string, KeptTile>>();
  keptTiles.set(engine, layers);
  const known = layers.get(layerId);
  const tiles = known ?? new Map<string, KeptTile>();
  layers.set(layerId, tiles);

  const { fullResolution, proxy } = engine;
  const { width, height } = fullResolution;
  const painted = engine.dirtyRects.get(layerId);
  engine.dirtyRects.delete(layerId);
  const changed = known
    ? painted && clampRect(scaleRect(painted, width / proxy.width, height / proxy.height), width, height)
    : wholeRect(fullResolution);
  if (changed) {
    for (const place of listGridTiles(changed, defaultTileSize, width, height)) tiles.delete(toKey(place));
    for (const { image, ...place } of engine.getFullResolutionLayerTiles(layerId, defaultTileSize, changed)) {
      tiles.set(toKey(place), { ...place, content: image });
    }
  }
  return [...tiles.values()].toSorted((a, b) => a.y - b.y || a.x - b.x);
}

const toKey = ({ x, y }: CanvasRect): string => `${x}:${y}`;
