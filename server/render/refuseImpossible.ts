import { asksForCutOut } from '../understanding/asksForCutOut.ts';
import type { Wishes } from '../understanding/Wishes.ts';
import { cutText } from './cutText.ts';
import { Refusal } from './Refusal.ts';
import { canShow, chooseScene } from './scenes.ts';
import { sheetTemplates } from './sheetLayouts.ts';

/** What a comparison would have to show beside the product of the photo. */
const otherProduct = /(?:[和跟与放比]|对比)[^，。不]{0,4}(?:普通|传统|竞品|别家|别人|其他|市面|旧款)[^，。；\s]*/;

/** Whether the product is to be cut out, which nothing else goes with. `first` is what the user has to do before. */
export function wantsCutOut(wishes: Wishes, canBe: boolean, first: string): boolean {
  const { text, impossible, elsewhere, place, ground, isTitled } = wishes;
  const scene = elsewhere ?? (place !== 'white' ? place : undefined);
  if (!asksForCutOut(text, Boolean(scene ?? ground))) return false;
  if (canBe && !impossible && !isTitled && !scene) return true;
  throw new Refusal(`透明背景只能单独做，请${first}只写透明背景四个字，本次不会扣费。`);
}

/** What certainly can't be drawn costs nothing. People are only shown indoors. */
export function refuseImpossible(wishes: Wishes, presetId = ''): void {
  const { text, impossible, elsewhere, place, ground } = wishes;
  // on a sheet, places alone may be where buyers use the product
  const isScenery = !sheetTemplates[presetId] || /[放摆]|背景|场景/.test(elsewhere ?? '');
  if (elsewhere && isScenery && !impossible) {
    const known = '木桌、石台、花园、海边、节日、霓虹或一种颜色';
    throw new Refusal(`当前模型没有“${cutText(elsewhere, 40)}”这样的场景，可以改为${known}，本次不会扣费。`);
  }
  const isOutside = presetId === 'person-usage' && (place === 'garden' || place === 'beach');
  const isStrange = place && ground && place === chooseScene(wishes, presetId, 0) && !canShow(place, ground);
  const other = presetId === 'comparison' ? otherProduct.exec(text)?.[0] : undefined;
  const asked = impossible ?? other ?? (isOutside || isStrange ? text.trim() : undefined);
  if (asked) throw new Refusal(`当前模型做不出“${cutText(asked, 40)}”，可以删去或改写后再试，本次不会扣费。`);
}
