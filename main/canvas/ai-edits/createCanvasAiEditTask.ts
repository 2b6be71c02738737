/*
 * Turns an agreed quote and the page's confirmation into a running task record, after the edit's
 * pictures are stored. The price is fetched again first, then the prompt is checked, then the
 * pictures are saved, and their paths go into the product request. The record is only returned
 * here, so keeping it and starting the job are up to the caller.
 */
import type { CanvasAiEditConfirmRequest, CanvasAiEditQuote } from '../../../shared/records/canvas.ts';
import type { ProductShotRequest } from '../../../shared/records/generation.ts';
import type { BackendClient } from '../../cloud/BackendClient.ts';
import type { CanvasAssetService } from '../assets/CanvasAssetService.ts';
import type { CanvasAiEditTaskRecord } from './CanvasAiEditTaskRecord.ts';
import { normalizeAttachment, requireInputs } from './canvasAiEditInputs.ts';
import { buildProductRequest, fetchCanvasAiEditPrice, normalizePrompt } from './canvasAiEditRequests.ts';

type InputPaths = Pick<ProductShotRequest, 'sourceImagePath' | 'referenceImagePaths' | 'maskImagePath'>;

export interface CanvasAiEditTaskDependencies {
  backend: Pick<BackendClient, 'quoteManagedImageJob'>;
  canvasAssetService: Pick<CanvasAssetService, 'saveManagedImage'>;
  /**
   * Milliseconds since the epoch, as Date takes them.
   */
  now: () => number;
}

/** Fails when the price is no longer what the user has agreed to, or the page's part is not in order. */
export async function createCanvasAiEditTask(
  userId: string,
  quote: CanvasAiEditQuote,
  request: CanvasAiEditConfirmRequest,
  { backend, canvasAssetService, now }: CanvasAiEditTaskDependencies,
): Promise<CanvasAiEditTaskRecord> {
  const { quoteId: requestId, projectId, operation, maskMode } = quote;
  // Asked before anything is written, so a changed price leaves no files behind. Points and
  // pricing version must both match: equal points under a new version still need a new quote.
  const price = await fetchCanvasAiEditPrice(backend, quote);
  if (price.estimatedPoints !== quote.estimatedPoints || price.pricingVersion !== quote.pricingVersion) {
    throw new Error('画布 AI 价格已更新，请重新获取报价后确认。');
  }
  // Also ahead of the storing, so an empty or overlong prompt fails without a file.
  const prompt = normalizePrompt(request.prompt, quote);
  const paths = await storeInputs(quote, request, canvasAssetService);
  const attachment = request.attachment && normalizeAttachment(request.attachment, maskMode);
  // Read once, so that createdAt and updatedAt are equal in a new record.
  const createdAt = new Date(now()).toISOString();
  return {
    requestId,
    userId,
    projectId,
    operation,
    status: 'running',
    ...(attachment && { attachment }),
    recoverable: true,
    createdAt,
    updatedAt: createdAt,
    quote,
    productRequest: buildProductRequest(quote, prompt, paths),
    cancelRequested: false,
  };
}

async function storeInputs(
  quote: CanvasAiEditQuote,
  request: CanvasAiEditConfirmRequest,
  canvasAssetService: CanvasAiEditTaskDependencies['canvasAssetService'],
): Promise<InputPaths> {
  const paths: InputPaths = { sourceImagePath: '', referenceImagePaths: [] };
  // requireInputs checks the whole list before the first save: a bad mask stops the edit while the
  // source is still unwritten.
  for (const input of requireInputs(quote, request)) {
    const { role } = input;
    const { imagePath } = await canvasAssetService.saveManagedImage({ projectId: quote.projectId, ...input });
    // Without a mask, maskImagePath stays absent, and without a reference the list stays empty.
    // There is at most one reference, so assigning the list loses nothing.
    if (role === 'ai-input') paths.sourceImagePath = imagePath;
    else if (role === 'ai-mask') paths.maskImagePath = imagePath;
    else paths.referenceImagePaths = [imagePath];
  }
  return paths;
}
