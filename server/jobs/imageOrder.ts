/*
 * Turns a request body into a price quote or a complete order for pictures. Both ways pass through
 * priceImages, which checks the choices against the catalogue's model, so a quote and an order
 * with the same choices get the same unit price while the catalogue is unchanged. An order then
 * adds the format and one entry in pictures for each file, and reserves the unit price for all of
 * them. Members of the wrong type are malformed; well-formed choices that the model lacks get the
 * 422 error.
 */
import type { ImageGenerationCapability } from '../../shared/domesticImageModels.ts';
import { maxGenerationOutputCount } from '../../shared/maxGenerationOutputCount.ts';
import type { ManagedImageQuote } from '../../shared/records/models.ts';
import type { Catalogue } from '../catalogue/Catalogue.ts';
import { type JsonRecord, readOptionalText, readRecords, readText, readWhole } from '../http/jsonRecords.ts';
import { HttpError, malformed } from '../http/HttpError.ts';
import type { ImageRequest } from '../render/contract.ts';
import type { Order } from './Order.ts';

/**
 * Jobs stores this as JSON and reads it back for drawing, so members must survive that round trip.
 * createJobDrawing spreads all but pictures into the renderer's request, so a new member reaches
 * the renderer too.
 */
export interface ImageOrder extends Order {
  capability: ImageGenerationCapability;
  /**
   * Undefined for ordinary generation.
   */
  purpose?: ImageRequest['purpose'];
  aspectRatio: string;
  area: number;
  format: ImageRequest['format'];
  transparent: boolean;
  /** One for each file, in their order. */
  pictures: { presetId?: string; outputIndex: number; prompt: string }[];
}

/** Pixels by the name of the quality or size. */
const areas: Record<string, number> = {
  standard: 1024 ** 2,
  high: 2048 ** 2,
  ultra: 4096 ** 2,
  '1k': 1024 ** 2,
  '2k': 2048 ** 2,
  '3k': 3072 ** 2,
  '4k': 4096 ** 2,
};

/**
 * "jpg" becomes "jpeg" because the format also serves as the second half of a MIME type, as in
 * image/jpeg.
 */
const formats: Record<string, ImageRequest['format']> = { png: 'png', jpg: 'jpeg', jpeg: 'jpeg', webp: 'webp' };
const mostPresets = 100;

const notOffered = (): HttpError => new HttpError(422, '所选模型不支持当前参数，请刷新模型目录后重新选择。');

/** The price of a request and its fixed choices; the same rules serve quotes and orders. */
function priceImages(request: JsonRecord, catalogue: Catalogue) {
  const model = catalogue.findImageModel(readText(request, 'modelId'));
  if (!model) throw notOffered();
  const purpose = readPurpose(request);
  // With a purpose, 1234:999 passes the pattern below, while 0:1 and 10000:1 do not.
  const aspectRatio = readText(request, 'aspectRatio');
  // Edits keep the ratio of the picture that they change, whatever it is.
  const isRatioFit = purpose
    ? /^[1-9]\d{0,3}:[1-9]\d{0,3}$/.test(aspectRatio)
    : model.aspectRatios.includes(aspectRatio);
  const capability = model.capabilities.find((one) => one === request.capability);
  // The model names the member that holds its size, and its default steps in when that member is
  // missing or null.
  const size = readOptionalText(request, model.sizeField) ?? model.defaultSize;
  const unitPoints = model.pointsBySize[size];
  // A size without a price fails here, and so does a price of 0.
  if (!isRatioFit || !capability || !unitPoints) throw notOffered();
  const { providerId, modelId, pricingVersion } = model;
  return { providerId, modelId, pricingVersion, purpose, aspectRatio, capability, unitPoints, area: areas[size] ?? 0 };
}

export function quoteImages(request: JsonRecord, catalogue: Catalogue): ManagedImageQuote {
  const { providerId, modelId, unitPoints, pricingVersion } = priceImages(request, catalogue);
  const presetCount = request.presetCount === undefined ? 1 : readWhole(request, 'presetCount');
  // 2 outputs for each of 3 presets make 6 files; at 5 points each the estimate is 30.
  const targetCount = readCount(request) * presetCount;
  return { providerId, modelId, targetCount, estimatedPoints: unitPoints * targetCount, unitPoints, pricingVersion };
}

export function createImageOrder(request: JsonRecord, catalogue: Catalogue): ImageOrder {
  // The pricing version is taken out so that the spread below doesn't put it into the stored
  // order.
  const { pricingVersion: _, ...choices } = priceImages(request, catalogue);
  // exportFormat wins over outputFormat, and png is used when neither is given.
  const format =
    formats[readOptionalText(request, 'exportFormat') ?? readOptionalText(request, 'outputFormat') ?? 'png'];
  if (!format) throw notOffered();
  const outputIndices = Array.from({ length: readCount(request) }, (_value, index) => index);
  // With preset prompts the plain prompt isn't read at all; without them the single entry has no
  // presetId.
  const prompts = request.presetPrompts ? readPresetPrompts(request) : [{ prompt: readText(request, 'prompt') }];
  // All outputs of one preset come before the next preset. With 2 presets and 3 outputs, position
  // 4 is the second preset with outputIndex 1. Artifacts are matched to their entries by this
  // position, so the order must not change once a job is stored.
  const pictures = prompts.flatMap((preset) => outputIndices.map((outputIndex) => ({ ...preset, outputIndex })));
  return {
    ...choices,
    format,
    transparent: request.background === 'transparent' && format !== 'jpeg',
    pictures,
    fileCount: pictures.length,
    reservedPoints: pictures.length * choices.unitPoints,
  };
}

function readPurpose(request: JsonRecord): ImageRequest['purpose'] {
  const purpose = readOptionalText(request, 'purpose');
  // An unknown purpose is refused rather than ignored, since ignoring it would apply the rules for
  // ordinary generation.
  if (purpose === undefined || purpose === 'canvas_ai_edit' || purpose === 'ratio_outpaint') return purpose;
  throw malformed('任务用途无效，请更新软件后重试。');
}

function readCount(request: JsonRecord): number {
  const count = readWhole(request, 'outputCount');
  // 0 is a valid whole number for readWhole, so the lower bound is needed to keep orders without
  // files out.
  if (count < 1 || count > maxGenerationOutputCount) throw notOffered();
  return count;
}

/** Only the vendor's own models get prompts by preset. */
const readPresetPrompts = (request: JsonRecord): { presetId: string; prompt: string }[] =>
  readRecords(request, 'presetPrompts', mostPresets).map((entry) => ({
    presetId: readText(entry, 'presetId'),
    prompt: readText(entry, 'prompt'),
  }));
