import { judgePixels, sightEdge } from './judgePixels.ts';
import type { Place, Size } from './pictureSize.ts';
import { fromRaster, type Raster, readRaster } from './Raster.ts';

/** What the network said of a part of a photo: log odds in a square of `sightEdge` pixels. */
export interface Look {
  place: Place;
  odds: Float32Array;
}

/** Mirrored it errs at other places. */
export async function lookAt(photo: Raster, place: Place, isMirrored = false): Promise<Look> {
  const sight = fromRaster(photo).extract(place).resize(sightEdge, sightEdge, { fit: 'fill' }).flop(isMirrored);
  const odds = judgePixels(await readRaster(sight));
  if (isMirrored) for (let row = 0; row < odds.length; row += sightEdge) odds.subarray(row, row + sightEdge).reverse();
  return { place, odds };
}

/** The odds at each pixel of a picture that shows the photo at `place`; NaN where nobody looked. */
export function readLook(look: Look, place: Place, { width, height }: Size): Float32Array {
  const columns = findPixels(look.place.left, look.place.width, place.left, place.width, width);
  const rows = findPixels(look.place.top, look.place.height, place.top, place.height, height);
  const read = new Float32Array(width * height);
  let at = 0;
  for (const [row, low] of rows) {
    for (const [column, right] of columns) {
      const from = row * sightEdge + column;
      const upper = look.odds[from]! * (1 - right) + look.odds[from + 1]! * right;
      const lower = look.odds[from + sightEdge]! * (1 - right) + look.odds[from + sightEdge + 1]! * right;
      read[at++] = upper * (1 - low) + lower * low;
    }
  }
  return read;
}

/** Between which pixels of a look those of a picture lie along one side: the first, and the share of the next. */
function findPixels(lookStart: number, lookLength: number, start: number, length: number, count: number) {
  return Array.from({ length: count }, (_, at): [first: number, share: number] => {
    const position = ((start + ((at + 0.5) / count) * length - lookStart) / lookLength) * sightEdge - 0.5;
    const first = Math.min(sightEdge - 2, Math.max(0, Math.floor(position)));
    const isSeen = position >= -0.5 && position <= sightEdge - 0.5;
    return [first, isSeen ? Math.min(1, Math.max(0, position - first)) : NaN];
  });
}
