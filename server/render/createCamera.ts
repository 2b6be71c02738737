import sharp from 'sharp';
import type { View } from './chooseMovement.ts';
import { frameProduct } from './outlineBySight.ts';
import type { Size } from './pictureSize.ts';
import { fromRaster, type Raster, readRaster, toLayer } from './Raster.ts';

/**
 * Films a still: answers each view as a VP8 key frame, placed to fractions of a pixel so that slow movements don't tremble.
 */
export async function createCamera(still: Raster, size: Size): Promise<(view: View) => Promise<Buffer>> {
  const { width, height } = size;
  const [middle, band] = await Promise.all([findMiddle(still), drawLight(size)]);
  const margin = 3;
  const [across, down] = [still.width - margin, still.height - margin];
  const aim = (at: number, side: number, whole: number, seen: number): number =>
    Math.min(whole - seen, Math.max(0, at * whole - seen / 2 + (side - 0.5) * (whole - seen)));

  return async ({ x, y, light, isWhole, rise = 0, ...view }) => {
    const zoom = isWhole ? Math.min(view.zoom, middle.nearest) : view.zoom;
    const scale = Math.max(width / across, height / down) * zoom;
    const [seenAcross, seenDown] = [width / scale, height / scale];
    // how much higher the camera looks at the right side than at the left one, as far as there is room
    const lift = Math.min(rise * seenAcross, down - seenDown);
    const left = aim(middle.x, x, across, seenAcross);
    const top = aim(middle.y, y, down, seenDown + lift);
    const [column, row] = [Math.floor(left), Math.floor(top)];
    const region = {
      left: column,
      top: row,
      width: Math.min(still.width - column, Math.ceil(seenAcross) + margin),
      height: Math.min(still.height - row, Math.ceil(seenDown + lift) + margin),
    };
    const fall = Math.ceil(lift * scale);
    const enlarged = await readRaster(
      fromRaster(still)
        .extract(region)
        .affine([scale, 0, (lift / seenAcross) * scale, scale], {
          odx: (column - left) * scale,
          ody: (row - top) * scale + fall - lift * scale,
          interpolator: 'bilinear',
        }),
    );
    const seen = fromRaster(enlarged).extract({
      left: 0,
      top: Math.min(fall, enlarged.height - height),
      width,
      height,
    });
    if (light !== undefined) {
      const glow = fromRaster(band).extract({ left: Math.round((1 - light) * 2 * width), top: 0, width, height });
      seen.composite([{ ...toLayer(await readRaster(glow)), blend: 'screen' }]).removeAlpha();
    }
    return readKeyFrame(await seen.webp({ quality: 76, effort: 0 }).toBuffer());
  };
}

/** Where the product is, in shares of the picture, and the zoom at which it fills that. */
async function findMiddle(still: Raster): Promise<{ x: number; y: number; nearest: number }> {
  const frame = await frameProduct(still);
  if (!frame) return { x: 0.5, y: 0.5, nearest: 1.25 };
  const { left, top, width, height } = frame;
  const share = Math.max(width / still.width, height / still.height) * 0.8; // the frame is wide
  return {
    x: (left + width / 2) / still.width,
    y: (top + height / 2) / still.height,
    nearest: Math.max(1.06, 1 / share),
  };
}

/** A soft band of light in the middle of a black picture of three times the width. */
async function drawLight({ width, height }: Size): Promise<Raster> {
  const band = `<svg xmlns="http://www.w3.org/2000/svg" width="192" height="36"><linearGradient id="band" y2=".3"><stop offset=".4" stop-color="#000"/><stop offset=".5" stop-color="#4a463f"/><stop offset=".6" stop-color="#000"/></linearGradient><rect width="192" height="36" fill="url(#band)"/></svg>`;
  const small = await sharp(Buffer.from(band)).removeAlpha().png().toBuffer();
  return readRaster(sharp(small).resize(3 * width, height, { fit: 'fill', kernel: 'cubic' }));
}

/** A lossy WebP picture holds exactly one VP8 key frame. */
function readKeyFrame(webp: Buffer): Buffer {
  for (let at = 12; at + 8 <= webp.length;) {
    const length = webp.readUInt32LE(at + 4);
    if (webp.toString('latin1', at, at + 4) === 'VP8 ') return webp.subarray(at + 8, at + 8 + length);
    at += 8 + length + (length & 1);
  }
  throw new Error('The picture holds no key frame.');
}
