/*
 * Pins how a wanted length, ratio or resolution becomes one that the model offers: an unsuitable
 * wish gives an allowed value, not an error.
 */
import { expect, test } from 'vitest';
import {
  getAllowedVideoAspectRatio,
  getAllowedVideoDuration,
  getAllowedVideoResolution,
  getDefaultVideoModelId,
  getVideoModelMeta,
} from '../../../shared/videoModelCatalogue.ts';

const seedance2 = ['volcano', 'doubao-seedance-2-0-260128'] as const;

test('finds a model only under its own provider', () => {
  expect(getVideoModelMeta('volcano', 'doubao-seedance-2-5-260628')?.durations).toHaveLength(27);
  expect(getVideoModelMeta('aliyun', 'doubao-seedance-2-5-260628')).toBeUndefined();
  expect(getDefaultVideoModelId('tovira-cloud')).toBe('');
});

// Fractions round up, so 7.2 gives 8. Values outside the range go to its nearest end: 2 gives 4,
// and 40 gives 15. Zero and text count as no wish and give 5.
test.each([
  [...seedance2, 2, 4],
  [...seedance2, 0, 5],
  [...seedance2, 7.2, 8],
  [...seedance2, 40, 15],
  ['tovira-cloud', 'any', 20, 15],
  ['tovira-cloud', 'any', 'lang', 5],
] as const)('%s:%s turns %j seconds into %d', (providerId, modelId, wanted, duration) => {
  expect(getAllowedVideoDuration(providerId, modelId, wanted)).toBe(duration);
});

// Spaces do not count, not even the wide U+3000. A ratio that is not on offer gives way to
// following the first frame, or to 16:9 for tovira-cloud.
test.each([
  [...seedance2, '4 :\u3000 3', '4:3'],
  [...seedance2, '5:4', '跟随首帧'],
  ['aliyun', 'unknown', '16:9', '跟随首帧'],
  ['tovira-cloud', 'any', '1:1', '16:9'],
] as const)('%s:%s turns the ratio %s into %s', (providerId, modelId, wanted, ratio) => {
  expect(getAllowedVideoAspectRatio(providerId, modelId, wanted)).toBe(ratio);
});

test.each([
  ['volcano', 'doubao-seedance-1-0-pro-250528', '720p', '1080p'],
  ['aliyun', 'wanx2.1-i2v-turbo', '1080P', '720p'],
  ['tovira-cloud', 'any', '1080p', '720p'],
])('%s:%s turns %s into %s', (providerId, modelId, wanted, resolution) => {
  expect(getAllowedVideoResolution(providerId, modelId, wanted)).toBe(resolution);
});
