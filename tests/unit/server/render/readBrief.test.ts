/*
 * Checks that readBrief finds the preset behind a prompt and keeps the user's own wishes apart
 * from the preset's text.
 */
import { expect, test } from 'vitest';
import { readBrief } from '../../../../server/render/readBrief.ts';
import { writePrompt } from '../../../../server/render/writePrompt.ts';
import { productShotPresets } from '../../../../shared/productShotPresets.ts';

test('finds the wish in the text of a template that was changed a little', () => {
  const { prompt } = productShotPresets.find(({ id }) => id === 'scene')!;
  // Drops the first sentence with its 。, so the preset has to be recognised by what remains.
  const withoutBeginning = prompt.slice(prompt.indexOf('。') + 1);
  expect(readBrief(`${withoutBeginning}放在窗边`)).toMatchObject({ presetId: 'scene', wishes: { place: 'wood' } });
});

test.each(productShotPresets.filter(({ id }) => id !== 'custom'))(
  'recognises what the prompt writer has composed for $name',
  async ({ id, name }) => {
    // The preset is named just as the goal here, and the prompt writer composes the rest.
    const extraRequirements = `生成目标：${name}；成片规则：`;
    const request = { mediaType: 'image', productName: '杯子', style: '', scene: '', extraRequirements } as const;
    const { presetId, wishes } = readBrief(await writePrompt(request));
    expect(presetId).toBe(id);
    // Of the whole composed text the product's name alone may count as the user's wish.
    expect(wishes).toMatchObject({ text: '杯子。', words: [], facts: [] });
  },
);
