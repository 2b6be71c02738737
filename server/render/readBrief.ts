import { productShotPresets } from '../../shared/productShotPresets.ts';
import { describeGoal } from './promptPhrases.ts';

export interface Brief {
  presetId?: string;
  /** What the user asked for, without a template's own text around it. */
  wishes: string;
}

/** What stands for a template in a prompt: its own text, or what the prompt writer composes for its goal. */
const templateTexts = productShotPresets
  .filter(({ id }) => id !== 'custom')
  .flatMap(({ id, name, prompt }) => [prompt, describeGoal(name)].map((text) => ({ id, text })));

/** Models that are given no template id still receive its text, when the user has picked one. */
export function readBrief(prompt: string, presetId?: string): Brief {
  const isBuilt = prompt.includes('【生成任务】');
  const own = prompt.matchAll(/^【(?:用户补充|风格要求|指定文案)】(.*)$/gm);
  const wishes = isBuilt ? Array.from(own, ([, text]) => text).join('\n') : prompt;
  const template = templateTexts.find(({ text }) => wishes.includes(text));
  return template ? { presetId: template.id, wishes: wishes.replace(template.text, '') } : { presetId, wishes };
}

/** The headline that the user put into quotation marks. */
export function readHeadline(wishes: string): string | undefined {
  return /(?:标题|文案|主题|口号|标语)[^“”"]{0,6}[“"]([^“”"]{2,12})[”"]/.exec(wishes)?.[1];
}

/** The user wants to write on the picture alone. */
export const isWordless = (wishes: string): boolean =>
  /(?:不要|不加|不带|不含|不出现|没有|无)(?:任何)?文字/.test(wishes);

export interface Measure {
  name: string;
  /** With its unit. */
  value: string;
}

const unit = '(厘米|毫米|英寸|毫升|千克|公斤|cm|mm|ml|kg|米|升|克|m|L|g)';
const byName = new RegExp(
  `(高|长|宽|深|厚|直径|口径|底径|容量|重量|净重)[度约为是:： ]*(\\d+(?:\\.\\d+)?) ?${unit}`,
  'gi',
);
const asProduct = new RegExp(String.raw`(\d+(?:\.\d+)?)[×xX*](\d+(?:\.\d+)?)[×xX*](\d+(?:\.\d+)?) ?${unit}`, 'i');

/** The measures that the user tells: each by its name, or length × width × height. */
export function readMeasures(wishes: string): Measure[] {
  const [, length, width, height, shared] = asProduct.exec(wishes) ?? [];
  if (shared)
    return Object.entries({ 长: length, 宽: width, 高: height }).map(([name, number]) => ({
      name,
      value: `${number} ${shared}`,
    }));
  return Array.from(wishes.matchAll(byName), ([, name = '', number, own]) => ({ name, value: `${number} ${own}` }));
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

function readHues(text: string): number[] {
  const named = hues.map(([pattern, hue]) => ({ hue, at: text.search(pattern) })).filter(({ at }) => at >= 0);
  return named.toSorted((a, b) => a.at - b.at).map(({ hue }) => hue);
}

/** The first colour that a text names, as a hue in degrees. */
export const readHue = (text: string): number | undefined => readHues(text)[0];

/** The colour that a text gives the background, else the first one in it. */
export function readBackgroundHue(text: string): number | undefined {
  const before = /^(.*?)(?:墙|背景)/s.exec(text)?.[1] ?? '';
  return readHues(before).at(-1) ?? readHue(text);
}
