import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import { findProductPhoto } from '../../../shared/productOrigins.ts';
import type { ImageGenerationJob } from '../../../shared/records/generation.ts';
import type { ImportedImage } from '../../../shared/records/images.ts';
import type { RatioAdaptationMode } from '../../works/queueRecords.ts';
import { ratioAdaptationKey } from '../../works/workspaceValues.ts';

interface WorkSource {
  photo: ImportedImage;
  /** How the photo came to the ratio of the work, if it did. */
  ratioAdaptationMode?: RatioAdaptationMode;
  /** The copy that came of it, by its key: it may have been paid for. */
  adaptedImages?: Record<string, ImportedImage>;
}

/** Copies of what a work was made from. When the photo is gone, its copy in the work's ratio stands in for it. */
export async function importWorkSource(
  bridge: Pick<LensmoraApi, 'importImage'>,
  job: ImageGenerationJob,
  knownImages: readonly ImportedImage[] = [],
): Promise<WorkSource> {
  const { sourceDerivative: derivative, productName: originalName } = job.request;
  const load = async (path: string): Promise<ImportedImage> =>
    knownImages.find(({ sourceImagePath, originalPath }) => [sourceImagePath, originalPath].includes(path)) ?? {
      ...(await bridge.importImage(path)),
      originalName,
    };
  if (!derivative) return { photo: await load(job.sourceImagePath) };
  const sent = await load(job.sourceImagePath).catch(() => undefined);
  const photo = await load(findProductPhoto(job)).catch((error: unknown) => {
    if (sent) return sent;
    throw error;
  });
  const ratioAdaptationMode = derivative.kind === 'ai-outpaint' ? 'ai-outpaint' : 'local-background';
  if (!sent || sent === photo) return { photo, ratioAdaptationMode };
  const { sourceImagePath } = photo;
  const key = ratioAdaptationKey(sourceImagePath, derivative.targetAspectRatio, ratioAdaptationMode);
  const adapted = { ...sent, derivative: { ...derivative, sourceImagePath } };
  return { photo, ratioAdaptationMode, adaptedImages: { [key]: adapted } };
}
