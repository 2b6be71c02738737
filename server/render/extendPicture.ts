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
    : await continueScene(picture, canvas, { left, top });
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

/** Mirrors a position beyond the picture back into it, the slower the farther out, so that nothing appears twice. */
function mirrorInwards(position: number, length: number): number {
  const beyond = position < 0 ? -position : position - length + 1;
  if (beyond <= 0) return position;
  const depth = length * 0.16;
  const within = Math.round(depth * (1 - Math.exp(-beyond / depth)));
  return position < 0 ? within : length - 1 - within;
}

/** A scene drawn on from its own rim, a little out of focus. */
async function continueScene(picture: Raster, canvas: Size, offset: { left: number; top: number }): Promise<Raster> {
  const { data, width, height, channels } = picture;
  const columns = Array.from({ length: canvas.width }, (_, x) => mirrorInwards(x - offset.left, width) * channels);
  const continued = Buffer.alloc(canvas.width * canvas.height * 3);
  for (let y = 0, to = 0; y < canvas.height; y++) {
    const row = mirrorInwards(y - offset.top, height) * width * channels;
    for (let x = 0; x < canvas.width; x++) {
      const from = row + columns[x]!;
      for (let c = 0; c < 3; c++) continued[to++] = data[from + c]!;
    }
  }
  const soft = Math.max(width, height) / 350;
  return readRaster(fromRaster({ data: continued, ...canvas, channels: 3 }).blur(Math.max(0.5, soft)));
}
