import { productShotPresets } from '../../shared/productShotPresets.ts';
import { describeGoal } from './promptPhrases.ts';
import { type Colour, readProductColour } from './readColour.ts';

/** What the user asked for, without a template's own text around it. */
export interface Brief {
  presetId?: string;
  /** What the picture is to say. */
  headline?: string;
  /** What the product is to look like. */
  colour?: Colour;
  /** All else. */
  wishes: string;
}

const toSentences = (text: string): string[] => text.split(/(?<=[。；\n])/);

/** What stands for a template in a prompt: its own text, or what the prompt writer composes for its goal. */
const templates = productShotPresets
  .filter(({ id }) => id !== 'custom')
  .map(({ id, name, prompt }) => ({ id, sentences: toSentences(prompt + describeGoal(name)) }));
const templateSentences = new Set(templates.flatMap(({ sentences }) => sentences));

/** Models that are given no template id still receive its text, when the user has picked one, perhaps a little changed. */
export function readBrief(prompt: string, presetId?: string): Brief {
  const isBuilt = prompt.includes('【生成任务】');
  const own = prompt.matchAll(/^【(?:用户补充|风格要求|指定文案)】(.*)$/gm);
  const text = isBuilt ? Array.from(own, ([, line]) => line).join('\n') : prompt;
  const sentences = toSentences(text);
  const [template] = templates
    .map(({ id, sentences: known }) => ({ id, count: known.filter((one) => sentences.includes(one)).length }))
    .toSorted((one, other) => other.count - one.count);
  const { headline, others } = readHeadline(sentences.filter((one) => !templateSentences.has(one)).join(''));
  const { colour, others: wishes } = readProductColour(others);
  return { presetId: template && template.count > 0 ? template.id : presetId, headline, colour, wishes };
}

const label = '(?:标题|文案|口号|标语|文字|字样|字)';
const headlines = [
  // 标题写“新品上市”, 加上“新品上市”
  new RegExp(`(?:${label}|主题|加上|写上|写着|印上)[^“”"，。；]{0,6}[“"]([^“”"]{2,20})[”"]`),
  // 加上文字：新品上市
  new RegExp(`${label}(?:内容|是|为|写)?[：: ] ?([^“”"，。；、\\s]{2,20})`),
  // 写上新品上市, 加上新品上市几个字
  /(?:写上|印上|写着|上写)([^“”"，。；、\s]{2,12})/,
  new RegExp(`加上?([^“”"，。；、\\s]{2,12}?)[几两三四五六七八]个${label}`),
  new RegExp(`加上?([^“”"，。；、\\s]{4,12}?)的${label}`),
];
const asksForWords = new RegExp(`(?:加|写|配)[^，。；]{0,5}${label}`);

/** The words that the user wants to see on the picture, and what else is wished. */
export function readHeadline(wishes: string): { headline?: string; others: string } {
  for (const pattern of headlines) {
    const found = pattern.exec(wishes);
    if (found) return { headline: found[1]!, others: wishes.replace(found[0], '') };
  }
  return { others: wishes, ...(asksForWords.test(wishes) && !isWordless(wishes) && { headline: '好物上新' }) };
}

/** The user wants to write on the picture alone. */
export const isWordless = (wishes: string): boolean =>
  /(?:不要|不加|不带|不含|不出现|没有|无|去掉)(?:任何)?文字/.test(wishes);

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
