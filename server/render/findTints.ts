import { fitBackground, isPlain } from './fitBackground.ts';
import { enlarge, type Raster, shrinkTo } from './Raster.ts';

/** What a photo with a plain backdrop would show without its product and the shadow; undefined for one with a pattern. */
export async function findGround(photo: Raster): Promise<Raster | undefined> {
  const small = await shrinkTo(256, photo);
  const backdrop = fitBackground(small);
  if (!isPlain(backdrop)) return undefined;
  const colours = Buffer.from(Uint8ClampedArray.from(backdrop.colours).buffer);
  return enlarge({ ...small, data: colours }, photo.width, photo.height);
}

/** Hardly any shadow on a lit backdrop leaves less of its light. */
const deepestShadow = 0.3;

/** How far the colour of each pixel strays from that of its ground, whatever shadow lies there: shadows hardly tint. */
export function findTints({ data, width, height, channels }: Raster, { data: ground }: Raster): Raster {
  const tints = Buffer.alloc(width * height);
  for (let pixel = 0; pixel < tints.length; pixel++) {
    const [at, under] = [pixel * channels, pixel * 3];
    const [red, green, blue] = [ground[under]!, ground[under + 1]!, ground[under + 2]!];
    const likeness = data[at]! * red + data[at + 1]! * green + data[at + 2]! * blue;
    const light = Math.min(1, Math.max(deepestShadow, likeness / (red * red + green * green + blue * blue)));
    const tint = Math.max(
      Math.abs(data[at]! - light * red),
      Math.abs(data[at + 1]! - light * green),
      Math.abs(data[at + 2]! - light * blue),
    );
    tints[pixel] = Math.min(255, tint * 6);
  }
  return { data: tints, width, height, channels: 1 };
}
