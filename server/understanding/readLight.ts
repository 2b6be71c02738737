/*
 * Reads tone, side and strength of the light from a phrase, each by the first rule that matches.
 */
import type { Light } from './Wishes.ts';

const light =
  /(?:[暖冷柔侧逆顶阳月晨烛灯]|自然|^)光(?![灯房杯伞盘滑泽面])|光[线影照源]|[打布]光|[冷暖].{0,4}色?调|[冷暖]色|夕阳|黄昏|傍晚|清晨|日[落出]|夜晚|晚上|深夜|太阳|[调更变提]亮|明亮|太[暗黑亮按]|太[黄红蓝暖冷]|偏(?:[黄红蓝](?:$|了)|[暖冷])|[亮暗冷暖](?:一[点些]|[点些]$)/;

/**
 * Complaints come before plain words, as they ask for the opposite: 太暖 is cool, though it holds 暖.
 */
const tones: [Light['tone'], RegExp][] = [
  ['cool', /太[黄暖红]|偏[黄红]|偏暖了/],
  ['warm', /太[蓝冷]|偏蓝|偏冷了/],
  ['warm', /暖|夕阳|烛光|傍晚|黄昏|日[落出]|篝火/],
  ['cool', /冷|月光/],
];
const sides: [Light['side'], RegExp][] = [
  ['left', /左/],
  ['right', /右/],
  ['top', /顶光|上方/],
];
const strengths: [Light['strength'], RegExp][] = [
  ['bright', /太[暗黑按]|(?<!太)亮/],
  ['dim', /太亮|暗|昏|夜|晚上/],
];

export function readLight(phrase: string): Light | undefined {
  // Without this, 放在左边 would count as light from the left.
  if (!light.test(phrase)) return undefined;
  const find = <Kind>(kinds: [Kind, RegExp][]) => kinds.find(([, words]) => words.test(phrase))?.[0];
  const [tone, side, strength] = [find(tones), find(sides), find(strengths)];
  // 自然光 passes but sets nothing, which gives an empty object, not undefined.
  return { ...(tone && { tone }), ...(side && { side }), ...(strength && { strength }) };
}
