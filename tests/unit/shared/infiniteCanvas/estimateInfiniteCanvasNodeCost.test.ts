/*
 * Checks the points a canvas node is expected to cost, together with the wording of the formula,
 * and how video settings are fitted to a model's limits. One set of model lists serves the price
 * tests; each row adds a node kind and a patch. A price that cannot be worked out must be null, so
 * that it is not mistaken for free. The settings tests reuse the same video model with some of its
 * limits replaced.
 */
import { expect, test } from 'vitest';
import type { DomesticImageModelDefinition } from '../../../../shared/domesticImageModels.ts';
import {
  estimateInfiniteCanvasNodeCost,
  type NodeCostInput,
} from '../../../../shared/infiniteCanvas/estimateInfiniteCanvasNodeCost.ts';
import {
  createInfiniteVideoModelPatch,
  resolveInfiniteVideoExecutionSettings,
} from '../../../../shared/infiniteCanvas/infiniteVideoSettings.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../../../../shared/records/models.ts';
import type { WorkflowNode, WorkflowNodeKind } from '../../../../shared/records/workflow.ts';
import { makeNode } from '../../renderer/infinite-canvas/graph.ts';

/**
 * Each resolution is priced in its own way: 720p by the second, 1080p by a reservation. Adding a
 * price for the other kind would change which branch the rows below reach.
 */
const video = {
  providerId: 'volcano',
  modelId: 'film',
  enabled: true,
  aspectRatioMode: 'selectable',
  audioMode: 'selectable',
  aspectRatios: ['1:1', '16:9'],
  durations: [5, 10],
  resolutions: ['720p', '1080p'],
  defaultDurationSeconds: 5,
  defaultResolution: '720p',
  pointsPerSecondByResolution: { '720p': 10 },
  reservationPointsByResolution: { '1080p': 60 },
  // How a backend without a flat reservation is read.
  reservationPoints: 0,
} as unknown as ManagedVideoModel;

const models: Omit<NodeCostInput, 'node'> = {
  promptModels: [
    { providerId: 'volcano', modelId: 'doubao-seed-2-1-pro', displayName: '', costPoints: 9, imageInputCostPoints: 12 },
    { providerId: 'aliyun', modelId: 'other', displayName: '', costPoints: 7 },
  ],
  managedImageModels: [
    { modelId: 'cloud', defaultQuality: 'high', pointsByQuality: { high: 4 } } as unknown as ManagedImageModel,
  ],
  domesticImageModels: [
    {
      provider: 'volcano',
      id: 'lite',
      defaultParams: { sizePresetId: '2k' },
      pointsBySize: { '2k': 3 },
    } as unknown as DomesticImageModelDefinition,
  ],
  managedVideoModels: [video],
};

const film = { providerId: 'volcano', modelId: 'film' };
const textFormula = '请求预留上限';

// A prompt node without a model takes the first entry, whose price rises from 9 to 12 with an
// image, while a model that is not listed costs a flat 2. The video at 720p has no duration and
// uses the default, 10 × 5 = 50. Three pictures cost 4 × 3 = 12, and an output count of 0 is
// charged as one picture.
test.each<[WorkflowNodeKind, Partial<WorkflowNode>, number, number, string]>([
  ['promptExtract', { promptProviderId: 'aliyun', promptModelId: 'other' }, 0, 7, `纯文本${textFormula} 7 积分`],
  ['promptExtract', { promptModelId: 'gone' }, 0, 2, `纯文本${textFormula} 2 积分`],
  ['promptExtract', {}, 1, 12, `含图片${textFormula} 12 积分`],
  ['video', { ...film, resolution: '1080p' }, 0, 60, '1080P 预留 60 积分'],
  ['video', film, 0, 50, '720P 10积分/秒 × 5秒'],
  ['productShot', { providerId: 'tovira-cloud', modelId: 'cloud', outputCount: 3 }, 0, 12, '4积分/张 × 3张'],
  ['textToImage', { providerId: 'tovira-cloud', modelId: 'cloud', outputCount: 0 }, 0, 4, '4积分/张 × 1张'],
  ['imageToImage', { providerId: 'volcano', modelId: 'lite' }, 0, 3, '2K 3积分/张 × 1张'],
])('a %s node with %j and %d images costs %d', (kind, patch, promptInputImageCount, points, formula) => {
  const estimate = estimateInfiniteCanvasNodeCost({
    ...models,
    node: makeNode('n', kind, patch),
    promptInputImageCount,
  });
  // A null estimate gives undefined here and fails the comparison, so a missing price cannot pass.
  expect(estimate?.estimatedPoints).toBe(points);
  // Compares the start alone, as the formula may go on after the part given in the row.
  expect(estimate?.formula.startsWith(formula)).toBe(true);
});

// In turn: a resolution without any price, a quality without a price, a picture node without a
// model, and a kind that generates nothing.
test.each<[WorkflowNodeKind, Partial<WorkflowNode>]>([
  ['video', { ...film, resolution: '4k' }],
  ['productShot', { providerId: 'tovira-cloud', modelId: 'cloud', quality: 'ultra' }],
  ['productShot', {}],
  ['collection', {}],
])('a %s node with %j has no price, not the price 0', (kind, patch) => {
  expect(estimateInfiniteCanvasNodeCost({ ...models, node: makeNode('n', kind, patch) })).toBeNull();
});

// Each row holds replaced model limits, the node's present settings and the outcome. Durations go
// to the nearest one allowed: 9.2 becomes 10, and 7 becomes 5, being 2 away from 5 but 3 from 10.
// In the last row the ratio follows the source, so the chosen 16:9 gives way to 1:1; the default
// of 8 seconds is not on the list and goes unused; 4k drops to the one resolution left.
test.each([
  [{}, {}, { aspectRatio: '1:1', durationSeconds: 5, resolution: '720p', enableAudio: true }],
  [
    {},
    { aspectRatio: '16 : 9', durationSeconds: 9.2, resolution: '1080p', enableAudio: false },
    { aspectRatio: '16:9', durationSeconds: 10, resolution: '1080p', enableAudio: false },
  ],
  [
    { aspectRatioMode: 'source', audioMode: 'none', defaultDurationSeconds: 8, resolutions: ['1080p'] },
    { aspectRatio: '16:9', durationSeconds: 7, resolution: '4k', enableAudio: true },
    { aspectRatio: '1:1', durationSeconds: 5, resolution: '1080p', enableAudio: false },
  ],
] as [Partial<ManagedVideoModel>, Partial<WorkflowNode>, object][])(
  'a model with %j turns %j into %j',
  (limits, current, settings) => {
    // `film` is part of the expectation because the patch also sets the provider and model ids.
    expect(createInfiniteVideoModelPatch({ ...video, ...limits }, current)).toEqual({ ...film, ...settings });
  },
);

test('a disabled model runs nothing', () => {
  // `toBe` asks for the very object from the list, not an equal copy.
  expect(resolveInfiniteVideoExecutionSettings(film, [video])?.model).toBe(video);
  expect(resolveInfiniteVideoExecutionSettings(film, [{ ...video, enabled: false }])).toBeNull();
});
