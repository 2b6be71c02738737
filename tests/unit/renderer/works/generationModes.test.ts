/*
 * Checks how a wish for pictures is fitted to what a model can do, and why a generation may not
 * start yet. The first tests choose between the single and the batch form of a mode, change the
 * mode for another model, and limit the number of pictures. The last one puts the result of the
 * input check beside the other conditions and asks for the reason that blocks.
 */
import { expect, test } from 'vitest';
import {
  adaptCapabilityToModel,
  clampSeriesOutputCount,
  generationCapabilityOrder,
  resolveCapabilityForOutputCount,
  validateCapabilityInputs,
} from '../../../../renderer/works/generationModes.ts';
import {
  getImageGenerationBlockReason,
  type ImageGenerationBlockInput,
} from '../../../../renderer/workspaces/confirmation/imageGenerationBlockReason.ts';

// The count prefers a form but does not insist on it: 3 pictures with just the single form on
// offer stay single. A model without the same kind of mode gives null, not a mode that starts from
// text.
test.for([
  ['text_to_image_batch', 1, generationCapabilityOrder, 'text_to_image_single'],
  ['text_to_image_single', 3, generationCapabilityOrder, 'text_to_image_batch'],
  ['image_to_image_single', 3, ['image_to_image_single'], 'image_to_image_single'],
  ['image_to_image_single', 1, ['image_to_image_batch'], 'image_to_image_batch'],
  ['image_to_image_single', 1, ['text_to_image_single'], null],
] as const)('%s makes %i pictures as the model allows', ([capability, count, supported, variant]) => {
  expect(resolveCapabilityForOutputCount(capability, count, supported)).toBe(variant);
});

test('another model keeps what the generation starts from, if it can', () => {
  const adapt = (...capabilities: (typeof generationCapabilityOrder)[number][]) =>
    adaptCapabilityToModel('image_to_image_batch', {
      capabilities,
      defaultParams: { capability: 'multi_ref_to_image_single' },
    });
  // The single form of the same mode wins over the model's default, which is another mode.
  expect(adapt('text_to_image_single', 'image_to_image_single')).toMatchObject({
    capability: 'image_to_image_single',
    message: '已保留“商品图生图”，并切换为当前模型支持的执行方式',
  });
  expect(adapt('text_to_image_single', 'multi_ref_to_image_single')).toMatchObject({
    capability: 'multi_ref_to_image_single',
    message: '当前模型不支持“商品图生图”，已切换为“参考图生图”',
  });
  expect(adapt()).toMatchObject({ capability: null, changed: true });
});

// The second number takes from the room, and the result stops at zero: 14 leaves one picture, 16
// leaves none. A missing limit gives 0 as well.
test.for([
  [[10, 14], 1],
  [[10, 16], 0],
  [[undefined, 0], 0],
  [[12.7, 0, 40], 10],
] as const)('the limits %j leave room for %i pictures', ([limits, count]) => {
  expect(clampSeriesOutputCount(...(limits as [unknown, unknown]))).toBe(count);
});

test('of several reasons against a generation the user hears the first that can be dealt with', () => {
  const input: ImageGenerationBlockInput = {
    isGenerating: false,
    inputValidation: validateCapabilityInputs('image_to_image_single', {
      hasProductImage: false,
      referenceImageCount: 0,
    }),
    configuredProvider: false,
    selectedPresetCount: 0,
    promptRequired: true,
    prompt: ' ',
    quoteRequired: true,
    quoteLoading: true,
    quoteError: ' 报价失败 ',
    quoteAvailable: false,
    hasEnoughBalance: false,
  };
  const remedies: Partial<ImageGenerationBlockInput>[] = [
    { inputValidation: { valid: true } },
    { configuredProvider: true },
    { selectedPresetCount: 1 },
    { prompt: '窗边' },
    { quoteLoading: false },
    { quoteError: ' ' },
    { quoteAvailable: true },
    { hasEnoughBalance: true },
  ];
  // The input starts with eight obstacles at once. Each round reads the reason before it removes
  // that obstacle, so the codes show the order of precedence; remedies in another order would
  // repeat a reason or skip one.
  const codes = remedies.map((remedy) => {
    const reason = getImageGenerationBlockReason(input);
    Object.assign(input, remedy);
    return reason?.code;
  });
  expect(codes).toEqual([
    'input_invalid',
    'provider_unavailable',
    'preset_missing',
    'prompt_missing',
    'quote_loading',
    'quote_error',
    'quote_missing',
    'insufficient_balance',
  ]);
  expect(getImageGenerationBlockReason(input)).toBeNull();
});
