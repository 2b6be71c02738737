/*
 * Checks the operations on the queues of pictures and videos, which take a list of entries and
 * return the next list. Both kinds are started, get a job id and are finished, but a picture keeps
 * its first end and a video takes the last. Entries hold their own copy of the snapshot, and
 * validation names one problem in it or gives null.
 */
import { expect, test } from 'vitest';
import * as images from '../../../../../renderer/workspaces/queue/imageQueue.ts';
import type { ImageQueueSnapshot, VideoQueueSnapshot } from '../../../../../renderer/works/queueRecords.ts';
import * as videos from '../../../../../renderer/workspaces/queue/videoQueue.ts';
import type { VideoGenerationRequest } from '../../../../../shared/records/generation.ts';
import type { ImportedImage } from '../../../../../shared/records/images.ts';

const createPicture = (): ImportedImage => ({
  sourceImagePath: '/data/cup.png',
  originalPath: 'C:\\photos\\cup.png',
  previewDataUrl: '',
  mimeType: 'image/png',
  sizeBytes: 1,
  dimensions: { width: 900, height: 900 },
});

const imageSnapshot: ImageQueueSnapshot = {
  sourceImage: createPicture(),
  referenceImages: [createPicture()],
  request: {
    sourceImagePath: '/data/cup.png',
    referenceImagePaths: ['/data/cup.png'],
    providerId: 'tovira-cloud',
    modelId: 'gpt-image-2',
    generationCapability: 'multi_ref_to_image_single',
    presetIds: ['custom'],
    fidelity: 'strict',
    quality: 'high',
    productBrief: '窗边',
    outputCount: 1,
    aspectRatio: '1:1',
    exportFormat: 'png',
  },
  ratioAdaptationMode: 'none',
  promptRequired: true,
  modelDisplayName: 'GPT Image 2',
  qualityDisplayName: '高清',
  estimatedCostCents: 12,
};

const videoRequest: VideoGenerationRequest = {
  idempotencyKey: 'video-ui-old',
  sourceImagePath: '/data/cup.png',
  providerId: 'volcano',
  modelId: 'seedance',
  prompt: '推近',
  aspectRatio: '16:9',
  durationSeconds: 5,
  resolution: '720p',
  watermark: false,
  enableAudio: true,
};
const videoSnapshot: VideoQueueSnapshot = {
  sourceImage: createPicture(),
  request: videoRequest,
  presetId: 'custom',
  modelDisplayName: 'Seedance',
  estimatedCostPoints: 40,
  settlementMode: 'duration_seconds',
};

test('an entry keeps what it was made with, whatever happens to the workspace', () => {
  // Changing a clone leaves the shared snapshot as it was, so that one can serve as the expected
  // value.
  const snapshot = structuredClone(imageSnapshot);
  const queue = images.appendImageQueueItems([], [images.createImageQueueItem(snapshot)]);
  // The changes reach into nested objects and arrays, which a shallow copy would still share with
  // the entry.
  snapshot.referenceImages[0]!.dimensions.width = 1;
  snapshot.request.presetIds.push('scene');
  snapshot.request.referenceImagePaths!.pop();
  expect(queue[0]!.snapshot).toEqual(imageSnapshot);
});

test('the first end of a picture counts, and the last end of a video', () => {
  const picture = images.createImageQueueItem(imageSnapshot, { id: 'a', status: 'queued' });
  let queue = images.attachImageQueueJobId(images.startImageQueueItem([picture], 'a'), 'a', 'job');
  queue = images.finishImageQueueItem(queue, 'a', { status: 'canceled' });
  // The late failure is ignored together with its message.
  queue = images.finishImageQueueItem(queue, 'a', { status: 'failed', errorMessage: '超时' });
  expect(queue).toMatchObject([{ status: 'canceled', jobId: 'job', errorMessage: undefined }]);

  const video = videos.createVideoQueueItem(videoSnapshot, { id: 'v', status: 'queued' });
  let films = videos.startVideoQueueItem([video], 'v', 'run-2');
  // The entry belongs to run-2, so the job id of run-1 must not stick to it.
  films = videos.attachVideoQueueJobId(films, 'v', 'run-1', 'job of an earlier run');
  films = videos.finishVideoQueueItem(films, 'v', { status: 'canceled' });
  films = videos.finishVideoQueueItem(films, 'v', { status: 'failed' });
  expect(films).toMatchObject([{ status: 'failed', jobId: undefined }]);
  // Asks for the absence of the property, which a value of undefined would not satisfy.
  expect(films[0]).not.toHaveProperty('requestId');
});

test('nothing takes a running entry away, and only what gave nothing is ordered again', () => {
  const start = (status: 'running' | 'partial') => [images.createImageQueueItem(imageSnapshot, { id: 'a', status })];
  const running = start('running');
  expect(images.removeImageQueueItem(running, 'a')).toEqual(running);
  expect(images.returnImageQueueItemToDraft(running, 'a')).toEqual(running);
  expect(images.replaceImageQueueItemSnapshot(running, 'a', imageSnapshot)).toEqual(running);
  expect(images.clearFinishedImageQueueItems(running)).toEqual(running);
  // A partial entry has given some pictures already, and a retry of the whole entry would order
  // them again.
  expect(images.retryImageQueueItem(start('partial'), 'a')).toMatchObject([{ status: 'partial' }]);
});

// The request comes in with the key video-ui-old. Kept in the entry, it could make a new order
// look like a repeat of the old one, so creating and replacing both drop it.
test('a video entry never holds the key of an order', () => {
  const item = videos.createVideoQueueItem(videoSnapshot, { id: 'v' });
  const replaced = videos.replaceVideoQueueItemSnapshot([item], 'v', videoSnapshot);
  for (const { snapshot } of [item, ...replaced]) expect(snapshot.request).not.toHaveProperty('idempotencyKey');
});

// Blank text counts as missing. When the product picture and the references are both missing, the
// message names the references, and a text mode needs no product picture.
test.for<[Partial<ImageQueueSnapshot['request']>, string | null]>([
  [{}, null],
  [{ sourceImagePath: '  ' }, '缺少商品主图，请重新载入该队列项后选择图片。'],
  [{ sourceImagePath: '', referenceImagePaths: [] }, '参考图生图至少需要一张参考图。'],
  [{ generationCapability: 'text_to_image_single', sourceImagePath: ' ' }, null],
  [{ presetIds: [], productBrief: '' }, '至少需要选择一个模板。'],
  [{ productBrief: ' ' }, '提示词不能为空。'],
  [{ outputCount: 1.5 }, '生成张数无效，请重新编辑该队列项。'],
])('a picture entry with %o: %s', ([change, problem]) => {
  const snapshot = { ...imageSnapshot, request: { ...imageSnapshot.request, ...change } };
  expect(images.validateImageQueueItem(images.createImageQueueItem(snapshot))).toBe(problem);
});

// With prompt and model both missing, the prompt is named first. A length must be a whole number
// of seconds.
test.for<[Partial<VideoGenerationRequest>, string | null]>([
  [{}, null],
  [{ prompt: ' ', modelId: '' }, '视频提示词不能为空。'],
  [{ modelId: ' ' }, '视频模型无效，请重新选择。'],
  [{ durationSeconds: 2.5 }, '视频时长无效。'],
])('a video entry with %o: %s', ([change, problem]) => {
  const snapshot = { ...videoSnapshot, request: { ...videoRequest, ...change } };
  expect(videos.validateVideoQueueItem(videos.createVideoQueueItem(snapshot))).toBe(problem);
});
