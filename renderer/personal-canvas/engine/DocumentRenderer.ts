import { applyAdjustments } from './adjustments/applyAdjustments.ts';
import { renderAdjustments } from './adjustments/renderAdjustments.ts';
import { composeLayers, drawMaskedLayer, listShownLayers, type LayerView } from './layers/composeLayers.ts';
import type { CoverageMask } from './pixels/CoverageMask.ts';
import { isSameContent, writeContent, type ContentText } from './document/documentText.ts';
import { encodeRaster } from './pixels/encodeRaster.ts';
import { LayerRasters } from './LayerRasters.ts';
import { defaultTileSize, listGridTiles, toGridSize } from './geometry/listGridTiles.ts';
import type {
  CanvasRect,
  ImageLayer,
  PersonalCanvasDocument,
  PersonalCanvasLayer,
  RasterLayer,
  TextLayer,
} from './document/PersonalCanvasDocument.ts';
import type { PersonalCanvasSelection } from './selections/PersonalCanvasSelection.ts';
import { cloneRaster, type RasterImage } from './pixels/RasterImage.ts';
import { findCarriedPart } from './layers/drawCarriedStrokes.ts';
import {
  rasterizeCarriedStrokes,
  rasterizeImageLayer,
  rasterizeImageRegion,
  rasterizeTextLayer,
  rasterizeTextRegion,
} from './layers/rasterizeLayer.ts';
import { rasterizeSelection } from './selections/rasterizeSelection.ts';
import { cropRasterToDocumentRect, findContentRect, readRasterRegion, wholeRect } from './pixels/rasterRegions.ts';
import { clampRect, growRect, isEmptyRect, scaleRect } from './geometry/rects.ts';
import { rasterizeSelectionRegion, scaleSelection } from './selections/selectionRegions.ts';

/** How far the sharpness of an adjustment layer looks around. */
const sharpnessReach = 3;
/** Beside one for each layer. */
const spareMasks = 6;

/** The document as last drawn on the proxy. */
interface Composite {
  picture: RasterImage;
  /** Of each shown layer. */
  contents: ContentText[];
  below: LowerLayers | null;
  changeCount: number;
}

interface DrawnLayer {
  content: ContentText;
  /** The picture or painted pixels that it was drawn from. */
  source: CanvasImageSource | RasterImage | null;
  raster: RasterImage | null;
}

/** The lowest shown layers in one picture: while a slider moves, only what lies above them is drawn. */
interface LowerLayers {
  count: number;
  picture: RasterImage;
}

/** Draws a document from the pixels of its layers, on the proxy or at full size. */
export class DocumentRenderer extends LayerRasters {
  #latest: Composite | null = null;
  #proxyMasks: { content: ContentText; mask: CoverageMask }[] = [];
  /** By layer, as last drawn on the proxy. */
  #drawnLayers = new Map<string, DrawnLayer>();

  /** The whole document at the proxy's size. The same picture is handed out until something in it changes. */
  renderComposite(document: PersonalCanvasDocument): RasterImage {
    const { width, height } = document;
    const layers = listShownLayers(document.layers);
    const contents = layers.map((layer) => writeContent({ width, height, layer }));
    const latest = this.#latest?.changeCount === this.changeCount ? this.#latest : null;
    const unchanged = latest ? countSameLayers(latest.contents, contents) : 0;
    if (latest && unchanged === Math.max(layers.length, latest.contents.length)) return latest.picture;

    const view = this.#viewProxy(document);
    const below = composeBelow(layers, unchanged, view, latest?.below);
    const picture = composeLayers(layers.slice(unchanged), view, below?.picture);
    for (const id of this.#drawnLayers.keys()) {
      if (!layers.some((layer) => layer.id === id)) this.#drawnLayers.delete(id);
    }
    this.#latest = { picture, contents, below, changeCount: this.changeCount };
    return picture;
  }

  /** One layer's own pixels at the proxy's size, whether it is shown or not. */
  renderLayer(document: PersonalCanvasDocument, layer: RasterLayer | TextLayer | ImageLayer): RasterImage | null {
    return drawMaskedLayer(layer, this.#viewProxy(document));
  }

  /** Goes on drawing the document as it is now, whatever is painted from now on. */
  takeSnapshot({ layers }: PersonalCanvasDocument): DocumentRenderer {
    const snapshot = new DocumentRenderer(this);
    for (const { id } of layers) {
      const raster = this.rasters.get(id);
      if (raster) snapshot.rasters.set(id, cloneRaster(raster));
      const tiles = this.fullResolutionTiles.get(id);
      if (tiles) snapshot.fullResolutionTiles.set(id, new Map(tiles));
      const picture = this.imageSources.get(id);
      if (picture) snapshot.imageSources.set(id, picture);
    }
    snapshot.#latest = this.#latest;
    snapshot.changeCount = this.changeCount;
    return snapshot;
  }

  /** For fonts that were not there yet when texts were drawn. */
  forgetDrawnTexts(): void {
    this.#drawnLayers.clear();
    this.changeCount += 1;
  }

  #viewProxy(document: PersonalCanvasDocument): LayerView {
    const { proxy } = this;
    return {
      width: proxy.width,
      height: proxy.height,
      draw: (layer) =>
        layer.kind === 'raster' ? this.#readProxy(layer, document) : this.#drawOnProxy(layer, document),
      cover: (selection) => this.#coverProxy(selection, document),
      adjust: (picture, adjustments, mask) => renderAdjustments(picture, adjustments, { mask }).image,
    };
  }

