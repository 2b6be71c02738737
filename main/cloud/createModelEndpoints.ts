import { TOVIRA_CLOUD_IMAGE_MODEL_IDS } from '../../shared/imageModelChoices.ts';
import type { DomesticImageModelDefinition } from '../../shared/domesticImageModels.ts';
import { normalizeManagedImageModelForSoftware } from '../../shared/normalizeManagedImageModelForSoftware.ts';
import type {
  DomesticImageQuoteRequest,
  ManagedImageModel,
  ManagedImageQuote,
  ManagedImageQuoteRequest,
  ManagedVideoModel,
  ManagedVideoQuote,
  VideoQuoteRequest,
} from '../../shared/records/models.ts';
import type { BackendSession } from './session/BackendSession.ts';
import { normalizeManagedVideoModel } from './normalizeManagedVideoModel.ts';

interface Catalogue<Entry> {
  items?: Entry[];
}

/** Older servers leave it out. */
type SentImageModel = Omit<ManagedImageModel, 'supportsReferenceImage'> & { supportsReferenceImage?: boolean };

const readItems = <Entry>(items: Entry[] | undefined): Entry[] => (Array.isArray(items) ? items : []);

/** The models on offer and what their work costs. */
export function createModelEndpoints(session: BackendSession) {
  async function listManagedImageModels(): Promise<ManagedImageModel[]> {
    const answer = await session.request<Catalogue<SentImageModel> & { capabilitiesVersion?: unknown }>(
      '/api/models/images',
    );
    const catalogCapabilitiesVersion = Number(answer.capabilitiesVersion) || 0;
    const isDetailed = catalogCapabilitiesVersion >= 2;
    return readItems(answer.items).map((entry) => {
      // These three have always taken one; older catalogues do not say so.
      const isKnown = (TOVIRA_CLOUD_IMAGE_MODEL_IDS as readonly string[]).includes(entry.modelId);
      return normalizeManagedImageModelForSoftware({
        ...entry,
        supportsReferenceImage: isKnown || (isDetailed && entry.supportsReferenceImage === true),
        maxReferenceImages: isKnown || (isDetailed && entry.maxReferenceImages === 1) ? 1 : 0,
        catalogCapabilitiesVersion,
      });
    });
  }

  async function listDomesticImageModels(): Promise<DomesticImageModelDefinition[]> {
    const { domesticItems, items } = await session.request<
      Catalogue<DomesticImageModelDefinition> & { domesticItems?: DomesticImageModelDefinition[] }
    >('/api/models/images?catalogVersion=3');
    if (Array.isArray(domesticItems)) return domesticItems;
    return readItems(items).filter(({ provider }) => provider === 'volcano' || provider === 'aliyun');
  }

  async function listManagedVideoModels(): Promise<ManagedVideoModel[]> {
    const { items } = await session.request<Catalogue<unknown>>('/api/models/videos');
    return readItems(items).flatMap((entry) => normalizeManagedVideoModel(entry) ?? []);
  }

  function quoteManagedImageJob(
    request: ManagedImageQuoteRequest | DomesticImageQuoteRequest,
  ): Promise<ManagedImageQuote> {
    return session.request('/api/generation/image-quotes', { method: 'POST', body: request });
  }

  function quoteManagedVideoJob(request: VideoQuoteRequest): Promise<ManagedVideoQuote> {
    return session.request('/api/generation/video-jobs/quote', { method: 'POST', body: request });
  }

  return {
    listManagedImageModels,
    listDomesticImageModels,
    listManagedVideoModels,
    quoteManagedImageJob,
    quoteManagedVideoJob,
  };
}
