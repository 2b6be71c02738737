/*
 * Feeds short wishes to the check for a transparent background, first those that ask for one, then
 * those that use the same words about the product, refuse it or mention one that exists.
 */
import { expect, test } from 'vitest';
import { asksForCutOut } from '../../../../server/understanding/asksForCutOut.ts';

test.each([
  [
    true,
    '背景太乱了，换成透明的/抠图，透明/抠出来，换成透明的/去除背景，透明/背景去掉，保留盒子，透明/不要底色，透明就行/背景太暗，去掉吧，透明就可以/做成透明背景的PNG/不要白底，要透明底/保存成png透明图/背景去掉，变成透明的/背景不要了，换成透明的/背景要透明/背景：透明/能不能换成透明底/给我一张透明底的产品图/抠成透明的/透明背景不要阴影/透明玻璃杯，背景也要透明/不要背景，透明的就行/a transparent background',
  ],
  [
    false,
    '四面卡扣，透明，微波炉可用/四面卡扣 透明/背景干净，杯底加厚，透明/背景不要花，透明/背景去掉，换成木桌，瓶身，透明/不掉底，透明/透明玻璃杯/透明底座/透明底拖鞋/盒底透明/半透明背景/背景里有透明的水珠/背景是透明的冰块/背景用透明玻璃板/背景蓝色，瓶身透明/不要透明背景/别做成透明底/请勿使用透明背景/背景不要透明/不要把背景做成透明的/透明背景就不用了/透明背景换成白色/原来是透明底，放到木桌上/透明底图已经有了，再来一张场景图/no transparent background',
  ],
])('knows whether a transparent background is asked for: %s %s', (isAsked, texts) => {
  // Comparing pairs makes a failure name its text.
  for (const text of texts.split('/')) expect([text, asksForCutOut(text)]).toEqual([text, isAsked]);
});
