import { setImmediate } from 'node:timers/promises';
import { healPixels } from '../../shared/healing/healPixels.ts';
import { connectedRegions } from './masks.ts';
import { fromRaster, type Raster, readRaster, toLayer } from './Raster.ts';

/**
 * How far around it a part may take its texture from, at most half its thickness: farther away lie other words and
 * things, which would come back in the place of what was removed.
 */
const [nearest, farthest] = [16, 36];
/** A larger part is healed in a smaller copy, which takes seconds less and looks the same. */
const mostPixels = 250_000;

/** The picture as it would look without what the hole covers; the same picture when nothing around could fill it. */
export async function healRegion(picture: Raster, hole: Raster): Promise<Raster> {
  const open = { ...hole, data: Buffer.from(hole.data.map((value) => (value < 24 ? 0 : 255))) };
  let healed = picture;
  for (const part of connectedRegions(open.data, hole.width)) {
    healed = await healPart(healed, open, part);
    for (const at of part) open.data[at] = 0;
  }
  return healed;
}

async function healPart(picture: Raster, open: Raster, part: number[]): Promise<Raster> {
  const scale = Math.min(1, Math.sqrt(mostPixels / part.length));
  let [left, top, right, bottom] = [picture.width, picture.height, 0, 0];
  for (const at of part) {
    const [x, y] = [at % picture.width, Math.floor(at / picture.width)];
    [left, top, right, bottom] = [Math.min(left, x), Math.min(top, y), Math.max(right, x + 1), Math.max(bottom, y + 1)];
  }
  const thickness = Math.min(right - left, bottom - top);
  const margin = Math.ceil(Math.min(farthest / scale, Math.max(nearest, thickness / 2)));
  [left, top] = [Math.max(0, left - margin), Math.max(0, top - margin)];
  const width = Math.min(picture.width, right + margin) - left;
  const height = Math.min(picture.height, bottom + margin) - top;
  const cut = (raster: Raster) =>
    fromRaster(raster)
      .extract({ left, top, width, height })
      .resize(Math.ceil(width * scale), Math.ceil(height * scale), { fit: 'fill' });

  const nearby = await readRaster(cut(picture));
  const mask = await readRaster(cut(open).extractChannel(0));
  const data = new Uint8ClampedArray(nearby.data);
  if (!(await healPixels({ ...nearby, data }, mask.data, () => setImmediate()))) return picture;
  const healed = fromRaster({ ...nearby, data: Buffer.from(data.buffer) }).resize(width, height, { fit: 'fill' });
  const layer = toLayer(await readRaster(healed), left, top);
  return readRaster(fromRaster(picture).composite([{ ...layer, blend: 'atop' }]));
}
