/*
 * Calls the prompt writer with small variations of one bare request and looks for telltale words
 * in the answer. Picture and video requests yield a prompt within a length limit, a batch yields
 * one prompt per card, and a text request yields an answer or a rejection that says nothing is
 * charged.
 */
import { expect, test } from 'vitest';
import type { PromptRequest } from '../../../../server/render/contract.ts';
import { writeBatchPrompts, writePrompt } from '../../../../server/render/writePrompt.ts';

const request: PromptRequest = { mediaType: 'image', productName: '', style: '', scene: '', extraRequirements: '' };

test.each([
  { mediaType: 'image', limit: 2200 },
  { mediaType: 'video', limit: 900 },
  { mediaType: 'text', limit: 2200 },
] as const)('a prompt for $mediaType keeps its length and cuts no character in half', async ({ mediaType, limit }) => {
  // Each 🌿 takes two UTF-16 units and 光 takes one, so the second run shifts every pair by one. A
  // cut at a fixed offset that happens to fall between characters in one run would split a pair in
  // the other.
  for (const lead of ['', '光']) {
    const wordy = lead + '🌿'.repeat(2000);
    const prompt = await writePrompt({ ...request, mediaType, productName: wordy, extraRequirements: wordy });
    expect(prompt.length).toBeLessThanOrEqual(limit);
    expect(prompt.isWellFormed()).toBe(true);
  }
});

test('a prompt follows the goal, the wishes and the preferences, not the rules behind them', async () => {
  // The goal 细节图 has to come out as 特写, while 堆砌 occurs in the rule alone and so betrays a copied
  // rule.
  const extraRequirements = '生成目标：细节图。突出材质；磨砂金属；补充偏好：高清细节；成片规则：不要堆砌图标；其他';
  const prompt = await writePrompt({ ...request, productName: '台灯', extraRequirements });
  for (const part of ['台灯', '特写', '磨砂金属', '高清细节']) expect(prompt).toContain(part);
  expect(prompt).not.toContain('堆砌');
});

test('a batch answers each card in order, by its own title', async () => {
  // The ids are out of alphabetical order, so sorted answers would fail.
  const targets = [
    { nodeId: 'b', title: '促销海报图' },
    { nodeId: 'a', title: '白底主图 2' },
  ];
  const prompts = await writeBatchPrompts({ ...request, targets });
  expect(prompts.map(({ nodeId }) => nodeId)).toEqual(['b', 'a']);
  expect(prompts[0]!.prompt).toContain('行动按钮');
  expect(prompts[1]!.prompt).toContain('纯白');
});

test.each([
  ['背景用什么颜色好？', /低饱和/],
  ['如何打光', /柔光/],
  ['为这个保温杯写一段提示词', /电商商拍图/],
])('a free question is answered: %s', async (extraRequirements, answer) => {
  expect(await writePrompt({ ...request, mediaType: 'text', extraRequirements })).toMatch(answer);
});

test.each(['1+1等于几', '写一首诗', '今天天气怎么样？'])(
  'what nobody here knows costs nothing: %s',
  async (question) => {
    const answer = writePrompt({ ...request, mediaType: 'text', extraRequirements: question });
    await expect(answer).rejects.toThrow(/不会扣费/);
  },
);
