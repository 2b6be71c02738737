/*
 * Checks what pictures and videos cost in credits and how amounts are written. A price comes from
 * the list of cloud models passed in or from the provider, and is then multiplied by the number of
 * pictures or seconds.
 */
import { expect, test } from 'vitest';
import {
  estimateRequestCostCents,
  estimateVideoRequestCostCents,
  formatCredits,
  formatYuan,
  getUnitPriceCents,
} from '../../../shared/creditPricing.ts';
import type { ManagedImageModel } from '../../../shared/records/models.ts';

/**
 * The odd prices are deliberate input: 5.9 is rounded down to 5, and -3 counts as 0. Without a
 * quality the default applies, here 12.
 */
const cloudModel = {
  modelId: 'gpt-image-2',
  defaultQuality: 'high',
  pointsByQuality: { standard: 5.9, high: 12, ultra: -3 },
} as unknown as ManagedImageModel;

test.each([
  ['tovira-cloud', 'gpt-image-2', undefined, 12],
  ['tovira-cloud', 'gpt-image-2', 'standard', 5],
  ['tovira-cloud', 'gpt-image-2', 'ultra', 0],
  ['tovira-cloud', 'unknown', 'high', 0],
  ['volcano', 'doubao-seedream-4-0-250828', undefined, 4],
  // The backend prices the managed models itself.
  ['volcano', 'doubao-seedream-5-lite', undefined, 0],
  ['volcano', 'unknown', undefined, 4],
  ['tencent', 'unknown', undefined, 2],
  ['aliyun', 'unknown', undefined, 0],
] as const)('%s:%s in quality %s costs %d', (providerId, modelId, quality, credits) => {
  expect(getUnitPriceCents({ providerId, modelId, quality }, [cloudModel])).toBe(credits);
});

// Three templates at 12 credits make 36 for each image. A count of 25 costs 360, the price of ten,
// and zero or NaN counts as one.
test.each([
  [2, 72],
  [25, 360],
  [0, 36],
  [Number.NaN, 36],
])('three templates with %d images each cost %d', (outputCount, credits) => {
  const request = { providerId: 'tovira-cloud', modelId: 'gpt-image-2', presetIds: ['a', 'b', 'c'], outputCount };
  expect(estimateRequestCostCents(request, [cloudModel])).toBe(credits);
});

// At 30 credits a second, 4.2 seconds are charged as 5, none as 1 and 40 as 15.
test.each([
  ['wan2.2-i2v-plus', 4.2, 150],
  ['wan2.2-i2v-plus', 0, 30],
  ['wan2.2-i2v-plus', 40, 450],
])('a video by %s of %d seconds costs %d', (modelId, durationSeconds, credits) => {
  expect(estimateVideoRequestCostCents({ providerId: 'aliyun', modelId, durationSeconds })).toBe(credits);
});

test('writes amounts', () => {
  // Credits lose their fraction, while yuan keep theirs; negative amounts show as zero in both.
  expect([1234567, 2.9, -5, Number.NaN].map(formatCredits)).toEqual(['1,234,567积分', '2积分', '0积分', '0积分']);
  expect([12.5, 1, 1234.5, 0.125, -3].map(formatYuan)).toEqual(['¥12.5', '¥1', '¥1,234.5', '¥0.125', '¥0']);
});
