import { defaultTileSize, listGridTiles } from './geometry/listGridTiles.ts';
import type { CanvasRect, CanvasSize, StoredLayerTile } from './document/PersonalCanvasDocument.ts';
import { assertPersonalCanvasSize, fitProxySize, proxyMaxSide } from './document/personalCanvasLimits.ts';
import { cloneRaster, createRaster, type RasterImage } from './pixels/RasterImage.ts';
import {
  pasteRasterRegion,
  rasterHasContent,
  readRasterRegion,
  wholeRect,
  writeRasterRect,
} from './pixels/rasterRegions.ts';
import {
  clampRect,
  containsRect,
  intersectRects,
  isEmptyRect,
  rectsOverlap,
  scaleRect,
  unionClampedRect,
  unionRects,
} from './geometry/rects.ts';
import { readPictureRegion, scalePicture } from './layers/rasterizeLayer.ts';
import { findDifference } from './pixels/findDifference.ts';
import { resizeRasterBilinear } from './pixels/resizeRasterBilinear.ts';
import {
  findSampledRect,
  samplePartToRegion,
  sampleRasterToRegion,
  shareByAlpha,
} from './pixels/sampleRasterToRegion.ts';

interface LayerTile extends CanvasRect {
  image: RasterImage;
}

/** Of a decoded picture only what is needed is read: all pixels of the largest photos take longer than decoding them. */
type SourcePicture = RasterImage | ImageBitmap;

/**
 * The pixels of a document's layers in two resolutions: a raster of the proxy's size for each raster layer, and
 * full-size tiles where a layer holds more than that.
 */
export class LayerRasters {
  readonly fullResolution: SourcePicture;
  readonly proxy: RasterImage;
  readonly proxyScale: number;
  readonly rasters = new Map<string, RasterImage>();
  /** By layer and place; later tiles lie over earlier ones. */
  readonly fullResolutionTiles = new Map<string, Map<string, LayerTile>>();
  /** Stored tiles whose files can't be read now, by layer. They stay stored, and nothing is painted over them. */
  readonly missingTiles = new Map<string, StoredLayerTile[]>();
  readonly imageSources = new Map<string, CanvasImageSource>();
  /** What has changed of each proxy raster since it was last consumed. */
  readonly dirtyRects = new Map<string, CanvasRect>();
  /** Grows with every change of a proxy raster or picture. */
  protected changeCount = 0;
  #changedRect: CanvasRect | null = null;

  /** Takes a picture, or that of another engine without the layers. */
  constructor(source: SourcePicture | LayerRasters, proxySide = proxyMaxSide) {
    if (source instanceof LayerRasters) {
      ({ fullResolution: this.fullResolution, proxy: this.proxy, proxyScale: this.proxyScale } = source);
      return;
    }
    const { width, height } = source;
    assertPersonalCanvasSize(width, height);
    if ('data' in source && source.data.length !== width * height * 4) throw new RangeError('Invalid source raster.');
    this.fullResolution = 'data' in source ? cloneRaster(source) : source;
    this.proxy = LayerRasters.createProxy(source, proxySide);
    this.proxyScale = fitProxySize(width, height, proxySide).scale;
  }

  static createProxy(source: SourcePicture, maxSide = proxyMaxSide): RasterImage {
    const { width, height } = fitProxySize(source.width, source.height, maxSide);
    return 'data' in source ? resizeRasterBilinear(source, width, height) : scalePicture(source, width, height);
  }

  readSource(region: CanvasRect): RasterImage {
    const source = this.fullResolution;
    return 'data' in source ? readRasterRegion(source, region) : readPictureRegion(source, region);
  }

  setRaster(layerId: string, raster: RasterImage, allowResize = false): void {
    const { width, height } = this.proxy;
    if (!allowResize && (raster.width !== width || raster.height !== height)) {
      throw new RangeError('Layer raster dimensions must match the proxy image.');
    }
    this.#register(layerId, resizeRasterBilinear(raster, width, height));
  }

  createEmptyRaster(layerId: string): RasterImage {
    return this.#register(layerId, createRaster(this.proxy.width, this.proxy.height));
  }

