import { productShotPresets } from '../../shared/productShotPresets.ts';
import { readWishes } from '../understanding/readWishes.ts';
import type { Wishes } from '../understanding/Wishes.ts';
import { describeGoal, promptRules, readShotName, toSentences } from './promptPhrases.ts';

/** What the user asked for, without a template's own text around it. */
export interface Brief {
  presetId?: string;
  wishes: Wishes;
}

/** What stands for a template in a prompt: its own text, or what the prompt writer composes for its goal. */
const templates = productShotPresets
  .filter(({ id }) => id !== 'custom')
  .map(({ id, name, prompt }) => ({ id, sentences: toSentences(prompt + describeGoal(name)) }));
const templateSentences = new Set([...templates.flatMap(({ sentences }) => sentences), ...promptRules]);

/** Models that are given no template id still receive its text, when the user has picked one, perhaps a little changed. */
export function readBrief(prompt: string): Brief {
  const isBuilt = prompt.includes('【生成任务】');
  const own = prompt.matchAll(/^【(?:用户补充|风格要求|指定文案)】(.*)$/gm);
  const text = isBuilt ? Array.from(own, ([, line]) => line).join('\n') : prompt;
  const sentences = toSentences(text);
  const [template] = templates
    .map(({ id, sentences: known }) => ({ id, count: known.filter((one) => sentences.includes(one)).length }))
    .toSorted((one, other) => other.count - one.count);
  return {
    presetId: template && template.count > 0 ? template.id : undefined,
    wishes: readWishes(sentences.flatMap((one) => (templateSentences.has(one) ? [] : readShotName(one))).join('')),
  };
}
