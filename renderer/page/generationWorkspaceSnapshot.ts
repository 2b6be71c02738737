import type { ImageGenerationCapability } from '../../shared/domesticImageModels.ts';
import { isPlainObject } from '../../shared/isPlainObject.ts';
import type {
  ImageGenerationResult,
  ImageGenerationJob,
  VideoGenerationJob,
  VideoGenerationResult,
} from '../../shared/records/generation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import type { ImageQuality } from '../../shared/records/models.ts';
import { clampOutputCount, pickActiveImagePath } from '../works/workspaceValues.ts';
import type { ImageQueueItem, RatioAdaptationMode, VideoQueueItem } from '../works/queueRecords.ts';
import type { AppState, FailureEntry, ImageWorkspace, VideoWorkspace } from './AppState.ts';

/** What a user has set up on the two generation pages, as it is kept between starts. */
export interface GenerationWorkspaceSnapshot {
  version: 1;
  savedAt: string;
  image: {
    providerId: string;
    modelId: string;
    selectedPresets: string[];
    prompt: string;
    aspectRatio: string;
    quality: ImageQuality;
    domesticSizePresetId: string;
    outputCount: number;
    generationCapability: ImageGenerationCapability;
    importedImages: ImportedImage[];
    activeImagePath: string | null;
    referenceImages: ImportedImage[];
    ratioAdaptationMode: RatioAdaptationMode;
    ratioAdaptedImages: Record<string, ImportedImage>;
    activeJob: ImageGenerationJob | null;
    sessionResults: ImageGenerationResult[];
    sessionFailures: FailureEntry[];
    dismissedResultPaths: string[];
    dismissedErrorKeys: string[];
    queue: ImageQueueItem[];
  };
  video: {
    providerId: string;
    modelId: string;
    prompt: string;
    selectedPresetId: string;
    aspectRatio: string;
    durationSeconds: number;
    resolution: string;
    enableAudio: boolean;
    importedImages: ImportedImage[];
    activeImagePath: string | null;
    activeJob: VideoGenerationJob | null;
    sessionResults: VideoGenerationResult[];
    dismissedResultPaths: string[];
    queue: VideoQueueItem[];
  };
}

type ToFileUrl = (path: string) => string;

const interruptedMessage = '软件关闭时本项仍在运行；请先在历史作品确认最终结果，再决定是否重试。';
/** Older results stay in the history; without a bound the record would outgrow what can be saved. */
const storedResults = 300;
const storedFailures = 100;

const keepKnown = (dismissed: ReadonlySet<string>, keys: readonly string[]): string[] => {
  const known = new Set(keys);
  return [...dismissed].filter((key) => known.has(key));
};

export function buildGenerationWorkspaceSnapshot(state: AppState): GenerationWorkspaceSnapshot {
  const results = state.imageResults.slice(0, storedResults);
  const failures = state.imageFailures.slice(0, storedFailures);
  const videos = state.videoResults.slice(0, storedResults);
  return {
    version: 1,
    savedAt: new Date().toISOString(),
    image: {
      providerId: state.imageProviderId,
      modelId: state.imageModelId,
      selectedPresets: [...state.imagePresetIds],
      prompt: state.imagePrompt,
      aspectRatio: state.imageAspectRatio,
      quality: state.imageQuality,
      domesticSizePresetId: state.imageSizePresetId,
      outputCount: state.imageOutputCount,
      generationCapability: state.imageCapability,
      importedImages: [...state.importedImages],
      activeImagePath: state.activeImagePath,
      referenceImages: [...state.referenceImages],
      ratioAdaptationMode: state.ratioAdaptationMode,
      ratioAdaptedImages: { ...state.ratioAdaptedImages },
      activeJob: state.activeImageJob,
      sessionResults: results,
      sessionFailures: failures,
      dismissedResultPaths: keepKnown(
        state.dismissedImagePaths,
        results.map(({ imagePath }) => imagePath),
      ),
      dismissedErrorKeys: keepKnown(
        state.dismissedFailureKeys,
        failures.map(({ key }) => key),
      ),
      queue: [...state.imageQueue],
    },
    video: {
      providerId: state.videoProviderId,
      modelId: state.videoModelId,
      prompt: state.videoPrompt,
      selectedPresetId: state.videoPresetId,
      aspectRatio: state.videoAspectRatio,
      durationSeconds: state.videoDurationSeconds,
      resolution: state.videoResolution,
      enableAudio: state.videoAudio,
      importedImages: [...state.firstFrames],
      activeImagePath: state.activeFirstFramePath,
      activeJob: state.activeVideoJob,
      sessionResults: videos,
      dismissedResultPaths: keepKnown(
        state.dismissedVideoPaths,
        videos.map(({ videoPath }) => videoPath),
      ),
      queue: [...state.videoQueue],
    },
  };
}

