/*
 * Asks the backend anew on each call which models can extend a picture to a ratio and what one
 * picture costs. The ratio is normalized before the model lists are fetched, and a price is
 * returned only after it has been checked against its model.
 */
import { parseAspectRatio } from '../../shared/aspectRatio.ts';
import type { AiRatioAdaptationModelOption } from '../../shared/records/images.ts';
import type { ManagedImageQuote } from '../../shared/records/models.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import { isPriceOfOnePicture } from '../generation/isPriceOfOnePicture.ts';
import { buildQuoteRequest, listOutpaintModels } from './outpaintRequests.ts';

const maximumRatioTerm = 8192;

/** What the backend offers at this moment: models that can extend a picture, and their prices. */
export class OutpaintOffers {
  readonly #backend: BackendClient;

  constructor(backend: BackendClient) {
    this.#backend = backend;
  }

  async listCompatibleModels(targetAspectRatio: string): Promise<AiRatioAdaptationModelOption[]> {
    const ratio = normalizeAspectRatio(targetAspectRatio);
    // Both lists are needed: if either request fails, the whole listing fails.
    const [cloudModels, domesticModels] = await Promise.all([
      this.#backend.listManagedImageModels(),
      this.#backend.listDomesticImageModels(),
    ]);
    return listOutpaintModels(cloudModels, domesticModels, ratio);
  }

  async requireCompatibleModel(
    wanted: Pick<AiRatioAdaptationModelOption, 'providerId' | 'modelId' | 'targetAspectRatio'>,
  ): Promise<AiRatioAdaptationModelOption> {
    const options = await this.listCompatibleModels(wanted.targetAspectRatio);
    // Found by provider and model alone. The other members are current ones, which is why the
    // service compares them with the quoted option.
    const option = options.find(
      ({ providerId, modelId }) => providerId === wanted.providerId && modelId === wanted.modelId,
    );
    if (!option) throw new Error('所选模型不支持当前比例的单图编辑扩图，请更换模型。');
    return option;
  }

  async fetchPrice(model: AiRatioAdaptationModelOption): Promise<ManagedImageQuote> {
    const quote = await this.#backend.quoteManagedImageJob(buildQuoteRequest(model));
    if (!isPriceOfOnePicture(quote, model)) throw new Error('AI 扩图报价响应无效，请刷新模型后重试。');
    return quote;
  }
}

function normalizeAspectRatio(value: string): string {
  const ratio = parseAspectRatio(value);
  // The larger term decides: 8192:1 passes, 8193:1 is refused.
  if (!ratio || Math.max(...ratio) > maximumRatioTerm) throw new Error('目标比例无效或过于极端。');
  return ratio.join(':');
}
