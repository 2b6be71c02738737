/*
 * Checks how a video request is fitted to its model, how a key given by the caller identifies a
 * job, and how long a stop is remembered. The functions are called directly with plain records,
 * and `RememberedStops` gets a clock that the test moves by hand.
 */
import { expect, test } from 'vitest';
import { RememberedStops } from '../../../../main/generation/RememberedStops.ts';
import {
  createStableVideoJobId,
  normalizeVideoIdempotencyKey,
  normalizeVideoRequest,
  videoRequestsMatchForIdempotency,
} from '../../../../main/generation/videoRequests.ts';
import type { VideoGenerationRequest } from '../../../../shared/records/generation.ts';
import type { ManagedVideoModel } from '../../../../shared/records/models.ts';

const request: VideoGenerationRequest = {
  sourceImagePath: '/photos/cup.png',
  providerId: 'aliyun',
  modelId: 'turn',
  prompt: ' 缓慢旋转 ',
  aspectRatio: '9 : 16',
  durationSeconds: 5,
  resolution: '1080p',
  watermark: false,
  enableAudio: true,
};
const model = {
  providerId: 'aliyun',
  modelId: 'turn',
  enabled: true,
  durations: [10, 5],
  defaultDurationSeconds: 10,
  resolutions: ['720p'],
  defaultResolution: '720p',
  aspectRatioMode: 'selectable',
  aspectRatios: ['16:9', '9:16'],
  audioMode: 'none',
} as unknown as ManagedVideoModel;

// 7 is closer to 5 and 8 closer to 10; 5 lies midway between 4 and 6 and gives 4. The last three
// rows end at 10, the default of the model: 7.2 is closer to 5, so distance alone does not decide.
test.each([
  [[10, 5], 7, 5],
  [[10, 5], 8, 10],
  [[4, 6], 5, 4],
  [[5, 10], 7.2, 10],
  [[5, 10], 0, 10],
  [[], 3, 10],
])('of %j seconds, a wish for %d becomes %d', (durations, durationSeconds, expected) => {
  const normalized = normalizeVideoRequest({ ...request, durationSeconds }, [{ ...model, durations }]);
  expect(normalized.durationSeconds).toBe(expected);
});

test('a request takes what its model offers', () => {
  expect(normalizeVideoRequest(request, [model])).toMatchObject({
    prompt: '缓慢旋转',
    aspectRatio: '9:16',
    resolution: '720p',
    enableAudio: false,
  });
  // A model that follows its source picture ignores the ratio asked for, even though it offers
  // none.
  const following = normalizeVideoRequest(request, [{ ...model, aspectRatioMode: 'source', aspectRatios: [] }]);
  expect(following.aspectRatio).toBe('跟随首帧');
  expect(() => normalizeVideoRequest(request, [{ ...model, enabled: false }])).toThrow('当前视频模型未开放云端生成');
});

test('a key is 8 to 128 plain characters and means one job of one user', () => {
  expect(normalizeVideoIdempotencyKey(' order:1.a ')).toBe('order:1.a');
  // 7 and 129 characters lie just outside the limits. Blanks around a key are trimmed, but one
  // inside is refused.
  for (const key of ['1234567', 'x'.repeat(129), 'has a blank', undefined]) {
    expect(() => normalizeVideoIdempotencyKey(key)).toThrow('视频任务编号格式无效，已停止提交。');
  }
  expect(createStableVideoJobId('ann', 'order-01')).toMatch(/^idempotent-video-[0-9a-f]{48}$/);
  expect(createStableVideoJobId('ann', 'order-01')).not.toBe(createStableVideoJobId('ben', 'order-01'));
  // Blanks around the prompt and inside '9 : 16' make no difference, while 10 seconds instead of 5
  // makes another request.
  expect(videoRequestsMatchForIdempotency(request, { ...request, prompt: '缓慢旋转', aspectRatio: '9:16' })).toBe(true);
  expect(videoRequestsMatchForIdempotency(request, { ...request, durationSeconds: 10 })).toBe(false);
});

test('a stop is remembered for half an hour, and the newest 256', () => {
  let now = 0;
  const stops = new RememberedStops(() => now);
  // Adds '0' to '256', one more than fits, so only the oldest is dropped.
  for (let number = 0; number < 257; number += 1) stops.add(String(number));
  expect([stops.has('0'), stops.has('1')]).toEqual([false, true]);
  now = 30 * 60_000;
  expect(stops.has('1')).toBe(true);
  // At exactly 1,800,000 ms the stop still counts; one millisecond later it is gone.
  now += 1;
  expect(stops.has('1')).toBe(false);
});
