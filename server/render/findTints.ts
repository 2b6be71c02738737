import { fitBackground, isPlain } from './fitBackground.ts';
import { enlarge, type Raster, shrinkTo } from './Raster.ts';

/**
 * How far the colour of each pixel strays from that of the plain backdrop, whatever shadow lies there: shadows darken, but
 * hardly tint. Undefined for a backdrop with a pattern.
 */
export async function findTints(photo: Raster): Promise<Raster | undefined> {
  const small = await shrinkTo(256, photo);
  const backdrop = fitBackground(small);
  if (!isPlain(backdrop)) return undefined;
  const { data, width, height, channels } = photo;
  const colours = Buffer.from(Uint8ClampedArray.from(backdrop.colours).buffer);
  const { data: ground } = await enlarge({ ...small, data: colours }, width, height);
  const tints = Buffer.alloc(width * height);
  for (let pixel = 0; pixel < tints.length; pixel++) {
    const [at, under] = [pixel * channels, pixel * 3];
    const [red, green, blue] = [ground[under]!, ground[under + 1]!, ground[under + 2]!];
    const likeness = data[at]! * red + data[at + 1]! * green + data[at + 2]! * blue;
    const light = Math.min(1, likeness / (red * red + green * green + blue * blue));
    const tint = Math.max(
      Math.abs(data[at]! - light * red),
      Math.abs(data[at + 1]! - light * green),
      Math.abs(data[at + 2]! - light * blue),
    );
    tints[pixel] = Math.min(255, tint * 6);
  }
  return { data: tints, width, height, channels: 1 };
}
