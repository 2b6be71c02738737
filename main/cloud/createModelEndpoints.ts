/*
 * Fetches the catalogues of image and video models and the price quotes for jobs. Each call makes
 * one request and shapes the answer with the readers declared at the top; nothing is remembered
 * between calls. The image catalogue is read in two ways: the managed list is adapted to what its
 * version can express, while the domestic list asks for catalogue version 3 and chooses between
 * two members of the answer.
 */
import { TOVIRA_CLOUD_IMAGE_MODEL_IDS } from '../../shared/imageModelChoices.ts';
import type { DomesticImageModelDefinition, ImageSizePreset } from '../../shared/domesticImageModels.ts';
import { normalizeManagedImageModelForSoftware } from '../../shared/normalizeManagedImageModelForSoftware.ts';
import type {
  DomesticImageQuoteRequest,
  ImageQuality,
  ManagedImageModel,
  ManagedImageQuote,
  ManagedImageQuoteRequest,
  ManagedVideoModel,
  ManagedVideoQuote,
  VideoQuoteRequest,
} from '../../shared/records/models.ts';
import {
  each,
  listOf,
  name,
  number,
  oneOf,
  or,
  partOf,
  plain,
  plainMembers,
  type Reader,
  record,
  text,
} from '../../shared/node/recordReaders.ts';
import { readAnswer } from './readAnswer.ts';
import type { BackendSession } from './session/BackendSession.ts';
import { normalizeManagedVideoModel } from './normalizeManagedVideoModel.ts';

interface Catalogue<Entry> {
  items: Entry[];
}

/** Older servers leave it out. */
type SentImageModel = Omit<ManagedImageModel, 'supportsReferenceImage'> & { supportsReferenceImage?: boolean };

/** One without a list is empty. */
const catalogue = <Entry>(entry: Reader<Entry>) => record<Catalogue<Entry>>({ items: or(listOf(entry), []) });

const texts = listOf(text);
/**
 * Shared by the managed and the domestic reader, so a change here affects both lists.
 */
const modes = { aspectRatios: texts, capabilities: texts, nativeCapabilities: texts };
const qualities = listOf(oneOf<ImageQuality>(['standard', 'high', 'ultra']));
/**
 * The fallbacks spare later code a check: a model without qualities, prices or formats comes out
 * with an empty list or object in their place.
 */
const imageModel = record<SentImageModel>(
  { modelId: name, qualities: or(qualities, []), pointsByQuality: or(plainMembers, {}), outputFormats: or(texts, []) },
  {
    ...each(plain, 'providerId displayName defaultQuality defaultCapability defaultAspectRatio pricingVersion'),
    ...modes,
  },
);
const domesticImageModels = listOf(
  partOf<DomesticImageModelDefinition>({
    ...each(plain, 'id provider name apiModelId description disabledReason seriesGenerationStrategy pricingVersion'),
    ...each(plainMembers, 'defaultParams limits verification pointsBySize'),
    ...modes,
    recommendedScenes: texts,
    tags: texts,
    generatedFormats: texts,
    sizePresets: listOf(record<ImageSizePreset>({ id: name }, { label: text, upstreamValue: plain })),
  }),
);
const imageQuote = record<ManagedImageQuote>({ estimatedPoints: number }, { pricingVersion: text });
const videoQuote = record<ManagedVideoQuote>({ estimatedPoints: number }, { pricingVersion: text });

/** The models on offer and what their work costs. */
export function createModelEndpoints(session: BackendSession) {
  async function listManagedImageModels(): Promise<ManagedImageModel[]> {
    // `capabilitiesVersion` is not among the members that `catalogue` describes, so this relies on
    // the record reader passing undescribed members through. The same holds for the
    // reference-image members read below.
    const answer: Catalogue<SentImageModel> & { capabilitiesVersion?: unknown } = readAnswer(
      await session.request('/api/models/images'),
      catalogue(imageModel),
    );
    // A missing or unreadable version counts as 0: `"2"` gives 2 and is detailed, `"x"` gives 0
    // and is not.
    const catalogCapabilitiesVersion = Number(answer.capabilitiesVersion) || 0;
    const isDetailed = catalogCapabilitiesVersion >= 2;
    return answer.items.map((entry) => {
      // These three have always taken one; older catalogues do not say so.
      const isKnown = (TOVIRA_CLOUD_IMAGE_MODEL_IDS as readonly string[]).includes(entry.modelId);
      // The computed members follow the spread in order to replace what the server sent. For a
      // model outside the known ones, version 1 gives `false` and 0 whatever the entry says;
      // version 2 with `true` and 1 gives `true` and 1. The two members are judged separately, and
      // any count other than 1 gives 0.
      return normalizeManagedImageModelForSoftware({
        ...entry,
        supportsReferenceImage: isKnown || (isDetailed && entry.supportsReferenceImage === true),
        maxReferenceImages: isKnown || (isDetailed && entry.maxReferenceImages === 1) ? 1 : 0,
        catalogCapabilitiesVersion,
      });
    });
  }

  async function listDomesticImageModels(): Promise<DomesticImageModelDefinition[]> {
    const answer = await session.request('/api/models/images?catalogVersion=3');
    // Read without describing any member, because both candidate lists are examined one by one
    // below.
    const { domesticItems, items } = readAnswer(answer, record<Record<string, unknown>>({}));
    // These are the general items, needed only when the answer has no domestic list. They are then
    // narrowed to the two domestic providers.
    const others = domesticImageModels(items) ?? [];
    // `??` falls back only when the reader yields no list at all; a domestic list that was read
    // but is empty still wins.
    return (
      domesticImageModels(domesticItems) ??
      others.filter(({ provider }) => provider === 'volcano' || provider === 'aliyun')
    );
  }

  async function listManagedVideoModels(): Promise<ManagedVideoModel[]> {
    const answer = await session.request('/api/models/videos');
    // The normaliser serves as the entry reader, so video models are converted while the list is
    // read and need no second pass.
    return readAnswer(answer, catalogue(normalizeManagedVideoModel)).items;
  }

  async function quoteManagedImageJob(
    request: ManagedImageQuoteRequest | DomesticImageQuoteRequest,
  ): Promise<ManagedImageQuote> {
    // The request is sent as it stands, whether managed or domestic; one endpoint prices both
    // kinds.
    const answer = await session.request('/api/generation/image-quotes', { method: 'POST', body: request });
    return readAnswer(answer, imageQuote);
  }

  async function quoteManagedVideoJob(request: VideoQuoteRequest): Promise<ManagedVideoQuote> {
    // Asks only for the price, on a path beneath the video jobs.
    const answer = await session.request('/api/generation/video-jobs/quote', { method: 'POST', body: request });
    return readAnswer(answer, videoQuote);
  }

  return {
    listManagedImageModels,
    listDomesticImageModels,
    listManagedVideoModels,
    quoteManagedImageJob,
    quoteManagedVideoJob,
  };
}
