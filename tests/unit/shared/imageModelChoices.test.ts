/*
 * Checks how saved image model choices are brought up to date and how the list on offer is put
 * together. A choice is a provider id plus a model id, and `modelKey` joins the two with a colon
 * so that expectations can be plain strings. The same replacement of old ids shows up in single
 * saved choices and in the offered refs. The last tests cover the options for display, including a
 * current choice that is no longer listed, and the names shown for models.
 */
import { expect, test } from 'vitest';
import { buildImageModelOptions } from '../../../shared/buildImageModelOptions.ts';
import { DEFAULT_DISABLED_REASON } from '../../../shared/domesticImageModels.ts';
import {
  getSelectableImageModelRefs,
  imageModelDisplayName,
  modelKey,
  normalizeSelectableImageModel,
} from '../../../shared/imageModelChoices.ts';
import type { ManagedImageModel } from '../../../shared/records/models.ts';

/**
 * The cast lets these models carry three fields. A test that depends on prices or qualities has to
 * add them.
 */
function listCloudModels(...modelIds: string[]): ManagedImageModel[] {
  return modelIds.map(
    (modelId) => ({ providerId: 'tovira-cloud', modelId, displayName: `云端 ${modelId}` }) as ManagedImageModel,
  );
}

// An unknown cloud id and the tencent model both fall back to one cloud model, while an unknown
// aliyun choice passes through untouched.
test.each([
  ['tovira-cloud:gemini-2.5-flash-image', 'tovira-cloud:gemini-3-pro-image'],
  ['tovira-cloud:unknown', 'tovira-cloud:gemini-3.1-flash-image'],
  ['tencent:hunyuan-image', 'tovira-cloud:gemini-3.1-flash-image'],
  ['volcano:doubao-seedream-5-0', 'volcano:doubao-seedream-5-lite'],
  ['aliyun:something-else', 'aliyun:something-else'],
])('the saved choice %s is read as %s', (saved, expected) => {
  const [providerId, modelId] = saved.split(':') as [string, string];
  expect(modelKey(normalizeSelectableImageModel({ providerId, modelId }))).toBe(expected);
});

test('a saved choice keeps its other fields', () => {
  const saved = { providerId: 'volcano', modelId: 'doubao-seedream-5-0', quality: 'high' };
  expect(normalizeSelectableImageModel(saved)).toEqual({ ...saved, modelId: 'doubao-seedream-5-lite' });
});

test('offers the cloud models in their own order, then each server-managed model once', () => {
  // The 2.5 id comes out as gemini-3-pro-image, and `unknown` yields no ref here, although a saved
  // choice of that name would get a fallback. The two volcano ids become the same model, so one is
  // left.
  const refs = getSelectableImageModelRefs(listCloudModels('gemini-2.5-flash-image', 'unknown', 'gpt-image-2'), [
    { providerId: 'volcano', modelId: 'doubao-seedream-5-0' },
    { providerId: 'tencent', modelId: 'hunyuan-image' },
    { providerId: 'volcano', modelId: 'doubao-seedream-5-lite' },
  ]);
  expect(refs.map(modelKey)).toEqual([
    'tovira-cloud:gpt-image-2',
    'tovira-cloud:gemini-3-pro-image',
    'volcano:doubao-seedream-5-lite',
  ]);
});

test('the current cloud model stays visible when the backend lists it no longer', () => {
  const options = buildImageModelOptions('tovira-cloud', 'gpt-image-2', listCloudModels('gemini-3-pro-image'));
  // Five options stand without any cloud model, as the test below shows; the listed one and the
  // missing current one make 7.
  expect(options).toHaveLength(7);
  expect(options[0]).toMatchObject({ displayName: '云端 gemini-3-pro-image', enabled: true, serverManaged: true });
  expect(options[1]).toMatchObject({ enabled: false, disabledReason: DEFAULT_DISABLED_REASON });
  expect(options.at(-1)).toMatchObject({
    id: 'tovira-cloud:gpt-image-2',
    name: 'GPT Image 2',
    enabled: false,
    disabledReason: '该云端模型当前未开放，请稍后重试。',
  });
});

test.each([
  ['tencent', 'hunyuan-image'],
  ['volcano', 'doubao-seedream-5-0'],
  ['volcano', 'doubao-seedream-5-lite'],
  ['aliyun', ''],
])('the current choice "%s:%s" adds no option', (providerId, modelId) => {
  expect(buildImageModelOptions(providerId, modelId)).toHaveLength(5);
});

// `constructor` is also a property that plain objects inherit, so a careless lookup in a name
// table would find a function instead of falling back to the id.
test.each([
  ['volcano', 'doubao-seedream-4', 'Doubao Seedream 4.0'],
  ['tovira-cloud', 'gemini-2.5-flash-image', 'Nano Banana Pro'],
  ['tencent', 'hunyuan-image', 'Hunyuan Image'],
  ['tovira-cloud', 'constructor', 'constructor'],
])('%s:%s is shown as %s', (providerId, modelId, name) => {
  expect(imageModelDisplayName(providerId, modelId)).toBe(name);
});
