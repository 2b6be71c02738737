import type { Size } from './pictureSize.ts';
import { fromRaster, enlarge, readRaster } from './Raster.ts';
import type { Raster } from './Raster.ts';
import { spreadColours } from './spreadColours.ts';

/**
 * The picture as it would look without what the hole covers: texture from the place that continues the surroundings
 * best, shaded so that it joins them without a seam. `hole` is a mask of the picture's size, 255 where to heal.
 */
export async function healRegion(picture: Raster, hole: Raster): Promise<Raster> {
  const { width, height, channels } = picture;
  const small = await readRaster(fromRaster(picture).resize(160, 160, { fit: 'inside' }));
  const smallHole = await readRaster(
    fromRaster(hole).resize(small.width, small.height, { fit: 'fill' }).extractChannel(0),
  );
  const isHole = Uint8Array.from(smallHole.data, (value) => (value > 4 ? 1 : 0));
  const isKnown = isHole.map((value) => 1 - value);
  const texture = findTexture(small, isHole);
  if (!texture) {
    const smooth = await readRaster(fromRaster(spreadColours(small, isKnown)).blur(3));
    return enlarge(smooth, width, height);
  }

  const [x, y] = texture;

  // how much lighter or darker the surroundings are than the texture's own, spread over the hole
  const difference = Buffer.alloc(small.width * small.height * 3, 128);
  const isCompared = new Uint8Array(isHole.length);
  for (let at = 0; at < isHole.length; at++) {
    const from = at + y * small.width + x;
    if (isHole[at] || isHole[from] !== 0 || !isInside(small, at, x, y)) continue;
    isCompared[at] = 1;
    for (let c = 0; c < 3; c++) {
      const step = small.data[at * channels + c]! - small.data[from * channels + c]!;
      difference[at * 3 + c] = Math.min(255, Math.max(0, 128 + step / 2));
    }
  }
  const rim: Raster = { data: difference, width: small.width, height: small.height, channels: 3 };
  const shading = await enlarge(await readRaster(fromRaster(spreadColours(rim, isCompared)).blur(2)), width, height);

  const [shiftX, shiftY] = [Math.round((x * width) / small.width), Math.round((y * height) / small.height)];
  const data = Buffer.from(picture.data);
  for (let row = 0; row < height; row++) {
    const fromRow = Math.min(height - 1, Math.max(0, row + shiftY)) * width;
    for (let column = 0; column < width; column++) {
      const at = row * width + column;
      if (hole.data[at] === 0) continue;
      const from = fromRow + Math.min(width - 1, Math.max(0, column + shiftX));
      for (let c = 0; c < 3; c++) {
        const value = picture.data[from * channels + c]! + (shading.data[at * 3 + c]! - 128) * 2;
        data[at * channels + c] = Math.min(255, Math.max(0, value));
      }
    }
  }
  return { data, width, height, channels };
}

/** Whether the pixel shifted by `x` and `y` still lies in the picture. */
function isInside({ width, height }: Size, at: number, x: number, y: number): boolean {
  const [column, row] = [(at % width) + x, Math.floor(at / width) + y];
  return column >= 0 && column < width && row >= 0 && row < height;
}

/** The shift from the hole to a place of the same shape whose rim looks most alike, if there is room for one. */
function findTexture(
  { data, width, height, channels }: Raster,
  isHole: Uint8Array,
): [x: number, y: number] | undefined {
  const hole = [...isHole.keys()].filter((at) => isHole[at]);
  const rim = [...isHole.keys()].filter(
    (at) => !isHole[at] && [-2, 2, -2 * width, 2 * width].some((step) => isHole[at + step]),
  );
  let best: { cost: number; shift?: [number, number] } = { cost: Infinity };
  for (let y = -height; y < height; y += 3) {
    for (let x = -width; x < width; x += 3) {
      const step = y * width + x;
      if (hole.some((at) => !isInside({ width, height }, at, x, y) || isHole[at + step])) continue;
      let [difference, compared] = [0, 0];
      for (const at of rim) {
        if (!isInside({ width, height }, at, x, y) || isHole[at + step]) continue;
        compared++;
        for (let c = 0; c < 3; c++)
          difference += Math.abs(data[at * channels + c]! - data[(at + step) * channels + c]!);
      }
      const cost = difference / compared + Math.hypot(x, y) * 0.1;
      if (compared > rim.length * 0.6 && cost < best.cost) best = { cost, shift: [x, y] };
    }
  }
  // a place that hardly fits looks worse than a soft blend of the rim
  return best.cost < 50 ? best.shift : undefined;
}
