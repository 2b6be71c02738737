/** Pixels of four bytes, red, green, blue and alpha, row by row from the top; not premultiplied. */
export interface RasterImage {
  width: number;
  height: number;
  data: Uint8ClampedArray;
}

/**
 * Fractional sizes are rounded down, so 10.7 by 5 gives 10 by 5 and 200 bytes. Given data is kept
 * without copying and stays shared with the caller.
 */
export function createRaster(width: number, height: number, data?: Uint8ClampedArray): RasterImage {
  const columns = Math.floor(width);
  const rows = Math.floor(height);
  // Written as a negation so that NaN is refused too.
  if (!(columns > 0 && rows > 0)) throw new RangeError('Raster dimensions must be positive integers.');
  const length = columns * rows * 4;
  if (data && data.length !== length) {
    throw new RangeError(`Raster data length must be ${length}, received ${data.length}.`);
  }
  return { width: columns, height: rows, data: data ?? new Uint8ClampedArray(length) };
}

/**
 * Stricter than createRaster: a fractional size is an error here and is not rounded.
 */
export function assertRaster({ width, height, data }: RasterImage): void {
  const isSized = Number.isInteger(width) && Number.isInteger(height) && width > 0 && height > 0;
  if (!isSized || data.length !== width * height * 4) throw new RangeError('Invalid raster buffer.');
}

export function cloneRaster(raster: RasterImage): RasterImage {
  assertRaster(raster);
  return { width: raster.width, height: raster.height, data: new Uint8ClampedArray(raster.data) };
}
