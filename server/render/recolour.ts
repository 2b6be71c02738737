import type { Raster } from './Raster.ts';

/** Red, green and blue that a hue adds to a grey, from -1 to 1. */
const tintOf = (hue: number): number[] => {
  const channel = (shift: number) => Math.cos(((hue - shift) * Math.PI) / 180);
  return [channel(0), channel(120), channel(240)];
};

/** Gives the thing that fills most of the region a new hue; its light, its shadow and other colours stay. */
export function recolour(picture: Raster, hue: number, region?: Raster): Raster {
  const { data, width, height, channels } = picture;
  const isFree = (at: number) => !region || region.data[at]! > 127;

  // the most frequent colour by its share of red and green, which light and shadow leave alone
  const votes = new Map<number, { count: number; red: number; green: number }>();
  const shares = (at: number): [number, number] => {
    const sum = data[at * channels]! + data[at * channels + 1]! + data[at * channels + 2]! + 1;
    return [data[at * channels]! / sum, data[at * channels + 1]! / sum];
  };
  for (let at = 0; at < width * height; at += 7) {
    if (!isFree(at)) continue;
    const [red, green] = shares(at);
    const key = Math.round(red * 40) * 100 + Math.round(green * 40);
    const vote = votes.get(key) ?? { count: 0, red: 0, green: 0 };
    votes.set(key, { count: vote.count + 1, red: vote.red + red, green: vote.green + green });
  }
  const main = [...votes.values()].toSorted((a, b) => b.count - a.count)[0];
  if (!main) return picture;
  const [mainRed, mainGreen] = [main.red / main.count, main.green / main.count];

  const tint = tintOf(hue);
  const painted = Buffer.from(data);
  for (let at = 0; at < width * height; at++) {
    if (!isFree(at)) continue;
    const [red, green] = shares(at);
    const weight = Math.min(1, Math.max(0, 2 - Math.hypot(red - mainRed, green - mainGreen) / 0.013));
    if (weight === 0) continue;
    const pixel = at * channels;
    const light = data[pixel]! * 0.3 + data[pixel + 1]! * 0.59 + data[pixel + 2]! * 0.11;
    for (let c = 0; c < 3; c++) {
      const value = light * (0.82 + 0.5 * tint[c]!);
      painted[pixel + c] = Math.min(255, Math.max(0, data[pixel + c]! + (value - data[pixel + c]!) * weight));
    }
  }
  return { ...picture, data: painted };
}
