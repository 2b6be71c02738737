import sharp, { type Sharp } from 'sharp';
import { type Backdrop, fitBackground } from './fitBackground.ts';
import { parseRatio, type Size } from './pictureSize.ts';
import { enlarge, fromRaster, type Raster, readRaster, toLayer } from './Raster.ts';

/**
 * The picture, whole, in the middle of a larger one of exactly the ratio whose new parts continue it. It is scaled only
 * where the longest edge asks for it.
 */
export async function extendPicture(source: Buffer, aspectRatio: string, longestEdge = Infinity): Promise<Sharp> {
  const ratio = parseRatio(aspectRatio);
  const most = Math.max(1, Math.floor(longestEdge / Math.max(ratio.width, ratio.height)));
  const room = Number.isFinite(most) ? { width: most * ratio.width, height: most * ratio.height } : {};
  const upright = sharp(source).rotate().toColourspace('srgb').flatten({ background: '#fff' });
  const picture = await readRaster(upright.resize({ ...room, fit: 'inside', withoutEnlargement: true }));
  const factor = Math.ceil(Math.max(picture.width / ratio.width, picture.height / ratio.height));
  const canvas = { width: factor * ratio.width, height: factor * ratio.height };
  const [left, top] = [(canvas.width - picture.width) >> 1, (canvas.height - picture.height) >> 1];

  const scale = 240 / Math.max(picture.width, picture.height);
  const small = await readRaster(fromRaster(picture).resize(240, 240, { fit: 'inside' }).blur(1));
  const backdrop = fitBackground(small);
  const surroundings = backdrop
    ? await enlarge(continueBackdrop(small, backdrop, canvas, { left, top }, scale), canvas.width, canvas.height)
    : continueScene(picture, canvas, { left, top });
  return fromRaster(surroundings).composite([toLayer(picture, left, top)]);
}

/** The bare backdrop all over the larger picture: each shadow that reaches the rim fades out beyond it. */
function continueBackdrop(
  small: Raster,
  { colours }: Backdrop,
  canvas: Size,
  offset: { left: number; top: number },
  scale: number,
): Raster {
  const [width, height] = [Math.round(canvas.width * scale), Math.round(canvas.height * scale)];
  const data = Buffer.alloc(width * height * 3);
  const fadeLength = 0.4 * Math.max(small.width, small.height);
  for (let y = 0, to = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const [fromX, fromY] = [Math.round(x - offset.left * scale), Math.round(y - offset.top * scale)];
      const nearX = Math.min(small.width - 1, Math.max(0, fromX));
      const nearY = Math.min(small.height - 1, Math.max(0, fromY));
      const fade = Math.max(0, 1 - Math.hypot(fromX - nearX, fromY - nearY) / fadeLength) ** 2;
      const at = nearY * small.width + nearX;
      for (let c = 0; c < 3; c++) {
        const bare = colours[at * 3 + c]!;
        data[to++] = Math.min(255, bare + (small.data[at * small.channels + c]! - bare) * fade);
      }
    }
  }
  return { data, width, height, channels: 3 };
}

/**
 * What lies beyond the rim of a scene: its colours run on and melt into each other the farther out they are. Nothing that
 * the picture shows appears there a second time.
 */
function continueScene(picture: Raster, canvas: Size, offset: { left: number; top: number }): Raster {
  const isAcross = canvas.width - picture.width > canvas.height - picture.height;
  const [length, depth, start, aside] = isAcross
    ? [picture.height, picture.width, offset.left, offset.top]
    : [picture.width, picture.height, offset.top, offset.left];
  const rims = [false, true].map((isFar) => meltRim(readRim(picture, isAcross, isFar), length));
  const [breadth, reach] = isAcross ? [canvas.height, canvas.width] : [canvas.width, canvas.height];
  const data = Buffer.alloc(canvas.width * canvas.height * 3);
  for (let out = 0; out < reach; out++) {
    const distance = Math.max(0, start - out, out - start - depth + 1);
    if (distance === 0 && breadth === length) continue; // there lies the picture
    const rim = rims[out < start + depth / 2 ? 0 : 1]!;
    const level = Math.min(rim.length - 1.001, Math.log2(1 + (distance / length) * 100));
    const [clear, soft, share] = [rim[Math.floor(level)]!, rim[Math.floor(level) + 1]!, level % 1];
    for (let across = 0; across < breadth; across++) {
      const to = (isAcross ? across * canvas.width + out : out * canvas.width + across) * 3;
      const from = Math.min(length - 1, Math.max(0, across - aside)) * 3;
      for (let c = 0; c < 3; c++) data[to + c] = clear[from + c]! * (1 - share) + soft[from + c]! * share;
    }
  }
  return { data, ...canvas, channels: 3 };
}

/** The colours along one side of a picture, each the mean of the outermost pixels. */
function readRim({ data, width, height, channels }: Raster, isAcross: boolean, isFar: boolean): Float32Array {
  const [length, depth] = isAcross ? [height, width] : [width, height];
  const thickness = Math.max(1, Math.round(depth * 0.006));
  const rim = new Float32Array(length * 3);
  for (let along = 0; along < length; along++) {
    for (let step = 0; step < thickness; step++) {
      const inwards = isFar ? depth - 1 - step : step;
      const at = (isAcross ? along * width + inwards : inwards * width + along) * channels;
      for (let c = 0; c < 3; c++) rim[along * 3 + c]! += data[at + c]! / thickness;
    }
  }
  return rim;
}

/** The rim, and softer and softer copies of it. */
function meltRim(rim: Float32Array, length: number): Float32Array[] {
  const levels = [rim];
  for (let reach = length / 200; reach < length / 3; reach *= 2) {
    levels.push(soften(soften(levels.at(-1)!, length, Math.ceil(reach)), length, Math.ceil(reach)));
  }
  return levels;
}

/** Each colour becomes the mean of those around it. */
function soften(rim: Float32Array, length: number, reach: number): Float32Array {
  const soft = new Float32Array(rim.length);
  const clamp = (at: number) => Math.min(length - 1, Math.max(0, at)) * 3;
  for (let c = 0; c < 3; c++) {
    let sum = 0;
    for (let at = -reach; at <= reach; at++) sum += rim[clamp(at) + c]!;
    for (let at = 0; at < length; at++) {
      soft[at * 3 + c] = sum / (2 * reach + 1);
      sum += rim[clamp(at + reach + 1) + c]! - rim[clamp(at - reach) + c]!;
    }
  }
  return soft;
}
