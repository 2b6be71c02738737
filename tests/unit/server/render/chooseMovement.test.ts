/*
 * Checks how a prompt is turned into a camera movement, a function from a moment between 0 and 1
 * to a view with a zoom. Prompts come from the app's own templates, from its prompt writer and
 * from wishes as users phrase them. A wish either moves the camera, is passed over, or throws a
 * `Refusal` when one still picture can't show it.
 */
import { describe, expect, test } from 'vitest';
import { chooseMovement } from '../../../../server/render/chooseMovement.ts';
import { describeVideoGoal } from '../../../../server/render/promptPhrases.ts';
import { Refusal } from '../../../../server/render/Refusal.ts';
import { writePrompt } from '../../../../server/render/writePrompt.ts';
import { videoPromptPreferenceChips } from '../../../../renderer/workspaces/prompt-assistant/promptPreferences.ts';
import { videoPromptPresets } from '../../../../shared/videoPromptPresets.ts';

/**
 * These templates are refused, so the tests of ordinary movements leave them out.
 */
const needAction = ['person-usage', 'function-demo', 'unboxing-display'];
const ofTemplate = (id: string): string => videoPromptPresets.find((preset) => preset.id === id)!.prompt;

describe('the camera of a video', () => {
  test.each(videoPromptPresets.filter(({ id }) => !needAction.includes(id)))(
    'begins with the whole frame: $id',
    (preset) => {
      expect(chooseMovement(preset.prompt)(0).zoom).toBe(1);
    },
  );

  test('moves in another way for each template and wish', () => {
    const templates = videoPromptPresets.filter(({ id }) => !needAction.includes(id)).map(({ prompt }) => prompt);
    const wishes = ['镜头环绕商品', '产品慢速旋转，柔和影棚光'];
    // Samples three moments after the start, since at 0 the templates all show the whole frame.
    // Two templates with the same course would give equal strings and make the Set smaller than
    // the list.
    const watch = (prompt: string): string => JSON.stringify([0.3, 0.6, 0.9].map(chooseMovement(prompt)));
    expect(new Set(templates.map(watch)).size).toBe(templates.length);
    expect(watch(wishes[0]!)).not.toBe(watch(wishes[1]!));
  });

  test.each(needAction)('does not pretend to show what it can not: %s', (id) => {
    expect(() => chooseMovement(ofTemplate(id))).toThrow(Refusal);
    const { name } = videoPromptPresets.find((preset) => preset.id === id)!;
    // The template's name, phrased as a goal, has to be refused just like its full prompt.
    expect(() => chooseMovement(`杯子。${describeVideoGoal(name)}`)).toThrow(Refusal);
  });

  test.each(['开头3秒要炸', '要有电影感，配上欢快的音乐', '不要晃，稳一点', '阳光落下来，打在瓶身上'])(
    'does not mind what it can not follow: %s',
    (wish) => expect(chooseMovement(wish)(0).zoom).toBe(1),
  );

  test.each([
    '让模特走过来',
    '花瓣飘落',
    '水草随水流摆动',
    '打开盖子',
    '鱼竿甩出去',
    '背景换成海边',
    '提手换成黑色',
    '加上字幕：新品上市',
  ])('is refused what one picture does not show: %s', (wish) => {
    // The wish follows a template that is accepted by itself, so the wish alone causes the
    // refusal. The message must also say that nothing is charged.
    expect(() => chooseMovement(`${ofTemplate('stable-showcase')}${wish}`)).toThrow(/不会扣费/);
  });

  test('follows a prompt that the app has written', async () => {
    // Includes all preference chips at once, so none of them may cause a refusal or cancel the
    // push towards the product.
    const extraRequirements = `生成目标：镜头推进；突出材质；补充偏好：${videoPromptPreferenceChips.join('、')}；视频规则：`;
    const request = { mediaType: 'video', productName: '婴儿车', style: '', scene: '', extraRequirements } as const;
    expect(chooseMovement(await writePrompt(request))(1).zoom).toBeGreaterThan(1.3);
  });

  test('stays calm unless the template or the user asks for more', () => {
    // The zoom at the end tells calm from lively: below 1.15 for the steady template, above 1.3
    // once a push is asked for.
    const endOf = (prompt: string) => chooseMovement(prompt)(1).zoom;
    expect(endOf(ofTemplate('stable-showcase'))).toBeLessThan(1.15);
    expect(endOf(ofTemplate('camera-push'))).toBeGreaterThan(1.3);
    expect(endOf(`${ofTemplate('stable-showcase')}镜头推进到标志。`)).toBeGreaterThan(1.3);
  });
});
