import type { Raster } from './Raster.ts';

/** Red, green and blue that a hue adds to a grey, from -1 to 1. */
const tintOf = (hue: number): number[] => {
  const channel = (shift: number) => Math.cos(((hue - shift) * Math.PI) / 180);
  return [channel(0), channel(120), channel(240)];
};

/** A colour without its light: how far its shares of red and green are from those of grey. */
type Tone = [red: number, green: number];

const nearlyGrey = 0.02;

/** Gives what fills most of the region a new hue; its light, its shadow and other colours stay. */
export function recolour(picture: Raster, hue: number, region: Raster): Raster {
  const { data, width, height, channels } = picture;
  const toneAt = (at: number): Tone => {
    const [red, green, blue] = [data[at * channels]!, data[at * channels + 1]!, data[at * channels + 2]!];
    const sum = red + green + blue + 1;
    return [red / sum - 1 / 3, green / sum - 1 / 3];
  };

  const votes = new Map<number, { count: number; red: number; green: number }>();
  for (let at = 0; at < width * height; at += 7) {
    if (region.data[at]! <= 127) continue;
    const [red, green] = toneAt(at);
    const key = Math.round(red * 40) * 100 + Math.round(green * 40);
    const vote = votes.get(key) ?? { count: 0, red: 0, green: 0 };
    votes.set(key, { count: vote.count + 1, red: vote.red + red, green: vote.green + green });
  }
  const [main] = [...votes.values()].toSorted((a, b) => b.count - a.count);
  if (!main) return picture;
  const measure = compareWith([main.red / main.count, main.green / main.count]);

  const tint = tintOf(hue);
  const painted = Buffer.from(data);
  for (let at = 0; at < width * height; at++) {
    const strength = region.data[at]! && measure(toneAt(at));
    if (!strength) continue;
    const pixel = at * channels;
    const light = data[pixel]! * 0.3 + data[pixel + 1]! * 0.59 + data[pixel + 2]! * 0.11;
    for (let c = 0; c < 3; c++) {
      const value = light * (0.86 + 0.36 * tint[c]!);
      const change = (value - data[pixel + c]!) * strength * (region.data[at]! / 255);
      painted[pixel + c] = Math.min(255, Math.max(0, data[pixel + c]! + change));
    }
  }
  return { ...picture, data: painted };
}

/**
 * How much a tone belongs to the main one, from 0 to 1. Where a surface shines, its colour pales towards that of the
 * light and keeps its hue.
 */
function compareWith([mainRed, mainGreen]: Tone): (tone: Tone) => number {
  const length = Math.hypot(mainRed, mainGreen);
  const clamp = (value: number) => Math.min(1, Math.max(0, value));
  if (length < nearlyGrey)
    return ([red, green]) => clamp(2 - Math.hypot(red - mainRed, green - mainGreen) / nearlyGrey);
  return ([red, green]) => {
    const along = (red * mainRed + green * mainGreen) / length;
    const aside = Math.abs(red * mainGreen - green * mainRed) / length;
    return clamp(along / length / 0.6) * clamp(2 - aside / Math.max(0.013, along * 0.25));
  };
}
