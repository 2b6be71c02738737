/*
 * Turns what the page asks for into what the backend is asked, first for a price and then for a
 * job. A quote request is normalized before it is priced, because the later functions look up the
 * operation's rules without checking that it exists. Price and job take purpose and capability
 * from the same sources, so they describe the same work. The prompt is built apart from the job
 * and handed in as its brief.
 */
import type {
  CanvasAiEditOperation,
  CanvasAiEditQuote,
  CanvasAiEditQuoteRequest,
  CanvasAiMaskMode,
} from '../../../shared/records/canvas.ts';
import type { ProductShotRequest } from '../../../shared/records/generation.ts';
import type { ImageQuality, ManagedImageQuote, ManagedImageQuoteRequest } from '../../../shared/records/models.ts';
import { getErrorMessage } from '../../../shared/node/getErrorMessage.ts';
import type { BackendClient } from '../../cloud/BackendClient.ts';
import { isPriceOfOnePicture } from '../../generation/isPriceOfOnePicture.ts';
import { canvasAiEditOperations } from './canvasAiEditOperations.ts';

// What the page may ask for, and what the backend is asked in turn.

const model = { providerId: 'tovira-cloud', modelId: 'gpt-image-2' };
const qualities = new Set<ImageQuality>(['standard', 'high', 'ultra']);
const maskModes = new Set<CanvasAiMaskMode>(['inside', 'outside', 'none']);
const longestRequest = 4000;

/**
 * After trimming, the id needs a letter or digit in front, then up to 127 letters, digits,
 * underscores, dots or hyphens. So '../x' fails at its first dot, and 128 characters is the limit.
 */
export function requireProjectId(value: string): string {
  const projectId = String(value ?? '').trim();
  if (!/^[a-z\d][\w.-]{0,127}$/i.test(projectId)) throw new Error('画布项目编号无效。');
  return projectId;
}

/**
 * Builds a new object from known fields, so extras from the page are dropped. projectId is carried
 * over as given; requireProjectId is the check for it.
 */
export function normalizeQuoteRequest(request: CanvasAiEditQuoteRequest): CanvasAiEditQuoteRequest {
  const { operation, quality, maskMode } = request;
  // Own keys only: an inherited name such as 'constructor' must not count as an operation. This
  // has to come before the row is read below.
  if (!Object.hasOwn(canvasAiEditOperations, operation)) throw new Error('画布 AI 操作类型无效。');
  if (!qualities.has(quality)) throw new Error('画布 AI 清晰度档位无效。');
  // White space goes first, also from the middle, so ' 16 : 9 ' becomes '16:9' and passes.
  const aspectRatio = String(request.aspectRatio ?? '').replace(/\s+/g, '');
  if (!/^\d{1,4}:\d{1,4}$/.test(aspectRatio)) throw new Error('画布 AI 图片比例无效。');
  if (!maskModes.has(maskMode)) throw new Error('画布 AI 修改范围无效。');
  const { mask } = canvasAiEditOperations[operation];
  if (mask === 'required' && maskMode === 'none') throw new Error('删除、替换和局部重绘必须先创建选区。');
  if (mask === 'forbidden' && maskMode !== 'none') throw new Error('AI 扩图使用整图输入，不应附加局部蒙版。');
  // Only the number 1 counts as a reference; 2, '1' or undefined become 0, and requireInputs then
  // refuses a reference picture sent with the confirmation.
  const referenceImageCount = request.referenceImageCount === 1 ? 1 : 0;
  return { projectId: request.projectId, operation, quality, aspectRatio, maskMode, referenceImageCount };
}

