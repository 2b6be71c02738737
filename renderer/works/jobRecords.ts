import type {
  GenerationJob,
  GenerationJobStatus,
  ImageGenerationJob,
  ImageGenerationResult,
  ImageJobWithoutPrompts,
  VideoGenerationJob,
  VideoGenerationResult,
} from '../../shared/records/generation.ts';
import type { GalleryItem } from '../../shared/records/library.ts';

// Small questions about jobs and works that many screens ask. Jobs of older versions carry no media type.

export const jobStatusLabels: Record<GenerationJobStatus, string> = {
  queued: '排队中',
  running: '生成中',
  completed: '已完成',
  partial: '部分完成',
  failed: '失败',
  canceled: '已取消',
};

export const isVideoJob = (job: GenerationJob): job is VideoGenerationJob => job.mediaType === 'video';
export const isImageJob = (job: GenerationJob): job is ImageGenerationJob => !isVideoJob(job);
export const lacksPrompts = (job: GenerationJob | null | undefined): job is ImageJobWithoutPrompts =>
  Boolean(job && 'arePromptsOmitted' in job);
export const galleryItemMediaType = (item: GalleryItem): 'image' | 'video' => item.mediaType ?? 'image';
export const isActiveJob = (job: GenerationJob): boolean => job.status === 'queued' || job.status === 'running';
export const hasActiveJob = (jobs: readonly GenerationJob[]): boolean => jobs.some(isActiveJob);
export const isStoppingJob = (job: GenerationJob): boolean => isActiveJob(job) && Boolean(job.cancelRequestedAt);

export const imageGalleryItems = (items: readonly GalleryItem[]): GalleryItem[] =>
  items.filter((item) => galleryItemMediaType(item) === 'image');

/** All that a job has made, also what the user has put into the bin since. */
export const listMadeWorks = (job: GenerationJob): readonly (ImageGenerationResult | VideoGenerationResult)[] =>
  isVideoJob(job) ? job.results : [...job.results, ...(job.trashedResults ?? []).map(({ result }) => result)];
export const countMadeWorks = (job: GenerationJob): number => listMadeWorks(job).length;

/** What to show after a picture has left the gallery: the one that takes its place, else the last one. */
export function nextGalleryImageAfterRemoval(items: readonly GalleryItem[], removedId: string): GalleryItem | null {
  const images = imageGalleryItems(items);
  const index = images.findIndex((item) => item.id === removedId);
  const remaining = images.filter((item) => item.id !== removedId);
  return remaining[Math.max(0, index)] ?? remaining.at(-1) ?? null;
}

/** The templates that failed in a job, each once. */
export function failedPresetIds(job: GenerationJob | null | undefined): string[] {
  return [...new Set(job?.errors.flatMap(({ presetId }) => (presetId ? [presetId] : [])))];
}

export const jobErrorKey = (job: { id?: string } | null | undefined, index: number): string =>
  `${job?.id ?? 'no-job'}:error:${index}`;

export function findImageJobWith(
  jobs: readonly GenerationJob[],
  { imagePath }: Pick<ImageGenerationResult, 'imagePath'>,
): ImageGenerationJob | undefined {
  return jobs.find(
    (job): job is ImageGenerationJob => isImageJob(job) && job.results.some((result) => result.imagePath === imagePath),
  );
}

export function findVideoJobWith(
  jobs: readonly GenerationJob[],
  { videoPath }: Pick<VideoGenerationResult, 'videoPath'>,
): VideoGenerationJob | undefined {
  return jobs.find(
    (job): job is VideoGenerationJob => isVideoJob(job) && job.results.some((result) => result.videoPath === videoPath),
  );
}

/** The one prompt of the image page from the several notes of an older request. */
export function joinPromptParts(...parts: (string | undefined)[]): string {
  return parts
    .map((part) => part?.trim())
    .filter(Boolean)
    .join('\n\n');
}

const protectedPromptPlaceholder = '提示词由Tovira云端安全处理。';

/** The prompt as it may be shown; undefined for one that the cloud keeps to itself. */
export function visiblePromptText(text: string | undefined): string | undefined {
  const trimmed = text?.trim();
  return trimmed && trimmed !== protectedPromptPlaceholder ? trimmed : undefined;
}