/** The page's state for a snapshot. What a record lacks stays on the page as it is. */
export function applyGenerationWorkspaceSnapshot({ image, video }: GenerationWorkspaceSnapshot): Partial<AppState> {
  const workspace: ImageWorkspace & VideoWorkspace = {
    imageProviderId: image.providerId,
    imageModelId: image.modelId,
    imagePresetIds: image.selectedPresets.length > 0 ? image.selectedPresets : ['custom'],
    imagePrompt: image.prompt,
    imageAspectRatio: image.aspectRatio,
    imageQuality: image.quality,
    imageSizePresetId: image.domesticSizePresetId,
    imageOutputCount: clampOutputCount(image.outputCount),
    imageCapability: image.generationCapability,
    importedImages: image.importedImages,
    activeImagePath: pickActiveImagePath(image.activeImagePath, image.importedImages),
    referenceImages: image.referenceImages,
    ratioAdaptationMode: image.ratioAdaptationMode,
    ratioAdaptedImages: image.ratioAdaptedImages,
    activeImageJob: image.activeJob,
    imageResults: image.sessionResults,
    imageFailures: image.sessionFailures,
    dismissedImagePaths: new Set(image.dismissedResultPaths),
    dismissedFailureKeys: new Set(image.dismissedErrorKeys),
    imageQueue: image.queue,

    videoProviderId: video.providerId,
    videoModelId: video.modelId,
    videoPrompt: video.prompt,
    videoPresetId: video.selectedPresetId,
    videoAspectRatio: video.aspectRatio,
    videoDurationSeconds: video.durationSeconds,
    videoResolution: video.resolution,
    videoAudio: video.enableAudio,
    firstFrames: video.importedImages,
    activeFirstFramePath: pickActiveImagePath(video.activeImagePath, video.importedImages),
    activeVideoJob: video.activeJob,
    videoResults: video.sessionResults,
    dismissedVideoPaths: new Set(video.dismissedResultPaths),
    videoQueue: video.queue,
  };
  return Object.fromEntries(Object.entries(workspace).filter(([, value]) => value !== undefined));
}

/** Changes every picture record inside a snapshot; nothing else. */
function mapImages(
  { image, video, ...rest }: GenerationWorkspaceSnapshot,
  change: (image: ImportedImage) => ImportedImage,
): GenerationWorkspaceSnapshot {
  const changeSource = <Snapshot extends { sourceImage: ImportedImage | null }>(snapshot: Snapshot): Snapshot => ({
    ...snapshot,
    sourceImage: snapshot.sourceImage && change(snapshot.sourceImage),
  });
  return {
    ...rest,
    image: {
      ...image,
      importedImages: image.importedImages.map(change),
      referenceImages: image.referenceImages.map(change),
      ratioAdaptedImages: Object.fromEntries(
        Object.entries(image.ratioAdaptedImages).map(([key, adapted]) => [key, change(adapted)]),
      ),
      queue: image.queue.map((item) => ({
        ...item,
        snapshot: { ...changeSource(item.snapshot), referenceImages: item.snapshot.referenceImages.map(change) },
      })),
    },
    video: {
      ...video,
      importedImages: video.importedImages.map(change),
      queue: video.queue.map((item) => ({ ...item, snapshot: changeSource(item.snapshot) })),
    },
  };
}

/** Previews are made anew from the files; as texts they would fill the record. */
export function stripWorkspacePreviews(snapshot: GenerationWorkspaceSnapshot): GenerationWorkspaceSnapshot {
  return mapImages(snapshot, (image) => ({ ...image, previewDataUrl: '' }));
}

const listOf = <Item>(value: readonly Item[] | undefined): Item[] => (Array.isArray(value) ? [...value] : []);

function settleItem<Item extends ImageQueueItem | VideoQueueItem>(item: Item): Item {
  const { status, completedAt, errorMessage, resultCount } = item;
  if (status === 'running') return { ...item, status: 'failed', errorMessage: interruptedMessage };
  if (status !== 'draft' || !(completedAt || errorMessage)) return item;
  // It had ended, and was only open for adjusting: as a draft it would be ordered again with the others.
  return { ...item, status: errorMessage ? 'failed' : resultCount ? 'completed' : 'canceled' };
}

