/*
 * Checks which clause of a wish findImpossibleWish reports as one that can't be drawn, and that
 * the preset can change the answer.
 */
import { expect, test } from 'vitest';
import { findImpossibleWish } from '../../../../server/render/findImpossibleWish.ts';
import { imagePromptPreferenceChips } from '../../../../renderer/workspaces/prompt-assistant/promptPreferences.ts';

test.each([
  '一个女孩拿着杯子',
  '冬天雪山脚下',
  '加几片花瓣',
  '放在冰块上',
  '换成玻璃材质的',
  '把盖子换成金色',
  '去掉标签',
  '卡通风格',
  '俯视角度',
])('can not draw: %s', (wish) => {
  // The wish stands between two harmless ones, so the answer has to be that clause alone and not
  // the whole text.
  expect(findImpossibleWish(`柔和侧光，${wish}，高级感`)).toBe(wish);
});

// Some words from the refused wishes return here in another role: 女孩 tells whom the earphones
// suit, and 不要人物 asks for no person.
test.each([
  '换成深绿色',
  '夏天海边沙滩',
  '放在厨房的木桌上，清晨阳光',
  '背景换成大理石台面',
  '加上柔和的光影',
  '换成更温馨的氛围',
  '去掉背景',
  '不要人物，没有动物',
  '适合女孩的无线耳机',
  '不锈钢保温杯',
  '城市通勤背包，左侧留白',
  '以产品为视觉中心，柔和侧光，突出磨砂金属材质，留出左侧文案空间',
  imagePromptPreferenceChips.join('、'),
])('finds nothing that it could not draw in: %s', (wishes) => {
  expect(findImpossibleWish(wishes)).toBeUndefined();
});

test('shows people indoors only', () => {
  expect(findImpossibleWish('放在花园里', 'scene')).toBeUndefined();
  expect(findImpossibleWish('放在花园里', 'person-usage')).toBe('放在花园里');
});
