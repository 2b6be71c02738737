import { findName } from './findName.ts';
import type { Frame } from './Phrase.ts';

/** As in 杯子放大一点, 摆在左边 */
const asksForPlace =
  / (?:frame|at)(?: manner)* (?:look|side) $|^(?: let| ware| manner| look| show)* frame(?: frame| look| manner| ware)* $/;

/** How large the product is to be, and on which side. */
export function readFrame(text: string, kinds: string): Frame | undefined {
  const isSpare = text.includes('留白');
  if (!isSpare && !asksForPlace.test(kinds)) return undefined;
  const size = findName(text, { large: /大|满|近|特写/, small: /小|远|多留白/ });
  // where room is to be spared, the product stands on the other side
  const side = findName(text, { left: isSpare ? /右/ : /左/, right: isSpare ? /左/ : /右/, middle: /中/ });
  return size || side ? { ...(size && { size }), ...(side && { side }) } : undefined;
}