  duplicateRaster(fromId: string, toId: string): RasterImage {
    const source = this.requireRaster(fromId);
    const copy = this.#register(toId, cloneRaster(source));
    for (const tile of this.#listTiles(fromId)) this.setFullResolutionTile(toId, tile, tile.image);
    const missing = this.missingTiles.get(fromId);
    if (missing) this.missingTiles.set(toId, missing);
    if (this.#listTiles(fromId).length === 0 && this.proxyScale < 1 && !findDifference(source, this.proxy)) {
      // The untouched picture needs no tiles of its own, but its copy would be blurred without them.
      const { width, height } = this.fullResolution;
      for (const tile of listGridTiles(wholeRect(this.fullResolution), defaultTileSize, width, height)) {
        this.#keepTile(toId, tile, this.readSource(tile));
      }
    }
    this.dirtyRects.set(toId, wholeRect(copy));
    return copy;
  }

  #register(layerId: string, raster: RasterImage): RasterImage {
    this.rasters.set(layerId, raster);
    this.changeCount += 1;
    return raster;
  }

  getRaster(layerId: string): RasterImage | null {
    return this.rasters.get(layerId) ?? null;
  }

  protected requireRaster(layerId: string): RasterImage {
    const raster = this.rasters.get(layerId);
    if (!raster) throw new Error(`Raster layer ${layerId} has not been registered.`);
    return raster;
  }

  removeRaster(layerId: string): void {
    this.rasters.delete(layerId);
    this.fullResolutionTiles.delete(layerId);
    this.missingTiles.delete(layerId);
    this.dirtyRects.delete(layerId);
    this.changeCount += 1;
  }

  setImageSource(layerId: string, picture: CanvasImageSource): void {
    this.imageSources.set(layerId, picture);
    this.changeCount += 1;
  }

  getImageSource(layerId: string): CanvasImageSource | null {
    return this.imageSources.get(layerId) ?? null;
  }

  removeImageSource(layerId: string): void {
    this.imageSources.delete(layerId);
    this.changeCount += 1;
  }

  setFullResolutionTile(layerId: string, rect: CanvasRect, image: RasterImage): void {
    const place = clampRect(rect, this.fullResolution.width, this.fullResolution.height);
    if (!isEmptyRect(place)) this.#keepTile(layerId, place, resizeRasterBilinear(image, place.width, place.height));
  }

