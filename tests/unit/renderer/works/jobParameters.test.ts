/*
 * Checks the texts that describe a job and its pictures: the parameters in a long and a short
 * form, the prompt, and the names of files. What is not known is left out or replaced by a general
 * name.
 */
import { expect, test } from 'vitest';
import { fileNameFromPath } from '../../../../shared/fileNames.ts';
import { exportOriginalName } from '../../../../renderer/works/pictureNames.ts';
import {
  describeImageJobParameters,
  resolveJobPromptInfo,
  summarizeImageJobParameters,
} from '../../../../renderer/works/jobParameters.ts';
import type { ImageGenerationJob, ImageGenerationResult } from '../../../../shared/records/generation.ts';

const request = {
  presetIds: ['scene'],
  aspectRatio: '1:1',
  quality: 'high',
  exportFormat: 'png',
  outputCount: 2,
  generationCapability: 'text_to_image_single',
  productBrief: '窗边的杯子',
  fidelity: 'strict',
};
/**
 * The change lies over the whole job and not inside the request, so a row with a request of its
 * own drops the other request fields.
 */
const createJob = (change: object): ImageGenerationJob =>
  ({ id: 'job', mediaType: 'image', results: [], request, ...change }) as unknown as ImageGenerationJob;

// A size preset takes the place of the quality, and a recovered job shows just the fields named as
// known although its request holds more. The long form has words for an empty job; the short one
// stays empty.
test.for([
  ['a job', {}, '场景图 · 比例 1:1 · 质量 高清 · 格式 PNG · 张数 2 · 模式 文生单图', '1:1 · 高清 · PNG · 文生单图'],
  [
    'a job with a size of its own',
    { request: { aspectRatio: '1:1', quality: 'ultra', sizePresetId: '2k' } },
    '比例 1:1 · 尺寸 2K',
    '1:1 · 2K',
  ],
  [
    'a recovered job, of which not all is known',
    { browserRecoveredMetadata: { knownRequestFields: ['aspectRatio', 'capability'] } },
    '比例 1:1 · 模式 文生单图',
    '1:1 · 文生单图',
  ],
  ['an old job', { request: {}, seriesGenerationStrategy: 'native' }, '执行 原生系列生成', ''],
  ['an empty job', { request: {} }, '历史版本未记录参数', ''],
] as const)('%s tells only what was chosen', ([, change, label, line]) => {
  expect(describeImageJobParameters(createJob(change))).toBe(label);
  expect(summarizeImageJobParameters(createJob(change))).toBe(line);
});

test('a prompt that the cloud keeps to itself is built again from the request, and marked as that', () => {
  // This text is a notice and no prompt, so it must not be shown as the one that was used.
  const result = { promptUsed: '提示词由Tovira云端安全处理。' } as ImageGenerationResult;
  const info = resolveJobPromptInfo(createJob({}), undefined, result);
  expect(info).toMatchObject({ originalPrompt: '窗边的杯子', reconstructed: true });
  expect(info.actualPrompt).toContain('窗边的杯子');
  expect(info.actualPrompt).not.toContain('安全处理');
});

test.for([
  ['C:\\data\\out\\a.png', 'a.png'],
  ['/api/library/assets/9/bytes', '图片.png'],
  ['browser-input://a.png', '图片.png'],
  [' ', '图片.png'],
])('the file "%s" is called %s', ([path, name]) => {
  expect(fileNameFromPath(path, '图片.png')).toBe(name);
});

test('an export is named after the picture that the user gave', () => {
  expect(exportOriginalName('D:\\exports\\2025-01-02T03-04-05-678Z-杯子-prepared.png')).toBe('杯子');
  // Without a first path the second one counts, and just the last extension is cut, so the dot in
  // v1.2 stays.
  expect(exportOriginalName(undefined, '/works/v1.2 杯子.webp')).toBe('v1.2 杯子');
  expect(exportOriginalName('/works/-prepared.png')).toBe('图片');
  // A bare UUID tells the user nothing, so the general name is used.
  expect(exportOriginalName('/cloud-cache/ann/143d33ac-921a-4d0f-91ca-7a76e30d51a0.png')).toBe('图片');
});
