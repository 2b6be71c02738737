/*
 * Checks which image model the page starts with, given the provider and the model per provider
 * kept in `localStorage`. A retired model is replaced in storage and leaves a notice, which can be
 * taken once.
 */
import { beforeEach, expect, test } from 'vitest';
import { takeMigrationNotice } from '../../../renderer/page/pageStorage.ts';
import { readStartupImageModel } from '../../../renderer/page/readStartupImageModel.ts';

beforeEach(() => localStorage.clear());

const store = (providerId: string, modelId: string): void => {
  localStorage.setItem('lensmora.providerId', providerId);
  localStorage.setItem(`lensmora.modelId.${providerId}`, modelId);
};

test('a model that exists no longer is replaced for good, and the user hears of it once', () => {
  store('volcano', 'doubao-seedream-3-0-t2i-250415');
  const model = { providerId: 'volcano', modelId: 'doubao-seedream-5-lite' };
  expect(readStartupImageModel()).toEqual(model);
  expect(localStorage.getItem('lensmora.modelId.volcano')).toBe(model.modelId);
  expect(takeMigrationNotice()).toBe('旧版豆包模型已不可用，已切换为 Doubao Seedream 5.0 Lite。');
  // The second read finds the replacement already stored, so it creates no new notice.
  expect(readStartupImageModel()).toEqual(model);
  expect(takeMigrationNotice()).toBeNull();
});

// An unknown provider falls back to the default pair, but the stored choice stays as it was; a
// model that still exists is returned unchanged.
test.each([
  ['nowhere', 'x', { providerId: 'tovira-cloud', modelId: 'gemini-3.1-flash-image' }],
  ['aliyun', 'qwen-image-2.0-pro-2026-06-22', { providerId: 'aliyun', modelId: 'qwen-image-2.0-pro-2026-06-22' }],
])('a stored choice of "%s" is read without touching the storage', (providerId, modelId, expected) => {
  store(providerId, modelId);
  const before = JSON.stringify(localStorage);
  expect(readStartupImageModel()).toEqual(expected);
  expect(JSON.stringify(localStorage)).toBe(before);
});
