/*
 * Connects the video page to the store and the app's services. A selector turns the app state into
 * the page's values, and the component adds handlers that either write to the store directly or
 * call a service. Results and failures are hidden by adding their paths or keys to sets in the
 * store, which leaves the records themselves in place. Only the drag highlight is local state.
 */
import { useState } from 'react';
import type { ImportedImage } from '../../../shared/records/images.ts';
import type { VideoGenerationJob, VideoGenerationResult } from '../../../shared/records/generation.ts';
import type { AppState } from '../../page/AppState.ts';
import { useGalleryPaths, usePage, usePageState } from '../../page/usePage.ts';
import { createSourcePreview, listVideoPreviews, toVideoPreview } from '../createPreviewRecords.ts';
import {
  deriveVideoWorkspace,
  listVisibleVideoFailures,
  listVisibleVideos,
  videoBlockReason,
} from '../deriveVideoWorkspace.ts';
import { countWaitingItems, hasActiveItems, isEdited } from '../../works/generationQueue.ts';
import { findVideoJobWith, jobErrorKey } from '../../works/jobRecords.ts';
import { listVideoWorkflowSteps } from './listVideoWorkflowSteps.ts';
import { VideoGenerationPage } from './VideoGenerationPage.tsx';

/** Joins the video page to the state of the app. */
export function VideoGenerationScreen() {
  const { store, navigation, session, imageInputs, videoGeneration, exports, gallery, deletion } = usePage();
  // The keys of this object are the page's prop names, so it can be spread into the page as it is.
  const shown = usePageState(readVideoPage);
  const galleryPaths = useGalleryPaths();
  const historyJobs = usePageState((state) => state.historyJobs);
  // The active job is put ahead of the history, so that a result can be traced to its job in
  // either place.
  const jobs = shown.job ? [shown.job, ...historyJobs] : historyJobs;
  const [isDropTarget, setDropTarget] = useState(false);
  const resolveJob = (result: VideoGenerationResult) => findVideoJobWith(jobs, result);
  // A source picture is previewed alone: the list to page through holds just this one record.
  const previewImage = (image: ImportedImage): void => {
    const record = createSourcePreview(image, 'source-video-product.png');
    store.set({ imagePreview: { record, records: [record] } });
  };
  // The list is read from the store at the moment of the click, so it holds the videos visible
  // then. Hidden ones are left out of the preview too.
  const previewVideo = (result: VideoGenerationResult): void => {
    const state = store.get();
    const records = listVideoPreviews(listVisibleVideos(state), jobs, state.galleryItems);
    store.set({ videoPreview: { record: toVideoPreview(result, resolveJob(result)), records } });
  };
  // A new set is built instead of adding to the old one, so the store gets a changed value and the
  // earlier state stays as it was. Paths that are already hidden merge without harm.
  const hide = (results: readonly VideoGenerationResult[]): void =>
    store.set(({ dismissedVideoPaths }) => ({
      dismissedVideoPaths: new Set([...dismissedVideoPaths, ...results.map(({ videoPath }) => videoPath)]),
    }));
  // The key is taken at error index 0, so a job adds one key however many errors it has. A job
  // with three errors is put away by a single entry.
  const hideFailures = (failedJobs: readonly VideoGenerationJob[]): void =>
    store.set(({ dismissedFailureKeys }) => ({
      dismissedFailureKeys: new Set([...dismissedFailureKeys, ...failedJobs.map((job) => jobErrorKey(job, 0))]),
    }));
  // Handlers marked with `void` start work that isn't waited for here; its outcome reaches the
  // page through the state.
  return (
    <VideoGenerationPage
      {...shown}
      galleryPaths={galleryPaths}
      dragActive={isDropTarget}
      onSelectImage={() => void imageInputs.selectAndImportImages('video')}
      onSelectImagePath={(activeFirstFramePath) => store.set({ activeFirstFramePath })}
      onPreviewImage={previewImage}
      onDeleteImage={(path) => imageInputs.removeImportedImage(path, 'video')}
      onClearImages={() => imageInputs.clearImportedImages('video')}
      onDragActiveChange={setDropTarget}
      onDropFiles={(files) => void imageInputs.importDroppedImages(files, 'video')}
      onModelSelect={videoGeneration.selectVideoModel}
      onPromptChange={videoGeneration.setVideoPrompt}
      onOpenPromptGenerator={session.openPromptGenerator}
      onPresetSelect={videoGeneration.selectVideoTemplate}
      onAspectRatioChange={(videoAspectRatio) => store.set({ videoAspectRatio })}
      onDurationChange={videoGeneration.setVideoDuration}
      onResolutionChange={(videoResolution) => store.set({ videoResolution })}
      onEnableAudioChange={(videoAudio) => store.set({ videoAudio })}
      onInvalidInput={(message) => {
        // The button that starts passes on why it refuses; by now the cloud may see that otherwise.
        if (message === shown.generationBlockMessage) videoGeneration.requestVideoGeneration();
        else videoGeneration.showVideoBlockReason(message);
      }}
      onLayoutChange={(layout) => navigation.setWorkspaceLayout('video', layout)}
      onGenerate={videoGeneration.requestVideoGeneration}
      onBatchPrepare={videoGeneration.requestVideoBatch}
      onOpenQueue={() => store.set({ isVideoQueueOpen: true })}
      onCancelQueueEdit={videoGeneration.cancelVideoQueueEdit}
      onSaveQueueEdit={() => videoGeneration.enqueueVideoConfiguration('draft')}
      onCancel={() => void videoGeneration.cancelVideoGeneration()}
      onAddToGallery={(result) => void gallery.addVideoResultToGallery(result, resolveJob(result)?.id)}
      onPreviewVideo={previewVideo}
      onExport={(videoPath) => void exports.exportVideoResults([videoPath])}
      onExportAll={() => void exports.exportSessionVideos()}
      onClearResults={() => {
        // This takes all results from the store, not just the visible ones; those hidden before
        // are simply in the set already.
        hide(store.get().videoResults);
        // Failures have to be hidden along with the videos, or their panels would stay behind in a
        // cleared pane.
        hideFailures(shown.failedJobs);
      }}
      onDismiss={(result) => hide([result])}
      onDismissFailure={(job) => hideFailures([job])}
      onDelete={(result) => deletion.requestVideoDeletion(result, resolveJob(result)?.id)}
      resolveJob={resolveJob}
    />
  );
}

