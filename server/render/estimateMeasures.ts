import type { Raster } from './Raster.ts';
import type { Measure } from './readBrief.ts';

/** The longer side of common wares, in centimetres. */
const lengths: [words: RegExp, length: number][] = [
  [/行李箱|拉杆箱/, 56],
  [/台灯|落地灯|吊灯/, 36],
  [/鞋|包(?!装)/, 27],
  [/音箱|音响/, 22],
  [/保温杯|水杯|水壶|随行杯/, 21],
  [/耳机/, 19],
  [/手机/, 16],
  [/精华|香水|眼霜|面霜|蜡烛|香薰/, 10],
  [/杯/, 10],
  [/口红|唇膏|戒指|耳环/, 8],
];

/** How high and wide a product may be: as wares of its name are, else as those of its shape. */
export function estimateMeasures(wishes: string, product: Raster): Measure[] {
  const { width, height } = product;
  const longest = lengths.find(([words]) => words.test(wishes))?.[1] ?? guessLength(product);
  const measure = (name: string, side: number): Measure => {
    const length = (longest * side) / Math.max(width, height);
    return { name, value: `约 ${length < 10 ? Math.round(length * 2) / 2 : Math.round(length)} cm` };
  };
  return [measure('高', height), measure('宽', width)];
}

function guessLength({ data, width, height }: Raster): number {
  const covers = (x: number, y: number): boolean =>
    data[(Math.floor(y * height) * width + Math.floor(x * width)) * 4 + 3]! > 127;
  const steps = Array.from({ length: 20 }, (_, step) => (step + 0.5) / 20);
  const breadths = steps.map((y) => steps.filter((x) => covers(x, y)).length / 20);
  if (!covers(0.5, 0.8) && !covers(0.5, 0.6)) return 19; // open below, as headphones
  if (Math.min(...breadths.slice(9, 16)) < 0.25) return 36; // on a stem, as a lamp
  if (steps.some((y) => y < 0.4 && y > 0.1 && !covers(0.5, y)) && covers(0.5, 0.03)) return 27; // below a handle, as a bag
  return height > width * 1.6 ? 18 : width > height * 1.2 ? 22 : 10;
}
