/*
 * Builds complete requests for pictures and for a video from a studio's photo, with defaults that
 * a test can change field by field.
 */
import type { ProductShotRequest, VideoGenerationRequest } from '../../shared/records/generation.ts';
import type { Studio } from './openStudio.ts';

// What a seller orders of a photo.

type Photo = Pick<Studio, 'photo'>;

/**
 * `change` is spread last and wins: `{ outputCount: 1 }` orders one picture in place of 3 and
 * keeps '4:5'. A list such as `presetIds` is replaced, not merged.
 */
export const describePictures = ({ photo }: Photo, change: Partial<ProductShotRequest> = {}): ProductShotRequest => ({
  providerId: 'tovira-cloud',
  modelId: 'gpt-image-2',
  sourceImagePath: photo,
  generationCapability: 'image_to_image_batch',
  presetIds: ['scene'],
  fidelity: 'strict',
  quality: 'standard',
  productBrief: '清晨的窗边',
  outputCount: 3,
  aspectRatio: '4:5',
  exportFormat: 'png',
  ...change,
});

export const describeFilm = (
  { photo }: Photo,
  change: Partial<VideoGenerationRequest> = {},
): VideoGenerationRequest => ({
  providerId: 'aliyun',
  modelId: 'happyhorse-1.1-i2v',
  sourceImagePath: photo,
  prompt: '缓慢旋转',
  aspectRatio: '跟随首帧',
  durationSeconds: 5,
  resolution: '720p',
  watermark: false,
  enableAudio: true,
  ...change,
});
