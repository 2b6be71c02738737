/*
 * Translates between the page's flat state and the nested record that is kept for a user. Building
 * cuts long lists, drops dismissals that no longer match anything and turns sets into arrays;
 * applying turns them back and yields a partial state for the store. The two directions name many
 * values differently, such as firstFrames and video.importedImages, so a value added to one must
 * be added to the other or it is lost between starts.
 */
import type { ImageGenerationCapability } from '../../shared/domesticImageModels.ts';
import type {
  ImageGenerationResult,
  ImageGenerationJob,
  VideoGenerationJob,
  VideoGenerationResult,
} from '../../shared/records/generation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import type { ImageQuality } from '../../shared/records/models.ts';
import { isEdited, listFailedVideoJobs } from '../works/generationQueue.ts';
import { jobErrorKey } from '../works/jobRecords.ts';
import { clampOutputCount, pickActiveImagePath } from '../works/workspaceValues.ts';
import type { ImageQueueItem, RatioAdaptationMode, VideoQueueItem } from '../works/queueRecords.ts';
import type { AppState, FailureEntry, ImageWorkspace, VideoWorkspace } from './AppState.ts';

/** What a user has set up on the two generation pages, as it is kept between starts. */
export interface GenerationWorkspaceSnapshot {
  version: 1;
  /**
   * ISO text in UTC. The keeper compares two of these as strings to choose between the library's
   * record and the local copy, which works because this form sorts by time; another format would
   * break that choice.
   */
  savedAt: string;
  image: {
    providerId: string;
    modelId: string;
    /**
     * An empty list comes back as ['custom'] when the record is applied.
     */
    selectedPresets: string[];
    prompt: string;
    aspectRatio: string;
    quality: ImageQuality;
    domesticSizePresetId: string;
    /**
     * Written as it stands and limited only when it is applied.
     */
    outputCount: number;
    generationCapability: ImageGenerationCapability;
    importedImages: ImportedImage[];
    /**
     * On applying, null stays null while the queue has an edited entry; otherwise
     * pickActiveImagePath settles the choice from importedImages.
     */
    activeImagePath: string | null;
    referenceImages: ImportedImage[];
    ratioAdaptationMode: RatioAdaptationMode;
    /**
     * When the keeper loads a record, entries already on the page win over these for the same key.
     */
    ratioAdaptedImages: Record<string, ImportedImage>;
    activeJob: ImageGenerationJob | null;
    sessionResults: ImageGenerationResult[];
    sessionFailures: FailureEntry[];
    /**
     * A Set in the state, but an array here, as JSON text can't carry the members of a set.
     */
    dismissedResultPaths: string[];
    /**
     * Also holds the keys of failed video jobs, because the state has one set of dismissed
     * failures for both pages.
     */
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
    /**
     * The state's firstFrames.
     */
    importedImages: ImportedImage[];
    activeImagePath: string | null;
    activeJob: VideoGenerationJob | null;
    sessionResults: VideoGenerationResult[];
    dismissedResultPaths: string[];
    queue: VideoQueueItem[];
  };
}

/** Older results stay in the history; without a bound the record would outgrow what can be saved. */
const storedResults = 300;
/**
 * The cut keeps the front of each list, so the order in the state decides which entries go.
 */
const storedFailures = 100;

const keepKnown = (dismissed: ReadonlySet<string>, keys: readonly string[]): string[] => {
  // Dismissed a, b and c with the keys b, c and d leave b and c. Without this, marks for entries
  // long gone would pile up in the record.
  const known = new Set(keys);
  return [...dismissed].filter((key) => known.has(key));
};

export function buildGenerationWorkspaceSnapshot(state: AppState): GenerationWorkspaceSnapshot {
  // The lists are cut before the dismissals are filtered: a dismissed result at place 301 leaves
  // the record together with its mark.
  const results = state.imageResults.slice(0, storedResults);
  const failures = state.imageFailures.slice(0, storedFailures);
  const videos = state.videoResults.slice(0, storedResults);
  // The time is new at each call, even for an unchanged state; describeWorkspaceChange leaves the
  // opening pieces out of its comparison, so this alone doesn't cause a save. Arrays are copied
  // one level deep, and their items are still those of the state. Failed video jobs add their keys
  // to the known failures, or their dismissals would be filtered out here.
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
      dismissedErrorKeys: keepKnown(state.dismissedFailureKeys, [
        ...failures.map(({ key }) => key),
        ...listFailedVideoJobs(state).map((job) => jobErrorKey(job, 0)),
      ]),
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

/** An open entry whose photo was taken off has none at the next start either. */
const readChosenPath = ({ activeImagePath, importedImages, queue }: GenerationWorkspaceSnapshot['image' | 'video']) =>
  activeImagePath === null && queue.some(isEdited) ? null : pickActiveImagePath(activeImagePath, importedImages);

/** The page's state for a snapshot. What a record lacks stays on the page as it is. */
export function applyGenerationWorkspaceSnapshot({ image, video }: GenerationWorkspaceSnapshot): Partial<AppState> {
  // The declared type makes the compiler ask for each field of both workspaces, so a new one can't
  // be forgotten here. The lists of presets must be present, since its length is read before the
  // undefined values are dropped.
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
    activeImagePath: readChosenPath(image),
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
    activeFirstFramePath: readChosenPath(video),
    activeVideoJob: video.activeJob,
    videoResults: video.sessionResults,
    dismissedVideoPaths: new Set(video.dismissedResultPaths),
    videoQueue: video.queue,
  };
  // Keys with undefined are removed because spreading them into the store would overwrite the
  // page's values: a record without a video resolution leaves the current one in place. Null
  // passes through, so an activeJob of null does clear the job on the page.
  return Object.fromEntries(Object.entries(workspace).filter(([, value]) => value !== undefined));
}
