import sharp from 'sharp';
import { fromRaster, type Raster, readRaster } from './Raster.ts';

const sampleCount = 64;
const weakestEdge = 2.5;
/** Exactly the ratio is often a few pixels more than the photo, so that its other two edges lie inside as well. */
const rim = 12;

/**
 * The photo alone, where it came in the middle of a blurred copy of itself that gives it another ratio: products can be
 * cut out of the photo's backdrop, not out of these surroundings.
 */
export async function trimSurroundings(picture: Buffer): Promise<Buffer> {
  const upright = sharp(picture).rotate();
  const grey = await readRaster(upright.clone().flatten().greyscale());
  const { width, height } = grey;
  const sample = (across: number, down: number): Promise<Raster> =>
    readRaster(fromRaster(grey).resize(across, down, { fit: 'fill' }));
  const beside = findMargin(await sample(width, sampleCount), 1, width);
  const above = beside ? 0 : findMargin(await sample(sampleCount, height), sampleCount, 1);
  const [left, top] = [beside || rim, above || rim];
  const photo = { left, top, width: width - 2 * left, height: height - 2 * top };
  const isTiny = Math.min(photo.width, photo.height) < rim;
  if ((!beside && !above) || isTiny) return picture;
  return upright.extract(photo).png({ compressionLevel: 1 }).toBuffer();
}

/**
 * How far the photo lies from both ends of the picture; 0 when it fills it. Its two edges run all across the picture,
 * which the outlines of a product never do. `step` leads along the picture, `side` across it.
 */
function findMargin({ data, channels }: Raster, step: number, side: number): number {
  const length = data.length / channels / sampleCount;
  const valueAt = (position: number, line: number): number => data[(position * step + line * side) * channels]!;
  const edgeAt = (position: number): number => {
    const steps = Array.from({ length: sampleCount }, (_, line) =>
      Math.abs(valueAt(position + 1, line) - valueAt(position - 2, line)),
    );
    return steps.toSorted((a, b) => a - b)[sampleCount >> 3]!;
  };
  let [margin, strongest] = [0, weakestEdge];
  for (let at = Math.ceil(length * 0.02); at < length * 0.48; at++) {
    const edge = Math.min(edgeAt(at), edgeAt(length - at));
    if (edge > strongest) [margin, strongest] = [at, edge];
  }
  return margin && margin + 2;
}
