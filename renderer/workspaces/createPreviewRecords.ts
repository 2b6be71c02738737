/*
 * Turns generation results, imported pictures and gallery items into the flat records that
 * previews, the retouch editor and the comparison work with. Most paths meet in toImagePreview or
 * toVideoPreview. A gallery picture is first looked up among the jobs: if its result turns up, it
 * gets that result's full record with its own title and date laid over it, otherwise a leaner one
 * from the item alone. The list builders join page, history and gallery in that order. Nothing is
 * written to a store; the one shared state is a cache of job indexes, held per list object.
 */
import type { CanvasRepairSource } from '../../shared/records/canvas.ts';
import type {
  GenerationJob,
  ImageGenerationJob,
  ImageGenerationResult,
  VideoGenerationJob,
  VideoGenerationResult,
} from '../../shared/records/generation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import type { GalleryItem } from '../../shared/records/library.ts';
import { toFileUrl } from '../utils/toFileUrl.ts';
import { uiTexts } from '../ui/uiTexts.ts';
import { imageModelDisplayName, pixelSizeLabel, presetName, videoModelDisplayName } from '../works/displayNames.ts';
import { fileNameFromPath } from '../../shared/fileNames.ts';
import { importedImageName, workExportName } from '../works/pictureNames.ts';
import {
  isRequestFieldKnown,
  summarizeImageJobParameters,
  summarizeVideoJobParameters,
} from '../works/jobParameters.ts';
import {
  findImageJobWith,
  findVideoJobWith,
  galleryItemMediaType,
  imageGalleryItems,
  isImageJob,
  isVideoJob,
  lacksPrompts,
} from '../works/jobRecords.ts';
import type { ComparisonLibraryImage, ImagePreviewRecord, VideoPreviewRecord } from '../works/previewRecords.ts';

/** The page's list of jobs has no prompts; results that have just been made have theirs. */
const describePrompt = (
  { promptUsed }: ImageGenerationResult,
  job: ImageGenerationJob | null | undefined,
): Pick<ImagePreviewRecord, 'promptUsed' | 'promptJob'> =>
  !promptUsed && lacksPrompts(job) ? { promptJob: job } : { promptUsed };

/**
 * Works without a job too: jobId is undefined then, and the date comes from the result alone. With
 * a job, an empty date in the result gives way to the job's. A result without dimensions reaches
 * the editor as 0 by 0, the same values that toRepairSource gives for a size still to be found
 * out.
 */
export function toImagePreview(result: ImageGenerationResult, job?: ImageGenerationJob | null): ImagePreviewRecord {
  const { imagePath, presetId, providerId, modelId, dimensions } = result;
  const title = presetName(presetId);
  const model = imageModelDisplayName(providerId, modelId);
  const size = pixelSizeLabel(dimensions);
  return {
    src: toFileUrl(imagePath),
    filePath: imagePath,
    resultId: result.resultId,
    title,
    subtitle: `${uiTexts.usedModel}: ${model} · ${size}`,
    fileName: fileNameFromPath(imagePath, `${presetId}-${modelId}.png`),
    ...describePrompt(result, job),
    modelLabel: model,
    dimensionsLabel: size,
    createdAt: result.createdAt || job?.createdAt,
    warnings: result.warnings,
    parametersLabel: summarizeImageJobParameters(job),
    jobId: job?.id,
    exportOriginalName: workExportName(job, imagePath),
    exportTemplateName: title,
    repairSource: {
      kind: 'standalone',
      imagePath,
      originalPath: imagePath,
      naturalWidth: dimensions?.width ?? 0,
      naturalHeight: dimensions?.height ?? 0,
      title,
      providerId,
      modelId,
      jobId: job?.id,
      presetId,
    },
  };
}

/** An imported picture, before anything was made of it. */
export function createSourcePreview(image: ImportedImage, fallbackName: string): ImagePreviewRecord {
  const { width, height } = image.dimensions;
  const name = importedImageName(image, fallbackName);
  // There is no resultId here, so previewImageKey goes by the file path, and the same file
  // imported twice has one key.
  return {
    src: image.previewDataUrl,
    filePath: image.sourceImagePath,
    title: uiTexts.selectImage,
    subtitle: `${width} x ${height}`,
    fileName: name,
    exportOriginalName: name,
    exportTemplateName: '原图',
  };
}

export function toVideoPreview(result: VideoGenerationResult, job?: VideoGenerationJob | null): VideoPreviewRecord {
  const name = videoModelDisplayName(result.providerId, result.modelId);
  // The poster is the picture that the film started from. Without a job, or for a job with no
  // source picture, posterSrc stays undefined.
  const firstFrame = job?.request.sourceImagePath;
  // Three answers, not two. The check for an unknown field has to come first: a missing
  // enableAudio is falsy and would otherwise be shown as switched off.
  const audioLabel = !isRequestFieldKnown(job, 'enableAudio')
    ? '未记录'
    : job?.request.enableAudio
      ? '已开启'
      : '未开启';
  return {
    src: toFileUrl(result.videoPath),
    filePath: result.videoPath,
    title: name,
    subtitle: name,
    modelLabel: name,
    fileName: fileNameFromPath(result.videoPath, `${result.modelId}.mp4`),
    posterSrc: firstFrame ? toFileUrl(firstFrame) : undefined,
    promptUsed: result.promptUsed,
    createdAt: result.createdAt,
    warnings: result.warnings,
    audioLabel,
    parametersLabel: summarizeVideoJobParameters(job, result),
  };
}

