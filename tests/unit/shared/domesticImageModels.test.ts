/*
 * Checks the picture models that ship with the program and the ways in which saved or received
 * data is fitted to them. Old model ids are translated to current ones, models published by the
 * cloud are brought into the form the software expects, and specifications from the server are
 * merged into the shipped list. A model stays closed unless its specification is complete.
 */
import { expect, test } from 'vitest';
import {
  DEFAULT_DISABLED_REASON,
  DOMESTIC_IMAGE_CAPABILITIES,
  type DomesticImageModelDefinition,
  domesticImageModelDefinitions,
  isManagedDomesticImageModel,
} from '../../../shared/domesticImageModels.ts';
import {
  migrateLegacyAliyunModelSelection,
  migrateLegacyVolcanoModelSelection,
} from '../../../shared/legacyImageModelIds.ts';
import { mergeDomesticModelSpecs } from '../../../shared/mergeDomesticModelSpecs.ts';
import { normalizeManagedImageModelForSoftware } from '../../../shared/normalizeManagedImageModelForSoftware.ts';
import type { ManagedImageModel } from '../../../shared/records/models.ts';

test('a model is managed only under its own provider', () => {
  expect(isManagedDomesticImageModel('volcano', 'doubao-seedream-5-lite')).toBe(true);
  expect(isManagedDomesticImageModel('aliyun', 'doubao-seedream-5-lite')).toBe(false);
});

test('no two shipped models share a list', () => {
  // A set tells arrays apart by identity, so equal lists pass but one list used twice does not.
  // With a shared list, a change to one model would reach the other.
  const lists = domesticImageModelDefinitions.flatMap((model) => Object.values(model).filter(Array.isArray));
  expect(new Set(lists).size).toBe(lists.length);
});

// The user is notified when an old id leads to a different model, such as 3.0 to 5 lite, but not
// when 4-0 just gets its current id. Ids that belong to the other provider stay as they are, and
// so does constructor, a name that every plain object inherits.
test.each([
  ['volcano', 'doubao-seedream-4-5', 'doubao-seedream-4-5', false],
  ['volcano', 'doubao-seedream-4-0', 'doubao-seedream-4', false],
  ['volcano', 'doubao-seedream-3-0-t2i-250415', 'doubao-seedream-5-lite', true],
  ['volcano', 'my-DOUBAO-model', 'doubao-seedream-5-lite', true],
  ['volcano', 'qwen-image-2.0-pro-2026-06-22', 'qwen-image-2.0-pro-2026-06-22', false],
  ['volcano', 'constructor', 'constructor', false],
  ['aliyun', 'qwen-image-edit', 'qwen-image-2.0-pro-2026-06-22', true],
  ['aliyun', 'doubao-seedream-5-lite', 'doubao-seedream-5-lite', false],
])('%s model %s is read as %s, notice: %s', (provider, saved, modelId, shouldNotify) => {
  const migrate = provider === 'aliyun' ? migrateLegacyAliyunModelSelection : migrateLegacyVolcanoModelSelection;
  const result = migrate(saved);
  expect(result).toMatchObject({ modelId, changed: saved !== modelId, shouldNotify });
  // A reason is present exactly when the id has changed.
  expect('reason' in result).toBe(result.changed);
});

const singleModes = ['text_to_image_single', 'image_to_image_single', 'multi_ref_to_image_single'];

// For models other than gpt-image-2, batch modes are dropped from the native list. If nothing is
// left, all three single modes are assumed. A given strategy is kept; without one these models are
// orchestrated. For gpt-image-2 the published list does not limit anything.
test.each([
  ['gpt-image-2', ['text_to_image_single'], undefined, DOMESTIC_IMAGE_CAPABILITIES, 'native'],
  ['other', ['text_to_image_batch', 'image_to_image_single'], undefined, ['image_to_image_single'], 'orchestrated'],
  ['other', ['text_to_image_batch'], undefined, singleModes, 'orchestrated'],
  ['other', [], 'native', singleModes, 'native'],
])('cloud model %s that publishes %j with strategy %s', (modelId, published, strategy, native, expectedStrategy) => {
  const fitted = normalizeManagedImageModelForSoftware({
    modelId,
    nativeCapabilities: published,
    seriesGenerationStrategy: strategy,
    aspectRatios: ['16:9', '16:9', '7:3'],
  } as ManagedImageModel);
  // Six capabilities are offered in each case, even where fewer are native.
  expect(fitted.capabilities).toHaveLength(6);
  expect(fitted.nativeCapabilities).toEqual(native);
  expect(fitted.seriesGenerationStrategy).toBe(expectedStrategy);
  expect(fitted.aspectRatios).toEqual(['16:9', '7:3']);
  // Fitting a model twice must change nothing more.
  expect(normalizeManagedImageModelForSoftware(fitted)).toEqual(fitted);
});

/**
 * The base for the tests below, each of which changes one thing. The limits are copied from the
 * shipped model, the fifth in the list, and only the number of input images differs.
 */
const completeSpec: Partial<DomesticImageModelDefinition> = {
  id: 'doubao-seedream-4',
  provider: 'volcano',
  enabled: true,
  capabilities: ['text_to_image_single'],
  defaultParams: { capability: 'text_to_image_single', sizePresetId: '2k', outputFormat: 'png', outputCount: 1 },
  sizePresets: [{ id: '2k', label: '2K', upstreamValue: '2K' }],
  generatedFormats: ['png'],
  limits: { ...domesticImageModelDefinitions[4]!.limits, maxInputImages: 6 },
  pointsBySize: { '2k': 5 },
};

test('a complete specification opens its model and brings its prices', () => {
  // The unknown id adds no model: the result has the shipped models in their shipped order, and
  // those without a specification stay closed.
  const models = mergeDomesticModelSpecs([completeSpec, { ...completeSpec, id: 'unknown' }]);
  expect(models.map(({ id, enabled }) => [id, enabled])).toEqual([
    ['qwen-image-2.0-pro-2026-06-22', false],
    ['doubao-seedream-5-pro', false],
    ['doubao-seedream-5-lite', false],
    ['doubao-seedream-4-5', false],
    ['doubao-seedream-4', true],
  ]);
  expect(models[0]!.disabledReason).toBe(DEFAULT_DISABLED_REASON);
  // The name is missing from the specification and comes from the shipped model, whereas prices
  // and limits come from the specification.
  expect(models[4]).toMatchObject({
    name: 'Doubao Seedream 4.0',
    pointsBySize: { '2k': 5 },
    limits: { maxInputImages: 6, maxTotalInputAndOutput: 15 },
  });
});

const incomplete = '服务端模型规格不完整，当前模型暂未开放。';

// Values of the wrong type are not converted: the text '3' is no limit, and the text 'true' does
// not open a model. A reason that the server sends is kept; without one the default is shown.
test.each([
  ['a limit sent as text', { limits: { ...completeSpec.limits, maxInputImages: '3' } }, incomplete],
  ['a default size that is not offered', { sizePresets: [] }, incomplete],
  ['no formats', { generatedFormats: undefined }, incomplete],
  ['switched off without a reason', { enabled: false }, DEFAULT_DISABLED_REASON],
  ['"enabled" as text', { enabled: 'true', disabledReason: '维护中' }, '维护中'],
])('a model stays closed with %s', (_case, change, disabledReason) => {
  const spec = { ...completeSpec, ...change } as DomesticImageModelDefinition;
  // Index 4 is the model that the specification names.
  expect(mergeDomesticModelSpecs([spec])[4]).toMatchObject({ enabled: false, disabledReason });
});
