/*
 * Predicts the credits for running one node from price lists that the caller passes in. The kind
 * of the node picks an estimator: text and video look up their model and prefer its reservation,
 * while images multiply a unit price by the number of outputs. A list that is left out counts as
 * empty, so the result is then null and not an error. The number and its formula are made together
 * from the same values, so that they agree.
 */
import type { DomesticImageModelDefinition } from '../domesticImageModels.ts';
import { getOwnValue } from '../getOwnValue.ts';
import { modelKey } from '../imageModelChoices.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../records/models.ts';
import type { PromptServiceModel } from '../records/prompt.ts';
import type { WorkflowNode, WorkflowNodeKind } from '../records/workflow.ts';
import { resolveInfiniteVideoModelOption as findModel } from './infiniteVideoSettings.ts';

export interface NodeCostInput {
  node: WorkflowNode;
  promptModels?: readonly PromptServiceModel[];
  /** How many images a text request will carry. */
  promptInputImageCount?: number;
  managedImageModels?: readonly ManagedImageModel[];
  domesticImageModels?: readonly DomesticImageModelDefinition[];
  managedVideoModels?: readonly ManagedVideoModel[];
}

export interface NodeCostEstimate {
  estimatedPoints: number;
  /** Shows the user how the number comes about. */
  formula: string;
}

/** The credits for text-only requests to models that do not name them. */
const textOnlyPoints: Readonly<Record<string, number>> = {
  'volcano:doubao-seed-2-1-pro': 2,
  'aliyun:qwen3.7-max-2026-06-08': 4,
};

/** The credits that one text request reserves. */
export function getPromptSingleReservationPoints(model: PromptServiceModel, inputImageCount: number): number {
  // A price of 0 counts as a price here, since ?? passes over just null and undefined. For text
  // alone the model's own figure goes before the table, and the general price comes last:
  // 'volcano:doubao-seed-2-1-pro' without a figure of its own costs 2.
  return inputImageCount > 0
    ? (model.imageInputCostPoints ?? model.costPoints)
    : (model.textOnlyCostPoints ?? getOwnValue(textOnlyPoints, modelKey(model)) ?? model.costPoints);
}

/**
 * A kind without an entry, such as 'imageQueue', has no estimate.
 */
const estimates: Partial<Record<WorkflowNodeKind, (input: NodeCostInput) => NodeCostEstimate | null>> = {
  promptExtract: estimateText,
  video: estimateVideo,
  productShot: estimateImages,
  imageToImage: estimateImages,
  textToImage: estimateImages,
};

/** What a node is expected to cost; null where no price is known, never 0 for want of one. */
export function estimateInfiniteCanvasNodeCost(input: NodeCostInput): NodeCostEstimate | null {
  return estimates[input.node.kind]?.(input) ?? null;
}

function estimateText({ node, promptModels = [], promptInputImageCount = 0 }: NodeCostInput): NodeCostEstimate | null {
  // A node keeps its text model in fields apart from its image or video model, so they are renamed
  // to the shape that the lookup takes.
  const choice = { providerId: node.promptProviderId, modelId: node.promptModelId };
  // Without a match the first listed model sets the price. Video has no such fallback and ends in
  // null.
  const model = findModel(choice, promptModels) ?? promptModels[0];
  if (!model) return null;
  const estimatedPoints = getPromptSingleReservationPoints(model, promptInputImageCount);
  const content = promptInputImageCount > 0 ? '含图片' : '纯文本';
  return { estimatedPoints, formula: `${content}请求预留上限 ${estimatedPoints} 积分，成功后按实际 Token 结算` };
}

function estimateVideo({ node, managedVideoModels = [] }: NodeCostInput): NodeCostEstimate | null {
  const model = findModel(node, managedVideoModels);
  if (!model) return null;
  const resolution = node.resolution || model.defaultResolution;
  const label = resolution.toUpperCase();
  // A reservation of 0 is one that the backend left open.
  const reserved = getOwnValue(model.reservationPointsByResolution, resolution) || model.reservationPoints;
  // A reservation, for the resolution or else for the whole model, goes before the rate per
  // second. 0 fails this test, so the rate decides then.
  if (reserved) return { estimatedPoints: reserved, formula: `${label} 预留 ${reserved} 积分` };
  const rate = getOwnValue(model.pointsPerSecondByResolution, resolution);
  // Compared with undefined because a rate of 0 is a known price, unlike a reservation of 0.
  if (rate === undefined) return null;
  const seconds = node.durationSeconds || model.defaultDurationSeconds;
  // A rate of 5 for 8 seconds gives 40.
  return { estimatedPoints: rate * seconds, formula: `${label} ${rate}积分/秒 × ${seconds}秒` };
}

function estimateImages(input: NodeCostInput): NodeCostEstimate | null {
  const { node } = input;
  const price = node.providerId === 'tovira-cloud' ? findCloudPrice(input) : findDomesticPrice(input);
  // Catches both an unknown model and a known one without a price for the chosen quality or size.
  // A unit price of 0 passes.
  if (typeof price?.unit !== 'number') return null;
  // A missing, zero or negative count is priced as one image; 3 images at 6 credits come to 18.
  const count = Math.max(1, node.outputCount || 1);
  return { estimatedPoints: price.unit * count, formula: `${price.label}${price.unit}积分/张 × ${count}张` };
}

/** Credits for one image, and what stands before them in the formula. */
interface ImagePrice {
  /**
   * Undefined where the model has no price for the quality or size.
   */
  unit?: number;
  label: string;
}

function findCloudPrice({ node, managedImageModels = [] }: NodeCostInput): ImagePrice | undefined {
  // The model id is enough here, as the caller has already checked that the node's provider is the
  // cloud.
  const model = managedImageModels.find(({ modelId }) => modelId === node.modelId);
  return (
    model && { unit: getOwnValue(model.pointsByQuality, node.quality || model.defaultQuality || 'standard'), label: '' }
  );
}

function findDomesticPrice({ node, domesticImageModels = [] }: NodeCostInput): ImagePrice | undefined {
  const model = domesticImageModels.find(({ provider, id }) => provider === node.providerId && id === node.modelId);
  // The node's own size works even if the model is not found; the price then has a label but no
  // unit, which estimateImages turns into null. A size '2k' gives the label '2K '.
  const sizeId = node.sizePresetId || model?.defaultParams?.sizePresetId;
  return sizeId ? { unit: getOwnValue(model?.pointsBySize, sizeId), label: `${sizeId.toUpperCase()} ` } : undefined;
}
