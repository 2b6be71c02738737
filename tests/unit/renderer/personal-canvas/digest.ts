import { createHash } from 'node:crypto';

/** Stands for the bytes of a picture; comparing them one by one takes seconds. */
export const digest = (raster: { data: Uint8ClampedArray }): string =>
  createHash('sha1').update(raster.data).digest('hex');
