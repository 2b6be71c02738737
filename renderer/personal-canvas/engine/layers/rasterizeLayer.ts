/*
 * Draws text, pictures and carried strokes on a fresh canvas and hands the pixels back as a
 * raster. The exported functions differ in the transform they set and in what they draw; rasterize
 * does the rest, from making the context to reading it back. The transform has to be set before
 * drawing, since it affects later calls alone. Without a DOM or a 2D context, each of them throws
 * an Error with a message for its kind of work.
 */
import { drawCarriedStrokes } from './drawCarriedStrokes.ts';
import { drawImageLayer } from './drawImageLayer.ts';
import { drawTextLayer, withFallbackFonts } from './drawTextLayer.ts';
import type {
  CanvasRect,
  CanvasSize,
  CarriedPlace,
  ImageLayer,
  TextLayer,
} from '../document/PersonalCanvasDocument.ts';
import { createRaster, type RasterImage } from '../pixels/RasterImage.ts';

/** The whole document with nothing but the text, scaled to the output size. */
export function rasterizeTextLayer(
  layer: TextLayer,
  documentWidth: number,
  documentHeight: number,
  outputWidth: number,
  outputHeight: number,
): RasterImage {
  // The axes are scaled separately, so an output of other proportions stretches the text; the
  // larger factor goes to drawTextLayer.
  const scaleX = outputWidth / documentWidth;
  const scaleY = outputHeight / documentHeight;
  return rasterize(outputWidth, outputHeight, textFailure, (context) => {
    context.scale(scaleX, scaleY);
    drawTextLayer(context, withFallbackFonts(layer), Math.max(scaleX, scaleY));
  });
}

export const rasterizeTextRegion = (layer: TextLayer, region: CanvasRect): RasterImage =>
  rasterize(region.width, region.height, textFailure, (context) => {
    // Moves the region's corner to the canvas origin: with region.x = 100, a point at 120 lands in
    // column 20, and what falls outside the canvas is cut off.
    context.translate(-region.x, -region.y);
    drawTextLayer(context, withFallbackFonts(layer));
  });

/** The whole document with nothing but the picture, scaled to the output size. */
export const rasterizeImageLayer = (
  layer: ImageLayer,
  image: CanvasImageSource,
  documentWidth: number,
  documentHeight: number,
  outputWidth: number,
  outputHeight: number,
): RasterImage =>
  rasterize(outputWidth, outputHeight, imageFailure, (context) => {
    context.scale(outputWidth / documentWidth, outputHeight / documentHeight);
    drawImageLayer(context, layer, image);
  });

export const rasterizeImageRegion = (layer: ImageLayer, image: CanvasImageSource, region: CanvasRect): RasterImage =>
  rasterize(region.width, region.height, imageFailure, (context) => {
    context.translate(-region.x, -region.y);
    drawImageLayer(context, layer, image, region);
  });

/** A region of the document with nothing but one part of a painted layer that was taken along. */
export function rasterizeCarriedStrokes(
  place: CarriedPlace,
  strokes: RasterImage,
  part: CanvasRect,
  region: CanvasRect,
  output: CanvasSize = region,
): RasterImage {
  const { width, height, data } = strokes;
  const source = createContext(width, height, imageFailure);
  // putImageData ignores transforms and overwrites pixels instead of compositing them, so the
  // strokes first get a canvas of their own that can then be drawn as an image.
  source.putImageData(new ImageData(new Uint8ClampedArray(data), width, height), 0, 0);
  return rasterize(output.width, output.height, imageFailure, (context) => {
    // The last transform set applies first to coordinates: for a region at x = 100, 200 wide, and
    // an output 100 wide, the point 150 moves to 50 and is then scaled to 25.
    context.scale(output.width / region.width, output.height / region.height);
    context.translate(-region.x, -region.y);
    drawCarriedStrokes(context, place, source.canvas, part, region);
  });
}

/** A part of the picture in its own size. */
export const readPictureRegion = (picture: ImageBitmap, { x, y, width, height }: CanvasRect): RasterImage =>
  rasterize(width, height, pixelFailure, (context) => context.drawImage(picture, -x, -y));

/**
 * Stretches to exactly the given size; keeping the proportions is up to the caller.
 */
export const scalePicture = (picture: ImageBitmap, width: number, height: number): RasterImage =>
  rasterize(width, height, pixelFailure, (context) => context.drawImage(picture, 0, 0, width, height));

/**
 * These constants are read when a function runs, not while the module loads, so they may stand
 * below their users.
 */
const textFailure = '当前环境无法绘制文字图层。';
const imageFailure = '当前环境无法绘制图片图层。';
const pixelFailure = '当前环境无法读取图片像素。';

function rasterize(
  width: number,
  height: number,
  failure: string,
  draw: (context: CanvasRenderingContext2D) => void,
): RasterImage {
  const context = createContext(width, height, failure);
  context.imageSmoothingQuality = 'medium'; // the least that skips no pixels of a bitmap drawn much smaller
  draw(context);
  return createRaster(width, height, context.getImageData(0, 0, width, height).data);
}

function createContext(width: number, height: number, failure: string): CanvasRenderingContext2D {
  const canvas = typeof document === 'undefined' ? null : document.createElement('canvas');
  // The size is set before anything is drawn because setting it clears a canvas.
  if (canvas) Object.assign(canvas, { width, height });
  const context = canvas?.getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error(failure);
  return context;
}
