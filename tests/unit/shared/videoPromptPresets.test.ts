/*
 * Keeps the prompt templates below 900 characters and checks that an unknown or absent id gives
 * the custom one.
 */
import { expect, test } from 'vitest';
import { getVideoPromptPreset, videoPromptPresets } from '../../../shared/videoPromptPresets.ts';

test('every template fits the prompt box', () => {
  // Comparing the list itself shows which templates are too long.
  expect(videoPromptPresets.filter(({ prompt }) => prompt.length >= 900)).toEqual([]);
});

test.each([
  ['person-usage', '人物使用'],
  ['Camera-Push', '自定义'],
  [undefined, '自定义'],
])('%s is the template %s', (id, name) => {
  expect(getVideoPromptPreset(id).name).toBe(name);
});
