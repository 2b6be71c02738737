import sharp, { type OverlayOptions, type Sharp } from 'sharp';

// On some systems the library would use one thread, for fear of scattered memory. Drawing has a process of its own.
sharp.concurrency(4);

/** Pixels in rows, `channels` bytes each. */
export interface Raster {
  data: Buffer;
  width: number;
  height: number;
  channels: 1 | 2 | 3 | 4;
}

export async function readRaster(image: Sharp): Promise<Raster> {
  const { data, info } = await image.raw().toBuffer({ resolveWithObject: true });
  return { data, width: info.width, height: info.height, channels: info.channels };
}

/** The picture of a raster, to be drawn on. */
export function fromRaster({ data, width, height, channels }: Raster): Sharp {
  return sharp(data, { raw: { width, height, channels } });
}

/** A raster as a layer of another picture. */
export function toLayer({ data, width, height, channels }: Raster, left = 0, top = 0): OverlayOptions {
  return { input: data, raw: { width, height, channels }, left, top };
}

/** Enlarges a soft raster (a mask, a shadow, a ground colour) smoothly. */
export function enlarge(raster: Raster, width: number, height: number): Promise<Raster> {
  const image = fromRaster(raster).resize(width, height, { fit: 'fill', kernel: 'cubic' });
  return readRaster(raster.channels === 1 ? image.extractChannel(0) : image);
}

/** A copy without transparency whose longer edge has at most so many pixels. */
export const shrinkTo = (edge: number, picture: Raster): Promise<Raster> =>
  readRaster(fromRaster(picture).removeAlpha().resize(edge, edge, { fit: 'inside', withoutEnlargement: true }));
