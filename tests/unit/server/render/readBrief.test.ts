import { expect, test } from 'vitest';
import { isWordless, readBrief, readHeadline, readMeasures } from '../../../../server/render/readBrief.ts';
import { writePrompt } from '../../../../server/render/writePrompt.ts';
import { productShotPresets } from '../../../../shared/productShotPresets.ts';

test.each([
  ['杯子高18cm，直径：7.2 厘米，容量约480ml', ['高 18 cm', '直径 7.2 厘米', '容量 480 ml']],
  ['尺寸 25×12*18 cm', ['长 25 cm', '宽 12 cm', '高 18 cm']],
  ['放在高高的石台上，留 2 处空白', []],
])('reads the measures of "%s"', (wishes, measures) => {
  expect(readMeasures(wishes).map(({ name, value }) => `${name} ${value}`)).toEqual(measures);
});

test.each([
  ['简洁，不要文字与水印', true],
  ['画面干净，无乱码文字', false],
  ['保持包装文字不变', false],
])('knows whether "%s" asks for a picture without words', (wishes, isWanted) => {
  expect(isWordless(wishes)).toBe(isWanted);
});

test.each([
  ['加上文字：新品上市，粉色背景', '新品上市'],
  ['加上“限时五折”', '限时五折'],
  ['写上新品上市', '新品上市'],
  ['加上新品上市四个字', '新品上市'],
  ['标题写“夏日特惠”', '夏日特惠'],
  ['请加上促销文字', '好物上新'],
  ['保持包装文字不变，留出左侧文案空间', undefined],
  ['画面干净，无乱码文字', undefined],
])('reads what "%s" wants to be written', (wishes, headline) => {
  expect(readHeadline(wishes).headline).toBe(headline);
});

test('finds the wish in the text of a template that was changed a little', () => {
  const { prompt } = productShotPresets.find(({ id }) => id === 'scene')!;
  const withoutBeginning = prompt.slice(prompt.indexOf('。') + 1);
  expect(readBrief(`${withoutBeginning}放在窗边`)).toMatchObject({ presetId: 'scene', wishes: '放在窗边' });
});

test.each(productShotPresets.filter(({ id }) => id !== 'custom'))(
  'recognises what the prompt writer has composed for $name',
  async ({ id, name }) => {
    const extraRequirements = `生成目标：${name}；成片规则：`;
    const request = { mediaType: 'image', productName: '杯子', style: '', scene: '', extraRequirements } as const;
    expect(readBrief(await writePrompt(request)).presetId).toBe(id);
  },
);
