/*
 * Checks a video request against the catalogue and prices it. Quotes and orders both go through
 * readChoices, so the same request and catalogue give the same estimate, and an order reserves
 * just that. For models that aren't settled by duration, the order also gets a token count, from
 * which its unit price is worked out anew.
 */
import type { ManagedVideoQuote, VideoResolution } from '../../shared/records/models.ts';
import type { Catalogue } from '../catalogue/Catalogue.ts';
import type { VideoModelOffer } from '../catalogue/videoModels.ts';
import { type JsonRecord, readText, readWhole } from '../http/jsonRecords.ts';
import { HttpError } from '../http/HttpError.ts';
import type { Order } from './Order.ts';

export interface VideoOrder extends Order {
  prompt: string;
  durationSeconds: number;
  resolution: VideoResolution;
  aspectRatio: string;
  audio: boolean;
  /** Only of models that are billed by them. */
  completionTokens?: number;
}

interface Size {
  width: number;
  height: number;
}

/**
 * The length in pixels to which the frame's shorter side is scaled for counting tokens.
 */
const shortEdges: Record<VideoResolution, number> = { '720p': 720, '1080p': 1080 };
const framesPerSecond = 24;
const pointsPerThousandTokens = 0.5;

interface VideoChoices {
  model: VideoModelOffer;
  durationSeconds: number;
  resolution: VideoResolution;
  aspectRatio: string;
  /** The most that the video can cost. */
  estimatedPoints: number;
}

function readChoices(request: JsonRecord, catalogue: Catalogue): VideoChoices {
  const model = catalogue.findVideoModel(readText(request, 'providerId'), readText(request, 'modelId'));
  const durationSeconds = readWhole(request, 'durationSeconds');
  const aspectRatio = readText(request, 'aspectRatio');
  // Taking the value from the model's own list checks the request and narrows the type at once; an
  // unknown model also ends up undefined here.
  const resolution = model?.resolutions.find((one) => one === request.resolution);
  const isOffered = model?.durations.includes(durationSeconds) && model.aspectRatios.includes(aspectRatio);
  if (!model || !resolution || !isOffered) {
    throw new HttpError(422, '所选视频模型不支持当前参数，请重新选择。');
  }
  const perSecond = model.pointsPerSecondByResolution?.[resolution] ?? 0;
  // A reservation set for the resolution wins over the price per second. At 4 points a second, 5
  // seconds give 20, but a reservation of 30 stays 30 for any duration.
  const estimatedPoints = model.reservationPointsByResolution?.[resolution] ?? perSecond * durationSeconds;
  return { model, durationSeconds, resolution, aspectRatio, estimatedPoints };
}

export function quoteVideo(request: JsonRecord, catalogue: Catalogue): ManagedVideoQuote {
  const { model, estimatedPoints } = readChoices(request, catalogue);
  const { providerId, modelId, settlementMode, pricingVersion } = model;
  return { providerId, modelId, estimatedPoints, settlementMode, pricingVersion };
}

export function createVideoOrder(request: JsonRecord, frame: Size, catalogue: Catalogue): VideoOrder {
  const { model, durationSeconds, resolution, aspectRatio, estimatedPoints } = readChoices(request, catalogue);
  const order: VideoOrder = {
    providerId: model.providerId,
    modelId: model.modelId,
    prompt: readText(request, 'prompt'),
    durationSeconds,
    resolution,
    aspectRatio,
    audio: model.audioMode === 'model_native' || request.enableAudio === true,
    fileCount: 1,
    unitPoints: estimatedPoints,
    reservedPoints: estimatedPoints,
  };
  // Models settled by duration stop here: their unit price equals the reservation, and
  // completionTokens stays unset.
  if (model.settlementMode === 'duration_seconds') return order;
  const completionTokens = Math.min(
    countTokens(frame, resolution, durationSeconds),
    model.maxReservationCompletionTokens ?? Infinity,
  );
  // Rounds up to whole points: 108000 tokens cost 54, and 108001 cost 55. The reserved points keep
  // the estimate from readChoices.
  const unitPoints = Math.ceil((completionTokens / 1000) * pointsPerThousandTokens);
  return { ...order, completionTokens, unitPoints };
}

/**
 * Scales the frame by its shorter side and keeps its proportions. A 1920 by 1080 frame at 720p
 * becomes 1280 by 720, and 5 seconds of it make 1280 * 720 * 24 * 5 / 1024 = 108000 tokens.
 */
function countTokens({ width, height }: Size, resolution: VideoResolution, durationSeconds: number): number {
  const scale = shortEdges[resolution] / Math.min(width, height);
  return Math.round((width * scale * height * scale * framesPerSecond * durationSeconds) / 1024);
}
