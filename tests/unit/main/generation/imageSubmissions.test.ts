/*
 * Checks how an order for product pictures is cleaned up and turned into what is sent out. One
 * base request feeds the tests, which spread it and change a few fields, so an expected value that
 * a test does not override comes from there. The first two tests build the two kinds of submission
 * straight from it, without normalizing it first; the others look at normalizeRequest and at the
 * signature alone.
 */
import { expect, test } from 'vitest';
import { createCloudSubmission, createDomesticSubmission } from '../../../../main/generation/imageSubmissions.ts';
import {
  createProductShotRequestSignature,
  normalizeRequest,
} from '../../../../main/generation/productShotRequests.ts';
import { getManagedDomesticImageModel } from '../../../../shared/domesticImageModels.ts';
import type { ProductShotRequest } from '../../../../shared/records/generation.ts';

/**
 * The spaces around the brief show whether a submission passes the words on untouched, and eight
 * pictures are more than the model makes in one call.
 */
const request: ProductShotRequest = {
  providerId: 'aliyun',
  modelId: 'qwen-image-2.0-pro-2026-06-22',
  sourceImagePath: '/photos/cup.png',
  referenceImagePaths: ['/photos/a.png', '/photos/b.png'],
  generationCapability: 'multi_ref_to_image_batch',
  presetIds: ['scene'],
  fidelity: 'strict',
  productBrief: '  窗边的杯子 ',
  outputCount: 8,
  aspectRatio: '1:1',
  exportFormat: 'webp',
};
const model = getManagedDomesticImageModel(request.providerId, request.modelId)!;

test('a cloud model gets one reference and is told what it stands for', () => {
  const cloud = { ...request, providerId: 'tovira-cloud', modelId: 'gpt-image-2' };
  const submission = createCloudSubmission(cloud);
  expect(submission.referenceImagePaths).toEqual(['/photos/a.png']);
  const [preset] = submission.request.presetPrompts;
  // The s flag lets the dots run across line breaks, so the roles, the rules and the brief must
  // come in this order however the prompt is broken into lines.
  expect(preset!.prompt).toMatch(/^Input image roles: .+ Preserve .+ The second.+ Do not copy.+窗边的杯子/s);
  const edit = createCloudSubmission({ ...cloud, purpose: 'canvas_ai_edit', maskImagePath: '/mask.png' });
  expect(edit).toMatchObject({ maskImagePath: '/mask.png', request: { presetPrompts: [{ prompt: '  窗边的杯子 ' }] } });
});

test('a server-managed model gets the words as typed, within its limits', () => {
  expect(createDomesticSubmission(request, model)).toEqual({
    sourceImagePath: '/photos/cup.png',
    referenceImagePaths: ['/photos/a.png', '/photos/b.png'],
    seriesGenerationStrategy: 'orchestrated', // more pictures than the model makes in one call
    request: {
      modelId: model.id,
      capability: 'multi_ref_to_image_batch',
      prompt: '  窗边的杯子 ',
      aspectRatio: '1:1',
      outputCount: 8,
      outputFormat: 'png',
      sizePresetId: '2k',
    },
  });
  const choose = (change: Partial<ProductShotRequest>) => createDomesticSubmission({ ...request, ...change }, model);
  // Four pictures fit into one call of the model, whereas the eight of the base request are
  // orchestrated.
  expect(choose({ outputCount: 4 }).seriesGenerationStrategy).toBe('native');
  expect(choose({ sizePresetId: '1K' }).request.sizePresetId).toBe('1k');
  expect(choose({ sizePresetId: '9k' }).request.sizePresetId).toBe('2k');
  // The source photo counts too: three references and the source make 4 inputs against a limit of
  // 3.
  expect(() => choose({ referenceImagePaths: ['a', 'b', 'c'] })).toThrow('当前模型最多接收 3 张输入图');
  expect(() => choose({ productBrief: ' ' })).toThrow('请输入图片生成提示词。');
});

// The left side is laid over the base request, the right side is what must come back. The base
// capability is a batch, so 15 falls to 10 and 1 rises to 2, while a single picture turns 5 into
// 1.
test.each([
  [{ outputCount: 15 }, { outputCount: 10 }],
  [{ outputCount: 1 }, { outputCount: 2 }],
  [{ outputCount: 5, generationCapability: 'image_to_image_single' }, { outputCount: 1 }],
  [{ outputCount: Number.NaN, generationCapability: undefined }, { outputCount: 1 }],
  [
    { presetIds: [], sizePresetId: ' 2K ' },
    { presetIds: ['custom'], sizePresetId: '2k' },
  ],
  [
    { generationCapability: 'text_to_image_single', presetIds: ['scene', 'white'] },
    { sourceImagePath: '', referenceImagePaths: [], presetIds: ['scene'] },
  ],
] as [Partial<ProductShotRequest>, Partial<ProductShotRequest>][])('an order with %j is kept with %j', (sent, kept) => {
  expect(normalizeRequest({ ...request, ...sent })).toMatchObject(kept);
});

test('two ways of writing a path are one order, two cases are not', () => {
  const sign = (sourceImagePath: string) => createProductShotRequestSignature({ ...request, sourceImagePath });
  expect(sign('/photos//./cup.png')).toBe(sign('/photos/cup.png'));
  expect(sign('/photos/Cup.png')).not.toBe(sign('/photos/cup.png'));
});