  #readProxy(layer: RasterLayer, document: PersonalCanvasDocument): RasterImage | null {
    const { id, carried } = layer;
    const raster = this.getRaster(id);
    if (!raster || !carried) return raster;
    return this.#keepDrawn(layer, raster, document, () => {
      const painted = findContentRect(raster);
      if (!painted) return null;
      const { width, height } = raster;
      const [scaleX, scaleY] = [document.width / width, document.height / height];
      const rect = growRect(painted, 1, width, height);
      const part = scaleRect(rect, scaleX, scaleY);
      const target = findCarriedPart({ from: carried.to, to: carried.from }, part);
      const shown = target && growRect(scaleRect(target, 1 / scaleX, 1 / scaleY), 1, width, height);
      if (!shown || isEmptyRect(shown)) return null;
      const region = scaleRect(shown, scaleX, scaleY);
      const drawn = rasterizeCarriedStrokes(carried, readRasterRegion(raster, rect), part, region, shown);
      const picture = findCarrier(document.layers, id);
      const outline = picture && this.#drawOnProxy(picture, document);
      if (outline) cutToOutline(drawn, readRasterRegion(outline, shown));
      return readRasterRegion(drawn, { x: -shown.x, y: -shown.y, width, height });
    });
  }

  #drawOnProxy(layer: TextLayer | ImageLayer, document: PersonalCanvasDocument): RasterImage | null {
    const picture = layer.kind === 'image' ? this.getImageSource(layer.id) : null;
    if (layer.kind === 'image' && !picture) return null;
    const sizes = [document.width, document.height, this.proxy.width, this.proxy.height] as const;
    return this.#keepDrawn(layer, picture, document, () =>
      layer.kind === 'text' ? rasterizeTextLayer(layer, ...sizes) : rasterizeImageLayer(layer, picture!, ...sizes),
    );
  }

  /** Most edits leave texts and pictures as they are, and scaling a large photo down takes longer than all the rest. */
  #keepDrawn(
    layer: PersonalCanvasLayer,
    source: DrawnLayer['source'],
    { width, height }: PersonalCanvasDocument,
    draw: () => RasterImage | null,
  ): RasterImage | null {
    const content = writeContent({ width, height, layer });
    const known = this.#drawnLayers.get(layer.id);
    if (known && known.source === source && isSameContent(known.content, content)) return known.raster;
    const raster = draw();
    this.#drawnLayers.set(layer.id, { content, source, raster });
    return raster;
  }

  override markProxyDirty(layerId: string, rect: CanvasRect): void {
    this.#drawnLayers.delete(layerId);
    super.markProxyDirty(layerId, rect);
  }

  /** Keeps the latest masks: scaling a finely drawn selection takes longer than drawing all layers. */
  #coverProxy(selection: PersonalCanvasSelection, { width, height, layers }: PersonalCanvasDocument): CoverageMask {
    const content = writeContent({ width, height, selection });
    const known = this.#proxyMasks.find((entry) => isSameContent(entry.content, content));
    if (known) return known.mask;
    const { proxy } = this;
    const scaled = scaleSelection(selection, proxy.width / width, proxy.height / height);
    const mask = rasterizeSelection(scaled, proxy.width, proxy.height);
    this.#proxyMasks = [{ content, mask }, ...this.#proxyMasks].slice(0, layers.length + spareMasks);
    return mask;
  }

  /** One region of the document at full size, from the bottom layer up to `stopAtLayerId` or the top. */
  renderFullResolutionRegion(document: PersonalCanvasDocument, rect: CanvasRect, stopAtLayerId?: string): RasterImage {
    const { width, height } = document;
    const region = clampRect(rect, width, height);
    const layers = listShownLayers(document.layers, stopAtLayerId);
    const sharpened = layers.filter((layer) => layer.kind === 'adjustment' && layer.adjustments.sharpness > 0);
    const area = growRect(region, sharpened.length * sharpnessReach, width, height);
    const picture = composeLayers(layers, this.#viewRegion(document, area));
    return sharpened.length === 0
      ? picture
      : readRasterRegion(picture, { ...region, x: region.x - area.x, y: region.y - area.y });
  }

  /**
   * One layer's own pixels of a region at full size, whether it is shown or not. An adjustment layer's are those of
   * everything below it, as it changes them.
   */
  renderLayerRegion(
    document: PersonalCanvasDocument,
    layer: PersonalCanvasLayer,
    region: CanvasRect,
  ): RasterImage | null {
    if (layer.kind !== 'adjustment') return drawMaskedLayer(layer, this.#viewRegion(document, region));
    const layers = document.layers.map((other) => (other === layer ? { ...layer, visible: true } : other));
    return this.renderFullResolutionRegion({ ...document, layers }, region, layer.id);
  }

  #viewRegion({ width, height, layers }: PersonalCanvasDocument, region: CanvasRect): LayerView {
    return {
      width: region.width,
      height: region.height,
      draw: (layer) => {
        if (layer.kind === 'raster') {
          if (layer.role === 'original') return this.readSource(region);
          return this.#readRegion(layer, region, layers);
        }
        if (layer.kind === 'text') return rasterizeTextRegion(layer, region);
        const picture = this.getImageSource(layer.id);
        return picture && rasterizeImageRegion(layer, picture, region);
      },
      cover: (selection) => rasterizeSelectionRegion(selection, region, width, height),
      adjust: applyAdjustments, // what is exported or stored must not depend on the graphics card
    };
  }

  #readRegion(
    { id, carried }: RasterLayer,
    region: CanvasRect,
    layers: readonly PersonalCanvasLayer[],
  ): RasterImage | null {
    if (!carried) return this.mayHaveContent(id, region) ? this.getFullResolutionLayerRegion(id, region) : null;
    const { width, height } = this.fullResolution;
    const shown = findCarriedPart(carried, region);
    const part = shown && growRect(shown, 2, width, height);
    if (!part || isEmptyRect(part) || !this.mayHaveContent(id, part)) return null;
    const drawn = rasterizeCarriedStrokes(carried, this.getFullResolutionLayerRegion(id, part), part, region);
    const carrier = findCarrier(layers, id);
    const picture = carrier && this.getImageSource(carrier.id);
    if (picture) cutToOutline(drawn, rasterizeImageRegion(carrier, picture, region));
    return drawn;
  }

  /** The whole document at full size, cut to its crop. */
  renderFullResolution(document: PersonalCanvasDocument): RasterImage {
    const { width, height, cropRect } = document;
    const picture = this.renderFullResolutionRegion(document, wholeRect(document));
    return cropRasterToDocumentRect(picture, cropRect, width, height);
  }

  exportBlob(document: PersonalCanvasDocument, type = 'image/png', quality = 0.92): Promise<Blob> {
    return encodeRaster(this.renderFullResolution(document), type, quality);
  }

  /** Gives the layer the picture of the whole document. */
  materializeFullResolutionCompositeLayer(
    document: PersonalCanvasDocument,
    layerId: string,
    tileSize = defaultTileSize,
  ): void {
    const tiles = listGridTiles(wholeRect(document), tileSize, document.width, document.height).map((tile) => ({
      tile,
      image: this.renderFullResolutionRegion(document, tile),
    }));
    this.clearFullResolutionTiles(layerId);
    for (const { tile, image } of tiles) this.setFullResolutionTile(layerId, tile, image);
    this.syncProxyFromFullResolutionRegion(layerId, wholeRect(document));
  }

  /** The full-size tiles of all layers behind what has changed on their proxies since the last call. */
  consumeDirtyTiles({ width, height }: PersonalCanvasDocument, tileSize = defaultTileSize) {
    const scaleX = width / this.proxy.width;
    const scaleY = height / this.proxy.height;
    const size = toGridSize(tileSize);
    const changed = [...this.dirtyRects]
      .filter(([layerId]) => this.rasters.has(layerId))
      .flatMap(([layerId, rect]) =>
        listGridTiles(clampRect(scaleRect(rect, scaleX, scaleY), width, height), size, width, height).map((tile) => ({
          layerId,
          tileX: tile.x / size,
          tileY: tile.y / size,
          width: tile.width,
          height: tile.height,
          data: this.getFullResolutionLayerRegion(layerId, tile).data,
        })),
      );
    this.dirtyRects.clear();
    return changed;
  }
}

/** The picture that has taken a painted layer along. */
const findCarrier = (layers: readonly PersonalCanvasLayer[], strokesId: string): ImageLayer | undefined =>
  layers
    .slice(
      0,
      layers.findIndex(({ id }) => id === strokesId),
    )
    .findLast((layer) => layer.kind === 'image');

/** A picture takes along what was painted on it, but not what the brush has painted beside it. */
function cutToOutline({ data }: RasterImage, outline: RasterImage): void {
  for (let alpha = 3; alpha < data.length; alpha += 4) data[alpha] = Math.min(data[alpha]!, outline.data[alpha]!);
}

function countSameLayers(before: readonly ContentText[], after: readonly ContentText[]): number {
  const changed = after.findIndex((content, index) => !before[index] || !isSameContent(before[index], content));
  return changed < 0 ? after.length : changed;
}

function composeBelow(
  layers: readonly PersonalCanvasLayer[],
  count: number,
  view: LayerView,
  known?: LowerLayers | null,
): LowerLayers | null {
  if (count === 0) return null;
  if (known?.count === count) return known;
  const start = known && known.count < count ? known : null;
  return { count, picture: composeLayers(layers.slice(start?.count ?? 0, count), view, start?.picture) };
}