/** A picture shown elsewhere, with what the history knows of how it was made. */
export function addHistoryFacts(record: ImagePreviewRecord, jobs: readonly GenerationJob[]): ImagePreviewRecord {
  const imagePath = record.filePath ?? '';
  const job = findImageJobWith(jobs, { imagePath });
  const result = job?.results.find((candidate) => candidate.imagePath === imagePath);
  // If no job has a result with exactly this path, the caller gets the same object back, not a
  // copy.
  if (!result) return record;
  const { dimensionsLabel, createdAt, parametersLabel } = toImagePreview(result, job);
  // The record is spread last, so history fills in just the keys that the record lacks. A key that
  // is present with the value undefined counts as there and wins over the history's value.
  return { ...describePrompt(result, job), dimensionsLabel, createdAt, parametersLabel, ...record };
}

/** The same for a film, from the previews of all that are known. */
export const addFilmFacts = (record: VideoPreviewRecord, known: readonly VideoPreviewRecord[]): VideoPreviewRecord => ({
  ...known.find(({ filePath }) => filePath === record.filePath),
  ...record,
});

/** By id. Made once for each list: a preview asks for the jobs of thousands of pictures. */
const jobIndexes = new WeakMap<readonly GenerationJob[], ReadonlyMap<string, GenerationJob>>();

/**
 * The index is stored under the list object itself and is not refreshed, so a changed list of jobs
 * must be a new array; pushing into the old one would leave the new job unfound. The WeakMap lets
 * an index go together with its list. If two jobs share an id, the later one wins.
 */
function findJob(jobs: readonly GenerationJob[], id: string): GenerationJob | undefined {
  const index = jobIndexes.get(jobs) ?? new Map(jobs.map((job) => [job.id, job]));
  jobIndexes.set(jobs, index);
  return index.get(id);
}

/** The job and result that a picture of the gallery came from, also from the recycle bin. */
export function findGalleryItemHistoryResult(
  item: GalleryItem,
  jobs: readonly GenerationJob[],
  trashedJobs: readonly GenerationJob[] = [],
): { job: ImageGenerationJob; result: ImageGenerationResult } | undefined {
  if (galleryItemMediaType(item) !== 'image' || !item.jobId) return undefined;
  // Current jobs go before those in the recycle bin. Finding the job is not enough: it must be an
  // image job with a result at exactly this path. If not, the search goes on in the other list.
  for (const list of [jobs, trashedJobs]) {
    const job = findJob(list, item.jobId);
    const result = job && isImageJob(job) && job.results.find(({ imagePath }) => imagePath === item.imagePath);
    if (result) return { job, result };
  }
  return undefined;
}

/**
 * The caller passes the naming function, because pictures and films look up model names
 * differently. If either id is missing, the subtitle is the gallery's label.
 */
function describeGalleryModel(item: GalleryItem, nameModel: (providerId: string, modelId: string) => string): string {
  const { providerId, modelId } = item;
  return providerId && modelId ? `${uiTexts.usedModel}: ${nameModel(providerId, modelId)}` : uiTexts.galleryPage;
}

/** A picture of the gallery for the retouch editor, which finds out its size. */
export function toRepairSource(item: GalleryItem): CanvasRepairSource {
  const { imagePath, title, providerId, modelId, jobId, presetId } = item;
  const picture = { imagePath, originalPath: imagePath, naturalWidth: 0, naturalHeight: 0 };
  return { kind: 'gallery', ...picture, title, providerId, modelId, jobId, presetId };
}

export function galleryItemToPreview(
  item: GalleryItem,
  jobs: readonly GenerationJob[] = [],
  trashedJobs: readonly GenerationJob[] = [],
): ImagePreviewRecord {
  const match = findGalleryItemHistoryResult(item, jobs, trashedJobs);
  const { id, imagePath, title, createdAt, presetId } = item;
  if (match) {
    const record = toImagePreview(match.result, match.job);
    // The item's title and date win unless they are empty. The export name follows the item's
    // title just when it differs from the template's name: for the template "Poster", an item
    // titled "Poster" keeps the job's export name, while one titled "Red shoe" is exported as "Red
    // shoe".
    return {
      ...record,
      galleryItemId: id,
      title: title || record.title,
      createdAt: createdAt || record.createdAt,
      // Works are called after their template there.
      exportOriginalName: title && title !== record.title ? title : record.exportOriginalName,
      repairSource: record.repairSource && { ...record.repairSource, kind: 'gallery' },
    };
  }
  // No result is known, so resultId, prompt and parameters are absent, and previewImageKey falls
  // back to the path.
  return {
    src: toFileUrl(imagePath),
    filePath: imagePath,
    galleryItemId: id,
    title,
    subtitle: describeGalleryModel(item, imageModelDisplayName),
    fileName: fileNameFromPath(imagePath, `${title}.png`),
    createdAt,
    exportOriginalName: title,
    exportTemplateName: presetId ? presetName(presetId) : uiTexts.galleryPage,
    repairSource: toRepairSource(item),
  };
}