  #keepTile(layerId: string, { x, y, width, height }: CanvasRect, image: RasterImage): void {
    const key = `${x}:${y}:${width}:${height}`;
    const tiles = this.fullResolutionTiles.get(layerId) ?? new Map<string, LayerTile>();
    this.fullResolutionTiles.set(layerId, tiles);
    tiles.delete(key); // so that it comes last again
    tiles.set(key, { x, y, width, height, image });
  }

  clearFullResolutionTiles(layerId: string): void {
    this.fullResolutionTiles.delete(layerId);
  }

  #listTiles(layerId: string): LayerTile[] {
    return [...(this.fullResolutionTiles.get(layerId)?.values() ?? [])];
  }

  /** The layer's full-size pixels: its tiles, and its proxy raster scaled up where there are none. */
  getFullResolutionLayerRegion(layerId: string, rect: CanvasRect): RasterImage {
    const { width, height } = this.fullResolution;
    const region = clampRect(rect, width, height);
    const tiles = this.#listTiles(layerId).filter((tile) => rectsOverlap(tile, region));
    const result = createRaster(region.width, region.height);
    for (const cell of listGridTiles(region, defaultTileSize, width, height)) {
      const part = intersectRects(cell, region);
      const enlarged = tiles.some((tile) => containsRect(tile, part)) ? null : this.#enlargeProxy(layerId, part);
      if (enlarged) pasteRasterRegion(result, region, enlarged, part);
    }
    for (const tile of tiles) pasteRasterRegion(result, region, tile.image, tile);
    return result;
  }

  /** Null where nothing was ever drawn. */
  #enlargeProxy(layerId: string, region: CanvasRect): RasterImage | null {
    const raster = this.rasters.get(layerId);
    if (!raster || readBehind(raster, region, this.fullResolution).data.every((value) => value === 0)) return null;
    return sampleRasterToRegion(raster, this.fullResolution.width, this.fullResolution.height, region);
  }

  /** The tiles in which the layer shows anything, of all or of those that a rect touches. */
  getFullResolutionLayerTiles(
    layerId: string,
    tileSize = defaultTileSize,
    rect: CanvasRect = wholeRect(this.fullResolution),
  ): LayerTile[] {
    if (!this.rasters.has(layerId)) return [];
    const { width, height } = this.fullResolution;
    return listGridTiles(rect, tileSize, width, height)
      .filter((tile) => this.mayHaveContent(layerId, tile))
      .map((tile) => ({ ...tile, image: this.getFullResolutionLayerRegion(layerId, tile) }))
      .filter(({ image }) => rasterHasContent(image));
  }

  /** Spares the scaling up of regions in which nothing was ever drawn. */
  mayHaveContent(layerId: string, region: CanvasRect): boolean {
    if (this.#listTiles(layerId).some((tile) => rectsOverlap(tile, region) && rasterHasContent(tile.image)))
      return true;
    const raster = this.rasters.get(layerId);
    return raster !== undefined && rasterHasContent(readBehind(raster, region, this.fullResolution));
  }

  writeFullResolutionLayerRegion(
    layerId: string,
    rect: CanvasRect,
    patch: RasterImage,
    tileSize = defaultTileSize,
  ): void {
    if (patch.width !== rect.width || patch.height !== rect.height) {
      throw new RangeError('Full-resolution layer patch dimensions do not match its rect.');
    }
    const { width, height } = this.fullResolution;
    for (const tile of listGridTiles(rect, tileSize, width, height)) {
      const image = this.getFullResolutionLayerRegion(layerId, tile);
      pasteRasterRegion(image, tile, patch, rect);
      this.#keepTile(layerId, tile, image);
    }
  }

  /** Brings the proxy raster up to date with a full-size rect, and returns what it rewrote. */
  syncProxyFromFullResolutionRegion(layerId: string, rect: CanvasRect): CanvasRect | null {
    const raster = this.rasters.get(layerId);
    if (!raster) return null;
    const scaleX = raster.width / this.fullResolution.width;
    const scaleY = raster.height / this.fullResolution.height;
    const proxyRect = clampRect(scaleRect(rect, scaleX, scaleY), raster.width, raster.height);
    if (isEmptyRect(proxyRect)) return null;
    const sampled = findSampledRect(proxyRect, this.fullResolution, raster);
    const pixels = this.getFullResolutionLayerRegion(layerId, sampled);
    const scaled = samplePartToRegion(pixels, sampled, this.fullResolution, raster, proxyRect, shareByAlpha);
    writeRasterRect(raster, proxyRect, scaled.data);
    this.markProxyDirty(layerId, proxyRect);
    return proxyRect;
  }

  /** To be called after every change of a proxy raster. */
  markProxyDirty(layerId: string, rect: CanvasRect): void {
    const dirty = this.dirtyRects.get(layerId) ?? rect;
    this.dirtyRects.set(layerId, unionClampedRect(dirty, rect, this.proxy.width, this.proxy.height));
    this.#changedRect = unionRects(this.#changedRect, rect);
    this.changeCount += 1;
  }

  /** Where any layer was painted since the last call, in proxy pixels. */
  takeChangedRect(): CanvasRect | null {
    const rect = this.#changedRect;
    this.#changedRect = null;
    return rect;
  }

  /** To be called when a part of a proxy raster was drawn itself: its tiles would hide that at full size. */
  protected proxyRectChanged(layerId: string, rect: CanvasRect): void {
    this.markProxyDirty(layerId, rect);
    const { width, height } = this.fullResolution;
    const raster = this.requireRaster(layerId);
    const region = clampRect(scaleRect(rect, width / raster.width, height / raster.height), width, height);
    const tiles = this.fullResolutionTiles.get(layerId) ?? new Map<string, LayerTile>();
    const hidden = [...tiles].filter(([, tile]) => rectsOverlap(tile, region));
    if (hidden.length === 0) return;
    const pixels = sampleRasterToRegion(raster, width, height, region);
    for (const [key, tile] of hidden) {
      const image = cloneRaster(tile.image); // a snapshot may show the former one
      pasteRasterRegion(image, tile, pixels, region);
      tiles.set(key, { ...tile, image });
    }
  }
}

/** The pixels of a proxy raster that a full-size region is enlarged from. */
const readBehind = (raster: RasterImage, region: CanvasRect, fullSize: CanvasSize): RasterImage =>
  readRasterRegion(raster, findSampledRect(region, raster, fullSize));
