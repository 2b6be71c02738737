import { isElsewhere } from '../understanding/findImpossible.ts';
import type { Wishes } from '../understanding/Wishes.ts';
import { cutText } from './cutText.ts';
import { Refusal } from './Refusal.ts';
import { canShow } from './scenes.ts';

/** What a comparison would have to show beside the product of the photo. */
const otherProduct = /(?:[和跟与放比]|对比)[^，。不]{0,4}(?:普通|传统|竞品|别家|别人|其他|市面|旧款)[^，。；\s]*/;

/** What certainly can't be drawn costs nothing. People are only shown indoors. */
export function refuseImpossible({ text, impossible, place, ground }: Wishes, presetId?: string): void {
  const isOutside = presetId === 'person-usage' && (place === 'garden' || place === 'beach');
  const isStrange = place && ground && !canShow(place, ground);
  if (impossible && isElsewhere(impossible)) {
    const known = '木桌、石台、花园、海边、节日、霓虹或一种颜色';
    throw new Refusal(`当前模型没有“${cutText(impossible, 20)}”这样的场景，可以改为${known}，本次不会扣费。`);
  }
  const asked =
    impossible ?? (isOutside || isStrange ? text : presetId === 'comparison' && otherProduct.exec(text)?.[0]);
  if (asked) throw new Refusal(`当前模型做不出“${cutText(asked.trim(), 20)}”这样的效果，本次不会扣费。`);
}
