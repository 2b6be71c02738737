/*
 * Builds prompts from small inputs and checks their lines. Each ready-made template gives a fixed
 * set of labelled lines, to which every text of the user adds one, while the custom template
 * passes on the user's text alone.
 */
import { expect, test } from 'vitest';
import { buildProductShotPrompt, type ProductShotPromptInput } from '../../../shared/buildProductShotPrompt.ts';
import { getPreset, productShotPresets } from '../../../shared/productShotPresets.ts';

function build(input: Partial<ProductShotPromptInput> = {}): string {
  return buildProductShotPrompt({ presetId: 'scene', outputFormat: 'png', ...input });
}

/** The label of each line. */
function readLabels(prompt: string): string[] {
  // The label stands between 【 and 】, so the slice skips the first character and stops before the
  // closing bracket.
  return prompt.split('\n').map((line) => line.slice(1, line.indexOf('】')));
}

const fixedLabels = ['商品一致性', '画面质量', '视觉完成度', '事实与文案规则', '最终自检', '输出'];

test.each(productShotPresets.filter(({ id }) => id !== 'custom'))('$id has one line for each part', ({ id, name }) => {
  // A brief of nothing but white space, the wide U+3000 included, must add no line.
  const prompt = build({ presetId: id, outputFormat: 'webp', productBrief: ' \u3000\n' });
  expect(readLabels(prompt)).toEqual(['生成任务', '模板成片标准', ...fixedLabels]);
  expect(prompt.startsWith(`【生成任务】必须交付一张一眼可识别为“${name}”的完整商业成片。\n`)).toBe(true);
  expect(prompt.endsWith('\n【输出】webp 格式成片。')).toBe(true);
});

test('the texts of the user stand on one line each, cut to their limits', () => {
  const prompt = build({
    productBrief: ' 保温杯\n\n\t500ml\u3000不锈钢 ',
    styleGuide: '风'.repeat(1300),
    posterCopy: '文'.repeat(2000),
  });
  // Eight lines that are there in any case and three from the user.
  expect(readLabels(prompt)).toHaveLength(11);
  const lines = prompt.split('\n');
  expect(lines.slice(2, 5)).toEqual([
    '【用户补充】保温杯 500ml 不锈钢',
    `【风格要求】${'风'.repeat(1200)}`,
    `【指定文案】${'文'.repeat(1600)}`,
  ]);
});

// The emoji takes two units, so 4999 characters and the emoji make 5001. A cut at 5000 would keep
// half of it, so all of it is dropped.
test.each([
  ['  第一段\n\n第二段  ', '第一段\n\n第二段'],
  ['字'.repeat(6000), '字'.repeat(5000)],
  // No half of a character at the cut.
  [`${'字'.repeat(4999)}😀`, '字'.repeat(4999)],
])('"custom" sends what the user wrote and nothing else', (productBrief, prompt) => {
  expect(build({ presetId: 'custom', productBrief, styleGuide: '复古' })).toBe(prompt);
});

test('quality and fidelity fall back to their plainest form', () => {
  // Every plain object inherits a property named constructor, so a careless lookup would find a
  // function here instead of falling back.
  expect(build({ quality: 'constructor' as 'high', fidelity: 'constructor' })).toBe(build());
  const treatments = [{}, { quality: 'high' }, { quality: 'ultra' }, { fidelity: 'strict' }, { fidelity: 'balanced' }];
  // Five different prompts, so each setting really changes the text, and none equals the default.
  expect(new Set(treatments.map((treatment) => build(treatment as ProductShotPromptInput))).size).toBe(5);
});

test('an unknown template fails by name', () => {
  expect(() => getPreset('Scene')).toThrow('Unknown preset: Scene');
});
