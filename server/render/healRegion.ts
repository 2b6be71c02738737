import { invert, type Mask } from './masks.ts';
import type { Size } from './pictureSize.ts';
import { enlarge, fromRaster, type Raster, readRaster } from './Raster.ts';
import { spreadColours } from './spreadColours.ts';

type Shift = [x: number, y: number];

/** The picture as it would look without what the hole covers: a mask of its size, 255 where to heal. */
export async function healRegion(picture: Raster, hole: Raster): Promise<Raster> {
  const { width, height } = picture;
  const small = await readRaster(fromRaster(picture).resize(160, 160, { fit: 'inside' }));
  const cover = fromRaster(hole).resize(small.width, small.height, { fit: 'fill' }).extractChannel(0);
  const isHole = Uint8Array.from((await readRaster(cover)).data, (value) => (value > 4 ? 1 : 0));
  const shift = findTexture(small, isHole);
  if (!shift) return enlarge(await blur(spreadColours(small, invert(isHole)), 3), width, height);

  const shading = await enlarge(await blur(findShading(small, isHole, shift), 2), width, height);
  const [x, y] = [Math.round((shift[0] * width) / small.width), Math.round((shift[1] * height) / small.height)];
  return copyTexture(picture, hole, [x, y], shading);
}

const blur = (picture: Raster, sigma: number): Promise<Raster> => readRaster(fromRaster(picture).blur(sigma));

/** How much lighter or darker than the texture the surroundings are, spread over the hole: 128 for no difference. */
function findShading(small: Raster, isHole: Mask, [x, y]: Shift): Raster {
  const { data, width, height, channels } = small;
  const shading = Buffer.alloc(width * height * 3, 128);
  const isCompared = new Uint8Array(isHole.length);
  for (let at = 0; at < isHole.length; at++) {
    const from = at + y * width + x;
    if (isHole[at] || isHole[from] !== 0 || !isInside(small, at, x, y)) continue;
    isCompared[at] = 1;
    for (let c = 0; c < 3; c++) {
      const step = data[at * channels + c]! - data[from * channels + c]!;
      shading[at * 3 + c] = Math.min(255, Math.max(0, 128 + step / 2));
    }
  }
  return spreadColours({ data: shading, width, height, channels: 3 }, isCompared);
}

function copyTexture(picture: Raster, hole: Raster, [x, y]: Shift, shading: Raster): Raster {
  const { width, height, channels } = picture;
  const data = Buffer.from(picture.data);
  for (let row = 0; row < height; row++) {
    const fromRow = Math.min(height - 1, Math.max(0, row + y)) * width;
    for (let column = 0; column < width; column++) {
      const at = row * width + column;
      if (hole.data[at] === 0) continue;
      const from = fromRow + Math.min(width - 1, Math.max(0, column + x));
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
function findTexture({ data, width, height, channels }: Raster, isHole: Mask): Shift | undefined {
  const hole = [...isHole.keys()].filter((at) => isHole[at]);
  const rim = [...isHole.keys()].filter(
    (at) => !isHole[at] && [-2, 2, -2 * width, 2 * width].some((step) => isHole[at + step]),
  );
  let best: { cost: number; shift?: Shift } = { cost: Infinity };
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
