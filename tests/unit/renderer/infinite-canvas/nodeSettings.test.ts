/*
 * Checks how a node's settings are filled in, shown and priced from the models on offer. The model
 * lists become options, a stored choice is resolved against them, and defaults take the place of
 * values that the model lacks. New nodes, summaries and prices are tested against the same small
 * lists, so a changed default there shows up in several tests.
 */
import { describe, expect, test } from 'vitest';
import { createInfiniteNode } from '../../../../renderer/infinite-canvas/nodes/createInfiniteNode.ts';
import { describeInfiniteNode } from '../../../../renderer/infinite-canvas/nodes/describeInfiniteNode.ts';
import {
  capabilityPatchForInputKind,
  nodeGenerationCapability,
  nodeInputKind,
} from '../../../../shared/infiniteCanvas/nodeInputKind.ts';
import {
  buildNodeModelPatch,
  getDefaultNodeModelOption,
  listNodeModelOptions,
  resolveNodeModelOption,
} from '../../../../renderer/infinite-canvas/nodes/nodeModelOptions.ts';
import { nodeQualityOptionValue } from '../../../../renderer/infinite-canvas/nodes/nodeQualityOptions.ts';
import { deriveNodeCosts } from '../../../../renderer/infinite-canvas/runs/nodeCosts.ts';
import { domesticImageModelDefinitions } from '../../../../shared/domesticImageModels.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../../../../shared/records/models.ts';
import { makeNode } from './graph.ts';

/**
 * The first ratio is also the default, so the order of the list matters.
 */
const cloudModel = (modelId: string, aspectRatios: string[]): ManagedImageModel =>
  ({
    providerId: 'tovira-cloud',
    modelId,
    displayName: modelId.toUpperCase(),
    qualities: ['standard', 'high'],
    defaultQuality: 'high',
    aspectRatios,
    defaultAspectRatio: aspectRatios[0]!,
  }) as ManagedImageModel;
/**
 * Listed in the opposite order to the one expected in the options, so that the sorting is really
 * tested.
 */
const cloudModels = [cloudModel('gemini-3-pro-image', ['1:1', '16:9']), cloudModel('gpt-image-2', ['4:5'])];
/**
 * The defaults are the last duration and resolution, not the first, so a test can tell a default
 * from a mere first entry.
 */
const videoModel = {
  providerId: 'aliyun',
  modelId: 'film',
  displayName: '影片',
  serverManaged: true,
  enabled: true,
  aspectRatioMode: 'selectable',
  audioMode: 'selectable',
  aspectRatios: ['16:9', '9:16'],
  durations: [5, 10],
  resolutions: ['720p', '1080p'],
  defaultDurationSeconds: 10,
  defaultResolution: '1080p',
} as ManagedVideoModel;
/**
 * Taken from the real definitions, so the tests compare with their ids instead of writing them
 * out.
 */
const domesticModel = domesticImageModelDefinitions[0]!;
const [firstSize, secondSize] = domesticModel.sizePresets;

describe('models of a node', () => {
  test('offers cloud models before server-managed ones, and none that is switched off', () => {
    // Only the first model stays enabled, so just one may follow the cloud models.
    const domesticModels = domesticImageModelDefinitions.map((model, index) => ({ ...model, enabled: index === 0 }));
    const options = listNodeModelOptions('imageToImage', cloudModels, [], domesticModels);
    expect(options.map(({ modelId }) => modelId)).toEqual(['gpt-image-2', 'gemini-3-pro-image', domesticModel.id]);
    expect(options[1]?.qualityOptions?.map(({ label }) => label)).toEqual(['1K', '2K']);
    expect(options[2]?.qualityOptions?.[0]).toMatchObject({
      value: `size:${firstSize?.id}`,
      sizePresetId: firstSize?.id,
    });
    expect(listNodeModelOptions('video', [], [videoModel, { ...videoModel, enabled: false }], [])).toHaveLength(1);
  });

  test('stands in for what is missing', () => {
    const options = listNodeModelOptions('imageToImage', cloudModels, [], []);
    expect(resolveNodeModelOption(makeNode('a', 'imageToImage'), options).modelId).toBe('gpt-image-2');
    // Without the usual first choice, the next option steps in.
    expect(resolveNodeModelOption(makeNode('a', 'imageToImage'), options.slice(1)).modelId).toBe('gemini-3-pro-image');
    // An id that is no longer on offer gets another label than no id at all, so that a user can
    // see that a chosen model has gone.
    expect(resolveNodeModelOption(makeNode('a', 'video', { modelId: 'gone' }), []).label).toBe(
      '所选视频模型已禁用或移除',
    );
    expect(resolveNodeModelOption(makeNode('a', 'video'), []).label).toBe('尚未选择视频模型');
    expect(getDefaultNodeModelOption('video')).toMatchObject({ modelId: '', label: '暂无已启用视频模型' });
  });

  test('keeps the ratio only where the new model has it', () => {
    const options = listNodeModelOptions('imageToImage', cloudModels, [], []);
    const choose = (aspectRatio: string) =>
      buildNodeModelPatch('tovira-cloud:gpt-image-2', options, makeNode('a', 'imageToImage', { aspectRatio }), []);
    // No ratio in the patch means that the node keeps its own. 21:9 isn't on offer, so the next
    // patch brings the default 4:5.
    expect(choose('4:5')).toEqual({ providerId: 'tovira-cloud', modelId: 'gpt-image-2', quality: 'high' });
    expect(choose('21:9')).toMatchObject({ aspectRatio: '4:5' });
    // Null rather than an empty patch, so a caller has to deal with an unknown model.
    expect(buildNodeModelPatch('unknown:model', options, makeNode('a', 'imageToImage'), [])).toBeNull();
  });

  test('fits a video node to its new model', () => {
    const node = makeNode('a', 'video', { aspectRatio: '9:16', durationSeconds: 7, resolution: '4k' });
    const options = listNodeModelOptions('video', [], [videoModel], []);
    // 9:16 is on offer and stays. Seven seconds and 4k aren't, so they become the defaults, 10 and
    // 1080p, not the nearest values.
    expect(buildNodeModelPatch('aliyun:film', options, node, [videoModel])).toEqual({
      providerId: 'aliyun',
      modelId: 'film',
      aspectRatio: '9:16',
      durationSeconds: 10,
      resolution: '1080p',
      enableAudio: true,
    });
  });

  test('shows the default size where the stored one is not on offer', () => {
    const [option] = listNodeModelOptions('imageToImage', [], [], [{ ...domesticModel, enabled: true }]);
    // Only the stored preset differs between the calls; the option is the same.
    const valueOf = (sizePresetId?: string) => nodeQualityOptionValue({ sizePresetId }, option!);
    expect(valueOf(secondSize?.id)).toBe(`size:${secondSize?.id}`);
    expect(valueOf('gone')).toBe(`size:${domesticModel.defaultParams.sizePresetId}`);
  });
});