/** Makes a stored snapshot fit for the page: lists are lists, previews show, and nothing claims to be running. */
export function reviveGenerationWorkspace(
  snapshot: GenerationWorkspaceSnapshot,
  toFileUrl: ToFileUrl,
): GenerationWorkspaceSnapshot {
  const { image, video } = snapshot;
  const complete: GenerationWorkspaceSnapshot = {
    ...snapshot,
    image: {
      ...image,
      selectedPresets: listOf(image.selectedPresets),
      importedImages: listOf(image.importedImages),
      referenceImages: listOf(image.referenceImages),
      ratioAdaptedImages: image.ratioAdaptedImages ?? {},
      sessionResults: listOf(image.sessionResults),
      sessionFailures: listOf(image.sessionFailures),
      dismissedResultPaths: listOf(image.dismissedResultPaths),
      dismissedErrorKeys: listOf(image.dismissedErrorKeys),
      queue: listOf(image.queue).map(({ snapshot: frozen, ...item }) =>
        settleItem({ ...item, snapshot: { ...frozen, referenceImages: listOf(frozen.referenceImages) } }),
      ),
    },
    video: {
      ...video,
      importedImages: listOf(video.importedImages),
      sessionResults: listOf(video.sessionResults),
      dismissedResultPaths: listOf(video.dismissedResultPaths),
      queue: listOf(video.queue).map(({ requestId: _requestId, ...item }) => settleItem(item)),
    },
  };
  return mapImages(complete, (picture) =>
    picture.sourceImagePath ? { ...picture, previewDataUrl: toFileUrl(picture.sourceImagePath) } : picture,
  );
}

/** Records are never changed in place, and nearly all are the same at the next save: each is written once. */
const writtenRecords = new WeakMap<object, string>();

function writeRecord(record: unknown): string {
  if (typeof record !== 'object' || record === null) return JSON.stringify(record) ?? 'null';
  const text = writtenRecords.get(record) ?? JSON.stringify(record);
  writtenRecords.set(record, text);
  return text;
}

/** The text of a snapshot in its pieces: a record that has not changed is the very same piece at the next save. */
export function writeGenerationWorkspace(snapshot: GenerationWorkspaceSnapshot): string[] {
  const pieces: string[] = [];
  const writeFields = (fields: object, write: (value: unknown) => void): void => {
    pieces.push('{');
    Object.entries(fields)
      .filter(([, value]) => value !== undefined)
      .forEach(([name, value], index) => {
        pieces.push(`${index ? ',' : ''}${JSON.stringify(name)}:`);
        write(value);
      });
    pieces.push('}');
  };
  const writeValue = (value: unknown): void => {
    if (!Array.isArray(value)) return void pieces.push(writeRecord(value));
    pieces.push('[');
    value.forEach((record, index) => pieces.push(index ? ',' : '', writeRecord(record)));
    pieces.push(']');
  };
  writeFields(stripWorkspacePreviews(snapshot), (part) =>
    isPlainObject(part) ? writeFields(part, writeValue) : writeValue(part),
  );
  return pieces;
}

export function serializeGenerationWorkspace(snapshot: GenerationWorkspaceSnapshot): string {
  return writeGenerationWorkspace(snapshot).join('');
}

export function parseGenerationWorkspace(
  text: string | null,
  toFileUrl: ToFileUrl,
): GenerationWorkspaceSnapshot | undefined {
  try {
    const snapshot = JSON.parse(text ?? 'null') as GenerationWorkspaceSnapshot | null;
    if (snapshot?.version !== 1 || !snapshot.image || !snapshot.video) return undefined;
    return reviveGenerationWorkspace(snapshot, toFileUrl);
  } catch {
    return undefined;
  }
}

export function legacyWorkspaceSnapshotKey(userId: string): string {
  return `lensmora.generationWorkspace.v1:${encodeURIComponent(userId)}`;
}

/** The emergency copy in the page's own storage. */
export function readLegacyWorkspaceSnapshot(
  userId: string,
  toFileUrl: ToFileUrl,
): GenerationWorkspaceSnapshot | undefined {
  try {
    return parseGenerationWorkspace(localStorage.getItem(legacyWorkspaceSnapshotKey(userId)), toFileUrl);
  } catch {
    return undefined;
  }
}

export function writeLegacyWorkspaceSnapshot(userId: string, snapshot: GenerationWorkspaceSnapshot): boolean {
  try {
    localStorage.setItem(legacyWorkspaceSnapshotKey(userId), serializeGenerationWorkspace(snapshot));
    return true;
  } catch {
    return false;
  }
}

export function removeLegacyWorkspaceSnapshot(userId: string): void {
  try {
    localStorage.removeItem(legacyWorkspaceSnapshotKey(userId));
  } catch {
    // What cannot be reached cannot mislead either.
  }
}