/** The price of an edit at this moment. */
export async function fetchCanvasAiEditPrice(
  backend: Pick<BackendClient, 'quoteManagedImageJob'>,
  { operation, quality, aspectRatio, referenceImageCount }: CanvasAiEditQuoteRequest,
): Promise<Pick<ManagedImageQuote, 'estimatedPoints' | 'unitPoints' | 'pricingVersion'>> {
  // The source counts as an input too: one reference gives inputImageCount 2 and
  // referenceImageCount 1. A mask is not counted.
  const request: ManagedImageQuoteRequest = {
    purpose: canvasAiEditOperations[operation].purpose,
    modelId: model.modelId,
    capability: chooseCapability(referenceImageCount),
    quality,
    aspectRatio,
    outputCount: 1,
    presetCount: 1,
    inputImageCount: 1 + referenceImageCount,
    referenceImageCount,
  };
  // A refusal with known wording becomes a sentence for the user and keeps the first error as its
  // cause. Other errors pass on unchanged.
  const price = await backend.quoteManagedImageJob(request).catch((error: unknown) => {
    const sentence = explainOldBackend(getErrorMessage(error), referenceImageCount > 0);
    throw sentence ? new Error(sentence, { cause: error }) : error;
  });
  if (!isPriceOfOnePicture(price, model)) throw new Error('GPT Image 2 画布编辑报价无效，请稍后重试。');
  const { estimatedPoints, unitPoints, pricingVersion } = price;
  return { estimatedPoints, unitPoints, pricingVersion };
}

/** A backend that does not know these edits yet refuses them in words of its own. */
function explainOldBackend(message: string, hasReference: boolean): string | undefined {
  // These wordings are read as a refusal of the reference only if one was asked for; otherwise the
  // purpose test below still gets its turn.
  if (hasReference && /仅支持单图编辑模式|不能附加参考图|只能使用一张源图/.test(message)) {
    return '当前连接的云端服务仍是旧版，尚未开放 AI修图参考图。请先发布本次配套服务端，再重新获取报价；本次没有创建任务，也不会扣积分。';
  }
  // The s flag lets the dot cross line breaks, so the two halves of the last pattern may stand on
  // different lines of the message.
  if (/任务用途无效|canvas_ai_edit|用途.*不支持/is.test(message)) {
    return '当前云端服务尚未升级画布 AI 蒙版接口，发布配套后端后即可使用；本次未创建任务，也不会扣积分。';
  }
  return undefined;
}

/** The user's words with what the model must keep to. */
export function normalizePrompt(
  prompt: string,
  { operation, maskMode }: { operation: CanvasAiEditOperation; maskMode: CanvasAiMaskMode },
): string {
  // The limit applies to the trimmed words alone, before the rules are appended; exactly 4000
  // UTF-16 units still pass.
  const request = String(prompt ?? '').trim();
  if (!request || request.length > longestRequest) throw new Error('画布 AI 要求不能为空且不能超过 4000 个字符。');
  // 'inside' and 'outside' get the same sentence, so the mask picture itself must show by its
  // transparency which side may change.
  const maskRule = maskMode === 'none' ? '' : ' 蒙版透明区域是允许修改的区域；蒙版不透明区域必须保持不变。';
  return `${request}\n\n${canvasAiEditOperations[operation].constraint}${maskRule}`;
}

/**
 * The idempotency key depends on the quote id alone, so building the request again for the same
 * quote gives the same key.
 */
export function buildProductRequest(
  { quoteId, operation, quality, aspectRatio, referenceImageCount }: CanvasAiEditQuote,
  productBrief: string,
  paths: Pick<ProductShotRequest, 'sourceImagePath' | 'referenceImagePaths' | 'maskImagePath'>,
): ProductShotRequest {
  const { purpose, background } = canvasAiEditOperations[operation];
  return {
    ...model,
    ...paths,
    idempotencyKey: `canvas-ai:${quoteId}`,
    purpose,
    background,
    generationCapability: chooseCapability(referenceImageCount),
    presetIds: ['custom'],
    fidelity: 'strict',
    quality,
    productBrief,
    outputCount: 1,
    aspectRatio,
    exportFormat: 'png',
  };
}

/**
 * Shared by price and job, so the same reference count cannot lead to two different capabilities.
 */
function chooseCapability(referenceImageCount: number) {
  return referenceImageCount > 0 ? 'multi_ref_to_image_single' : 'image_to_image_single';
}