// The number of outputs decides between single and batch, even against the stored capability: the
// last node is stored as single but orders two pictures.
test.each([
  ['productShot', undefined, 1, 'product', 'image_to_image_single'],
  ['textToImage', undefined, 3, 'text', 'text_to_image_batch'],
  ['imageToImage', 'multi_ref_to_image_single', 2, 'reference', 'multi_ref_to_image_batch'],
] as const)(
  '%s with %s works from the right inputs',
  (kind, generationCapability, outputCount, inputKind, capability) => {
    const node = makeNode('a', kind, { generationCapability, outputCount });
    expect(nodeInputKind(node)).toBe(inputKind);
    expect(nodeGenerationCapability(node)).toBe(capability);
    // The patch for an input kind has to agree with what is derived from the node, or switching
    // inputs would store another capability than the one used.
    expect(capabilityPatchForInputKind(inputKind, outputCount)).toEqual({ generationCapability: capability });
  },
);

test('new nodes are ready to run with the first model on offer', () => {
  const create = (kind: Parameters<typeof createInfiniteNode>[0], videoModels: ManagedVideoModel[] = []) =>
    createInfiniteNode(kind, cloudModels, videoModels, [], 'new', { x: 1, y: 2 });
  expect(create('imageToImage')).toMatchObject({
    title: '生图节点',
    x: 1,
    modelId: 'gpt-image-2',
    aspectRatio: '4:5',
    quality: 'high',
    generationCapability: 'image_to_image_single',
  });
  expect(create('video', [videoModel])).toMatchObject({ modelId: 'film', durationSeconds: 10, resolution: '1080p' });
  // Without a video model there is nothing to take a ratio from, so a placeholder text stands
  // there and audio is off.
  expect(create('video')).toMatchObject({ modelId: '', aspectRatio: '跟随首帧', enableAudio: false });
  expect(create('collection')).toMatchObject({ status: 'ready', width: 190, height: 140 });
});

// Values that a node lacks are filled in from the model, such as the ten seconds of the first row.
// The note is blank once trimmed and gets the general line; its prompt isn't used instead. The
// length of a prompt is counted without the spaces around it.
test.each([
  [
    'video',
    { providerId: 'aliyun', modelId: 'film', enableAudio: false },
    '阿里百炼 / 影片|比例：16:9|清晰度：1080P|时长：10s|音频：关闭',
  ],
  ['video', { providerId: 'aliyun', modelId: 'gone' }, '所选视频模型已禁用或移除'],
  ['imageToImage', { aspectRatio: '4:5', outputCount: 2 }, 'Tovira云端模型 / GPT-IMAGE-2|质量：标准|比例：4:5|张数：2'],
  ['note', { note: ' ', prompt: 'never' }, 'AI 工作流节点'],
  ['prompt', { prompt: ' 四个汉字 ' }, '文本：4 字'],
] as const)('sums up a %s node', (kind, fields, lines) => {
  const node = makeNode('a', kind, fields);
  expect(describeInfiniteNode(node, cloudModels, [videoModel]).join('|')).toBe(lines);
});

// Stored values that can't be ordered are replaced before the price is looked up. The first model
// is gone and 'ultra' isn't among the qualities of its substitute, so 'high' costs 12, although a
// price for 'ultra' exists. The film gets 10 seconds at 1080p, which is 10 × 3 = 30.
test('a node is priced by what it will order, not by what it still names', () => {
  const nodes = [
    makeNode('shot', 'imageToImage', { providerId: 'tovira-cloud', modelId: 'gone', quality: 'ultra' }),
    makeNode('film', 'video', { providerId: 'aliyun', modelId: 'film', durationSeconds: 7, resolution: '4k' }),
  ];
  const props = {
    managedImageModels: [{ ...cloudModels[1]!, pointsByQuality: { high: 12, ultra: 24 } }],
    managedVideoModels: [{ ...videoModel, pointsPerSecondByResolution: { '1080p': 3 } }],
    domesticImageModels: [],
    promptServiceConfig: null,
  };
  const costs = deriveNodeCosts({ project: { workflowNodes: nodes, workflowEdges: [] }, props } as never);
  expect([...costs.values()].map(({ estimatedPoints }) => estimatedPoints)).toEqual([12, 30]);
});
