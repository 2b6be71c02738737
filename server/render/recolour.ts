import { keepMain } from './masks.ts';
import { enlarge, fromRaster, type Raster, readRaster, shrinkTo } from './Raster.ts';
import type { Colour } from '../understanding/readColour.ts';
import { splitAlongEdges } from './splitAlongEdges.ts';

/** A colour without its light: how far its shares of red and green are from those of grey. */
type Tone = [red: number, green: number];

interface Surface {
  count: number;
  tone: Tone;
  light: number;
}

const nearlyGrey = 0.008;
const pale = 0.025;

/** Gives what fills most of the region a new colour; its light and shadow, other colours and white labels stay. */
export async function recolour(picture: Raster, colour: Colour, region: Raster): Promise<Raster> {
  const { data, width, height, channels } = picture;
  const main = findMainSurface(picture, region);
  if (!main) return picture;
  const cover = await findCover(picture, region, main);
  const wished = toPixel(colour);
  const painted = Buffer.from(data);
  for (let at = 0; at < width * height; at++) {
    if (!cover.data[at]) continue;
    const pixel = at * channels;
    const light = lightOf(data, pixel) / main.light;
    for (let c = 0; c < 3; c++) {
      const change = ((light * wished[c]! - data[pixel + c]!) * cover.data[at]!) / 255;
      painted[pixel + c] = Math.min(255, Math.max(0, data[pixel + c]! + change));
    }
  }
  return { ...picture, data: painted };
}

/** Red, green and blue, from 0 to 255. */
export function toPixel({ hue, saturation, lightness }: Colour): number[] {
  const reach = saturation * Math.min(lightness, 1 - lightness);
  return [0, 8, 4].map((shift) => {
    const turn = (shift + hue / 30) % 12;
    return 255 * (lightness - reach * Math.max(-1, Math.min(turn - 3, 9 - turn, 1)));
  });
}

const lightOf = (data: Buffer, pixel: number): number =>
  data[pixel]! * 0.3 + data[pixel + 1]! * 0.59 + data[pixel + 2]! * 0.11;

function toneOf(data: Buffer, pixel: number): Tone {
  const [red, green, blue] = [data[pixel]!, data[pixel + 1]!, data[pixel + 2]!];
  const sum = red + green + blue + 1;
  return [red / sum - 1 / 3, green / sum - 1 / 3];
}

/** What most pixels of the region show, by their hue and whether that is pale or strong. White counts less, as of labels. */
function findMainSurface({ data, channels }: Raster, region: Raster): Surface | undefined {
  const surfaces = new Map<string, Surface>();
  for (let at = 0; at < region.data.length; at += 7) {
    if (region.data[at]! <= 127) continue;
    const [red, green] = toneOf(data, at * channels);
    const length = Math.hypot(red, green);
    const key = length < nearlyGrey ? '' : `${Math.round((Math.atan2(green, red) / Math.PI) * 6)} ${length < pale}`;
    const { count, tone, light } = surfaces.get(key) ?? { count: 0, tone: [0, 0], light: 0 };
    const step = key ? 1 : 0.4;
    surfaces.set(key, {
      count: count + step,
      tone: [tone[0] + red * step, tone[1] + green * step],
      light: light + lightOf(data, at * channels) * step,
    });
  }
  const [main] = [...surfaces.values()].toSorted((one, other) => other.count - one.count);
  if (!main) return undefined;
  const { count, tone, light } = main;
  return { count, tone: [tone[0] / count, tone[1] / count], light: light / count };
}

/** How much each pixel of the region belongs to a surface, 0 to 255. */
async function findCover(picture: Raster, region: Raster, { tone }: Surface): Promise<Raster> {
  const { width, height, channels } = picture;
  const measure = compareWith(tone);
  const isPale = Math.hypot(...tone) < pale;
  const sides = isPale ? await splitPale(picture, region, measure) : undefined;
  const cover: Raster = { data: Buffer.alloc(width * height), width, height, channels: 1 };
  for (let at = 0; at < cover.data.length; at++) {
    if (!region.data[at]) continue;
    const share = sides ? sides.data[at]! / 255 : measure(toneOf(picture.data, at * channels));
    cover.data[at] = share * region.data[at]!;
  }
  return cover;
}

/** A pale surface differs from a white label by less than its own pixels do: only their borders tell them apart. */
async function splitPale(picture: Raster, region: Raster, measure: (tone: Tone) => number): Promise<Raster> {
  const small = await shrinkTo(400, picture);
  const { data, width, height, channels } = small;
  const inner = await readRaster(fromRaster(region).resize(width, height, { fit: 'fill' }).extractChannel(0));
  const pull = Float32Array.from(inner.data, (value, at) =>
    value > 250 ? 1 - 2 * measure(toneOf(data, at * channels)) : 0,
  );
  const sides = splitAlongEdges(
    small,
    pull,
    70,
    Uint8Array.from(pull, (value) => (value < 0 ? 1 : 0)),
  );
  const surface = keepMain(sides, width); // without the letters on the label
  const mask = fromRaster({ data: Buffer.from(surface.map((side) => side * 255)), width, height, channels: 1 });
  return enlarge(await readRaster(mask.blur(0.8).extractChannel(0)), picture.width, picture.height);
}

/**
 * How much a tone belongs to the main one, from 0 to 1. Where a surface shines, its colour pales towards that of the
 * light and keeps its hue.
 */
function compareWith([mainRed, mainGreen]: Tone): (tone: Tone) => number {
  const length = Math.hypot(mainRed, mainGreen);
  const clamp = (value: number) => Math.min(1, Math.max(0, value));
  if (length < nearlyGrey) return ([red, green]) => clamp(2 - Math.hypot(red - mainRed, green - mainGreen) / 0.02);
  const isPale = length < pale;
  const white = isPale ? 0.45 : 0;
  return ([red, green]) => {
    const along = (red * mainRed + green * mainGreen) / length;
    const aside = Math.abs(red * mainGreen - green * mainRed) / length;
    // beside a pale glaze bare clay is another colour
    const nearness = isPale ? clamp(4 - along / length) : 1;
    return (
      nearness * clamp((along / length - white) / (0.6 - white)) * clamp(2 - aside / Math.max(0.013, along * 0.25))
    );
  };
}
