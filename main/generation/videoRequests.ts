/*
 * Gives video orders their identity and fits them to the models on offer. A checked key, joined
 * with the user id, leads to the run key and the job id, while the signature covers content alone
 * and so can show that a key was reused for a different order. The signature knows nothing of the
 * catalogue: a request and its form after normalizeVideoRequest may differ, so compare two that
 * have been through the same steps.
 */
import { createHash } from 'node:crypto';
import { normalize } from 'node:path';
import type { VideoGenerationRequest } from '../../shared/records/generation.ts';
import type { ManagedVideoModel } from '../../shared/records/models.ts';
import { firstFrameRatio } from '../../shared/videoModelCatalogue.ts';

/**
 * Accepts 8 to 128 letters, digits or the signs _ . : - after trimming. A missing key throws here;
 * getVideoIdempotencyKey lets a blank one pass as undefined, but still throws on a malformed one.
 */
export function normalizeVideoIdempotencyKey(key: string | undefined): string {
  const text = (key ?? '').trim();
  if (!/^[\w.:-]{8,128}$/.test(text)) throw new Error('视频任务编号格式无效，已停止提交。');
  return text;
}

/** undefined for a request without a key. */
export function getVideoIdempotencyKey({ idempotencyKey }: VideoGenerationRequest): string | undefined {
  return idempotencyKey?.trim() ? normalizeVideoIdempotencyKey(idempotencyKey) : undefined;
}

/**
 * A checked key can't contain the NUL character, so different pairs of user and key never run
 * together into the same text.
 */
export function getVideoRunKey(userId: string, key: string): string {
  return `${userId}\0${key}`;
}

/** The same order of the same user always means the same job, also when its record has not been written yet. */
export function createStableVideoJobId(userId: string, key: string): string {
  // The id depends on nothing but user and key. Changing the joined text, the prefix or the length
  // would give a repeated order a new id.
  const digest = createHash('sha256').update(getVideoRunKey(userId, key)).digest('hex');
  return `idempotent-video-${digest.slice(0, 48)}`;
}

/**
 * Windows paths usually ignore case, so two spellings of one file count as equal there.
 */
function normalizeComparablePath(path: string | undefined): string {
  const text = path ? normalize(path) : '';
  return process.platform === 'win32' ? text.toLowerCase() : text;
}

/** What makes two requests the same, whatever their keys. */
export function createVideoRequestSignature(request: VideoGenerationRequest): string {
  // Position identifies each value, so the order is part of the signature. Spelling is evened out:
  // "16 : 9" equals "16:9", and a missing watermark equals false.
  const content = [
    normalizeComparablePath(request.sourceImagePath),
    request.providerId,
    request.modelId,
    (request.prompt ?? '').trim(),
    (request.aspectRatio ?? '').replace(/\s/g, ''),
    Number(request.durationSeconds),
    request.resolution,
    Boolean(request.watermark),
    Boolean(request.enableAudio),
  ];
  return createHash('sha256').update(JSON.stringify(content)).digest('hex');
}

export function videoRequestsMatchForIdempotency(
  stored: VideoGenerationRequest,
  sent: VideoGenerationRequest,
): boolean {
  return createVideoRequestSignature(stored) === createVideoRequestSignature(sent);
}

/** Brings a request in line with what the live catalogue offers. */
export function normalizeVideoRequest(
  request: VideoGenerationRequest,
  catalogue: readonly ManagedVideoModel[],
): VideoGenerationRequest {
  const model = catalogue.find(
    ({ enabled, providerId, modelId }) => enabled && providerId === request.providerId && modelId === request.modelId,
  );
  if (!model) throw new Error('当前视频模型未开放云端生成，请刷新模型目录后重试。');
  // Fields not named below, such as the source image and the key, pass through unchanged. Sound
  // follows the model first: model_native forces it on, selectable leaves it to the request, and
  // other modes turn it off.
  return {
    ...request,
    providerId: model.providerId,
    modelId: model.modelId,
    prompt: (request.prompt ?? '').trim(),
    durationSeconds: chooseDuration(model, request.durationSeconds),
    resolution: model.resolutions.includes(request.resolution) ? request.resolution : model.defaultResolution,
    aspectRatio: chooseAspectRatio(model, request.aspectRatio),
    enableAudio:
      model.audioMode === 'model_native' || (model.audioMode === 'selectable' && Boolean(request.enableAudio)),
  };
}

/** The nearest duration on offer; of two equally near ones the shorter. */
function chooseDuration({ durations, defaultDurationSeconds }: ManagedVideoModel, requested: number): number {
  // Rounding up comes before the search and can decide it: with 5 and 10 on offer, 7.5 becomes 8
  // and gets 10. Zero or an unreadable number takes the default.
  const wanted = Math.ceil(Number(requested)) || defaultDurationSeconds;
  // toSorted leaves the catalogue's own array alone. The ascending order matters below, where the
  // strict comparison keeps the earlier of two equals: 6 between 4 and 8 gives 4.
  const offered = durations.length > 0 ? durations.toSorted((a, b) => a - b) : [defaultDurationSeconds];
  return offered.reduce((best, next) => (Math.abs(next - wanted) < Math.abs(best - wanted) ? next : best));
}

function chooseAspectRatio({ aspectRatioMode, aspectRatios }: ManagedVideoModel, requested: string): string {
  // In this mode the requested ratio is ignored altogether.
  if (aspectRatioMode === 'source') return aspectRatios[0] ?? firstFrameRatio;
  const wanted = (requested ?? '').replace(/\s/g, '');
  return aspectRatios.includes(wanted) ? wanted : (aspectRatios[0] ?? '16:9');
}