/**
 * For a film, the item's imagePath holds the path of the video file. The record has no audio,
 * prompt or parameter facts, which is why listVideoPreviews puts these records last.
 */
export function galleryVideoToPreview(item: GalleryItem): VideoPreviewRecord {
  return {
    src: toFileUrl(item.imagePath),
    filePath: item.imagePath,
    title: item.title,
    subtitle: describeGalleryModel(item, videoModelDisplayName),
    fileName: fileNameFromPath(item.imagePath, `${item.title}.mp4`),
  };
}

/** The videos that a preview browses through: those on the page, the history's, the gallery's; each file once. */
export function listVideoPreviews(
  visibleVideos: readonly VideoGenerationResult[],
  jobs: readonly GenerationJob[],
  galleryItems: readonly GalleryItem[],
): VideoPreviewRecord[] {
  // The order decides which record stays, since the first one for a file is kept. A film found on
  // the page, in a job and in the gallery is listed once, with the page's record.
  return keepEachVideoOnce([
    ...visibleVideos.map((result) => toVideoPreview(result, findVideoJobWith(jobs, result))),
    ...jobs.filter(isVideoJob).flatMap((job) => job.results.map((result) => toVideoPreview(result, job))),
    ...galleryItems.filter((item) => galleryItemMediaType(item) === 'video').map(galleryVideoToPreview),
  ]);
}

export function keepEachVideoOnce(records: readonly VideoPreviewRecord[]): VideoPreviewRecord[] {
  const seen = new Set<string>();
  return records.filter(({ filePath, src }) => {
    const file = filePath || src;
    // Set.add returns the set, which is truthy, so the first record of a file is noted and kept in
    // one step.
    return !seen.has(file) && seen.add(file);
  });
}

export function withPreviewFileNames(record: ImagePreviewRecord, fallback: string): ImagePreviewRecord {
  // The title prefers the file path, while fileName prefers the name that the record already has.
  // With a path ending in a.png and the file name b.png, the title is made from the first and
  // fileName from the second.
  const title = fileNameFromPath(record.filePath || record.fileName, fallback);
  return { ...record, title, fileName: fileNameFromPath(record.fileName || record.filePath, title) };
}

/** Tells a picture from all others in the preview's lists. */
export function previewImageKey(record: ImagePreviewRecord): string {
  // A blank id counts as none. The prefixes keep an id from meeting a path with the same text: "
  // r1 " becomes "result:r1", and a record without an id becomes "path:" and its file.
  const resultId = record.resultId?.trim();
  return resultId ? `result:${resultId}` : `path:${record.filePath || record.src}`;
}

export function toLibraryImage(
  record: ImagePreviewRecord,
  source: ComparisonLibraryImage['source'],
  libraryId: string,
  createdAt: string,
): ComparisonLibraryImage {
  return { ...record, libraryId, source, createdAt };
}

/** Every picture that a comparison can take in: what is on the page, the history, the gallery. */
export function buildComparisonLibrary(
  currentResults: readonly ImageGenerationResult[],
  jobs: readonly GenerationJob[],
  galleryItems: readonly GalleryItem[],
  trashedJobs: readonly GenerationJob[] = [],
): ComparisonLibraryImage[] {
  // The index keeps libraryId unique if a file is listed twice. Nothing is merged between the
  // groups, so one picture can appear as current, history and gallery.
  const current = currentResults.map((result, index) =>
    toLibraryImage(
      toImagePreview(result, findImageJobWith(jobs, result)),
      'current',
      `current:${result.imagePath}:${index}`,
      result.createdAt,
    ),
  );
  const history = jobs
    .filter(isImageJob)
    .flatMap((job) =>
      job.results.map((result, index) =>
        toLibraryImage(
          toImagePreview(result, job),
          'history',
          `history:${job.id}:${result.imagePath}:${index}`,
          result.createdAt || job.createdAt,
        ),
      ),
    );
  // An unreadable date parses to NaN, which would break the sorting; as 0 it counts as 1970 and
  // goes to the end.
  const newestFirst = (a: ComparisonLibraryImage, b: ComparisonLibraryImage): number =>
    (Date.parse(b.createdAt) || 0) - (Date.parse(a.createdAt) || 0);
  const gallery = imageGalleryItems(galleryItems).map((item) =>
    toLibraryImage(galleryItemToPreview(item, jobs, trashedJobs), 'gallery', `gallery:${item.id}`, item.createdAt),
  );
  // Just the history is sorted, across all its jobs; the page's results and the gallery keep the
  // order they came in.
  return [...current, ...history.toSorted(newestFirst), ...gallery];
}
