/*
 * Checks which prompt models are offered from a server's configuration and which of them is
 * chosen. The list drops unsound entries and also understands a configuration that names a single
 * model at its top level; the choice goes from the remembered model to the default and then to the
 * first in the list.
 */
import { expect, test } from 'vitest';
import { listPromptModels, resolvePromptModel } from '../../../../renderer/page/promptModels.ts';

const model = {
  providerId: 'volcano',
  modelId: 'doubao-pro',
  displayName: '豆包',
  costPoints: 3,
  supportsImages: true,
};
const other = { ...model, providerId: 'aliyun', modelId: 'qwen-plus' };

test('a model that is not described soundly is left out, the others stay', () => {
  // Each entry breaks one thing in an otherwise sound model, so a failure points to a single
  // check.
  const unsound = [
    { ...model, displayName: '长'.repeat(81) },
    { ...model, costPoints: 2.5 },
    { ...model, textOnlyCostPoints: 0 },
    { ...model, supportsImages: undefined },
    { ...model, modelId: 'x' },
    { ...model, providerId: 'other' },
  ];
  const models = [...unsound, model] as (typeof model)[];
  expect(listPromptModels({ available: true, models })).toEqual([model]);
  // Sound models do not count while the service is marked unavailable.
  expect(listPromptModels({ available: false, models })).toEqual([]);
});

test.for([
  ['volcano', 'doubao-pro', '豆包提示词模型'],
  ['aliyun', 'qwen3.7-max-2026-06-08', '千问提示词模型'],
  ['aliyun', 'other-model', 'other-model'],
])('the one model of an older server, %s %s, is called %s', ([providerId, modelId, displayName]) => {
  // Without a list of models, the name is derived from the ids; an unknown id serves as its own
  // name, and images are taken to be supported.
  const config = { available: true, providerId: providerId!, modelId: modelId!, costPoints: 3 };
  expect(listPromptModels(config)).toMatchObject([{ displayName, costPoints: 3, supportsImages: true }]);
});

test('the remembered model gives way to the default when it is no longer offered', () => {
  const config = { available: true, models: [model, other], defaultProviderId: 'aliyun', defaultModelId: 'qwen-plus' };
  expect(resolvePromptModel(config, model)).toEqual(model);
  expect(resolvePromptModel(config, { providerId: 'volcano', modelId: 'gone' })).toEqual(other);
  // Nothing is remembered and the default is gone, so the first model of the list is used.
  expect(resolvePromptModel({ ...config, defaultModelId: 'gone' })).toEqual(model);
});
