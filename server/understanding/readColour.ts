/** A hue in degrees; greys have no saturation. Both shares run from 0 to 1. */
export interface Colour {
  hue: number;
  saturation: number;
  lightness: number;
}

const colours: [words: RegExp, hue: number, saturation: number, lightness: number][] = [
  [/粉色|粉红|樱花|豆沙|珊瑚/, 340, 0.6, 0.78],
  [/红色|酒红|朱红/, 4, 0.68, 0.42],
  [/橙色|橘色|赤陶|陶土/, 22, 0.75, 0.54],
  [/棕色|褐色|咖色|咖啡色|焦糖/, 24, 0.42, 0.3],
  [/奶茶|驼色/, 28, 0.35, 0.68],
  [/米色|米白|奶白|杏色|奶油|香槟|沙色|卡其|燕麦/, 38, 0.4, 0.82],
  [/黄色|金色/, 46, 0.75, 0.6],
  [/鼠尾草|草绿|橄榄|抹茶/, 75, 0.25, 0.55],
  [/绿色|薄荷/, 140, 0.35, 0.42],
  [/藏青|藏蓝|海军蓝/, 220, 0.5, 0.2],
  [/(?<!藏)青色|湖蓝/, 180, 0.4, 0.45],
  [/[天雾冰]蓝/, 206, 0.55, 0.74],
  [/蓝色/, 212, 0.5, 0.46],
  [/紫色|薰衣草/, 270, 0.35, 0.52],
  [/黑色|黑金/, 0, 0, 0.11],
  [/灰色|银色/, 0, 0, 0.6],
  [/白色/, 0, 0, 0.9],
];

/** The colour that a text names first. */
export function readColour(text: string): Colour | undefined {
  const named = colours.flatMap(([words, hue, saturation, lightness]) => {
    const at = text.search(words);
    const before = text.slice(0, at + 1);
    return at < 0 ? [] : { at, colour: { hue, saturation, lightness: shade(lightness, before) } };
  });
  return named.toSorted((one, other) => one.at - other.at)[0]?.colour;
}

/** As dark or pale as the characters before the colour say. */
function shade(lightness: number, before: string): number {
  if (/[深暗墨酒](?:一?[点些]的?)?.{0,2}$/.test(before)) return lightness * 0.55;
  return /[浅淡](?:一?[点些]的?)?.{0,2}$/.test(before) ? (1 + lightness) / 2 : lightness;
}

/** Also a colour that is told by one character, as in 底换成粉的. */
export const readShortColour = (text: string): Colour | undefined =>
  readColour(
    text.replace(/(?<![口网腮留美显蛋脐])([红橙黄绿蓝紫粉黑白灰])\1?(?=[的系调底做墙吧背就都一了]|$)/g, '$1色'),
  );
