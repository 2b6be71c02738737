/** What the user asked for, without the template's own text around it. */
export function readWishes(prompt: string): string {
  if (!prompt.includes('【生成任务】')) return prompt;
  return [...prompt.matchAll(/^【(?:用户补充|风格要求|指定文案)】(.*)$/gm)].map(([, text]) => text).join('\n');
}

/** The headline that the user put into quotation marks. */
export function readHeadline(wishes: string): string | undefined {
  return /(?:标题|文案|主题|口号|标语)[^“”"]{0,6}[“"]([^“”"]{2,12})[”"]/.exec(wishes)?.[1];
}

const hues: [RegExp, number][] = [
  [/粉色|粉红|樱花/, 340],
  [/红色|酒红|朱红/, 4],
  [/橙色|橘色|赤陶|陶土/, 22],
  [/米色|杏色|奶油|沙色|卡其|燕麦/, 38],
  [/黄色|金色/, 46],
  [/鼠尾草|草绿|橄榄|抹茶/, 75],
  [/绿色|薄荷/, 140],
  [/青色|湖蓝/, 180],
  [/蓝色|雾蓝|天蓝/, 212],
  [/紫色|薰衣草/, 270],
];

/** The first colour that a text names, as a hue in degrees. */
export function readHue(text: string): number | undefined {
  const named = hues.map(([pattern, hue]) => ({ hue, at: text.search(pattern) })).filter(({ at }) => at >= 0);
  return named.toSorted((a, b) => a.at - b.at)[0]?.hue;
}
