import { alone } from './alone.ts';
import { findName } from './findName.ts';
import type { Light } from './Phrase.ts';

const isLight = new RegExp(` light(?:${alone}|(?: \\w+)* look $)`);

export function readLight(text: string, kinds: string): Light | undefined {
  if (!isLight.test(kinds)) return undefined;
  const tone = findName(text, { warm: /暖|黄|夕阳|烛光|傍晚|日落|日出/, cool: /冷|月光/ });
  const side = findName(text, { left: /左/, right: /右/, top: /顶光|上方/ });
  const strength = findName(text, { dim: /暗|昏|夜|晚上/, bright: /亮/ });
  return { ...(tone && { tone }), ...(side && { side }), ...(strength && { strength }) };
}