/**
 * Kept outside the component because it needs nothing but the state. Whatever depends on handlers
 * or on the drag is added where the result is spread.
 */
function readVideoPage(state: AppState) {
  const facts = deriveVideoWorkspace(state);
  // There may be no model. The ids then fall back to the stored choice, the duration and
  // resolution lists are empty, and audio mode 'none' takes the sound checkbox away.
  const { model } = facts;
  // An unclear first frame is passed on as null, and the cost counts only once the quote has a
  // value. Activity covers both a running generation and active queue items, whereas isGenerating,
  // which shows the cancel button, covers the first alone. An obstacle is passed on only while the
  // queue has active items.
  return {
    activeImage: facts.isFrameUnclear ? null : facts.activeFrame,
    importedImages: state.firstFrames,
    providerId: model?.providerId ?? state.videoProviderId,
    modelId: model?.modelId ?? state.videoModelId,
    modelOptions: facts.modelOptions,
    aspectRatioOptions: facts.aspectRatioOptions,
    durationOptions: model?.durations ?? [],
    resolutionOptions: model?.resolutions ?? [],
    prompt: state.videoPrompt,
    aspectRatio: facts.aspectRatio,
    durationSeconds: facts.durationSeconds,
    resolution: state.videoResolution,
    audioMode: model?.audioMode ?? 'none',
    enableAudio: state.videoAudio,
    selectedPresetId: state.videoPresetId,
    settlementMode: facts.settlementMode,
    estimatedCost: state.videoQuote.value && facts.cost,
    wallet: state.wallet,
    setupWarning: facts.setupWarning,
    canGenerate: facts.canGenerate,
    canBatchGenerate: facts.canBatchGenerate,
    generationBlockMessage: videoBlockReason(state),
    workflowSteps: listVideoWorkflowSteps(state),
    progress: state.videoProgress,
    job: state.activeVideoJob,
    failedJobs: listVisibleVideoFailures(state),
    results: listVisibleVideos(state),
    layout: state.videoLayout,
    isGenerating: state.isGeneratingVideo,
    generationActivityActive: state.isGeneratingVideo || hasActiveItems(state.videoQueue),
    obstacle: hasActiveItems(state.videoQueue) ? state.obstacle : null,
    queueCount: countWaitingItems(state.videoQueue),
    editingQueueItem: state.videoQueue.some(isEdited),
    isExporting: state.exportPhase === 'running',
  };
}
