/** A hue in degrees; greys have no saturation. Both shares run from 0 to 1. */
export interface Colour {
  hue: number;
  saturation: number;
  lightness: number;
}

const colours: [words: RegExp, hue: number, saturation: number, lightness: number][] = [
  [/粉色|粉红|樱花/, 340, 0.6, 0.78],
  [/红色|酒红|朱红/, 4, 0.68, 0.42],
  [/橙色|橘色|赤陶|陶土/, 22, 0.75, 0.54],
  [/棕色|褐色|咖色|咖啡色/, 24, 0.42, 0.3],
  [/米色|杏色|奶油|沙色|卡其|燕麦/, 38, 0.4, 0.82],
  [/黄色|金色/, 46, 0.75, 0.6],
  [/鼠尾草|草绿|橄榄|抹茶/, 75, 0.25, 0.55],
  [/绿色|薄荷/, 140, 0.35, 0.42],
  [/青色|湖蓝/, 180, 0.4, 0.45],
  [/蓝色|雾蓝|天蓝/, 212, 0.5, 0.46],
  [/紫色|薰衣草/, 270, 0.35, 0.52],
  [/黑色/, 0, 0, 0.11],
  [/灰色|银色/, 0, 0, 0.6],
  [/白色/, 0, 0, 0.9],
];

/** The colours that a text names, in their order. */
function readColours(text: string): Colour[] {
  const named = colours.flatMap(([words, hue, saturation, lightness]) => {
    const at = text.search(words);
    const before = text.slice(Math.max(0, at - 2), at + 1);
    return at < 0 ? [] : { at, colour: { hue, saturation, lightness: shade(lightness, before) } };
  });
  return named.toSorted((a, b) => a.at - b.at).map(({ colour }) => colour);
}

/** As dark or pale as the characters before the colour say. */
function shade(lightness: number, before: string): number {
  if (/[深暗墨酒]/.test(before)) return lightness * 0.55;
  return /[浅淡]/.test(before) ? (1 + lightness) / 2 : lightness;
}

export const readColour = (text: string): Colour | undefined => readColours(text)[0];

/** The colour that a text gives the background, else the first one in it. */
export function readGroundColour(text: string): Colour | undefined {
  const before = /^(.*?)(?:墙|背景)/s.exec(text)?.[1] ?? '';
  return readColours(before).at(-1) ?? readColour(text);
}

/** The colour that the product is to take on, as in 换成深绿色, and what else is wished. */
export function readProductColour(wishes: string): { colour?: Colour; others: string } {
  for (const [part, name = ''] of wishes.matchAll(/[^，。；、\n]*[换改变染][成为]([^，。；、\n]+)/g)) {
    const colour = /背景|场景|墙|桌|台|地面|[盖柄底带]/.test(part) ? undefined : readColour(`${name}色`);
    if (colour) return { colour, others: wishes.replace(part, '') };
  }
  return { others: wishes };
}
