/*
 * Shows the video queue, the confirmation before generating, and the preview of a finished video,
 * depending on what the page state holds. The page state is the one thing they share: each dialog
 * reads its slice through `usePageState` and closes or acts by setting the store or calling
 * `videoGeneration` and `exports`. The queue and the confirmation are mounted only while open, so
 * their selectors cost nothing otherwise, whereas the preview is mounted throughout and decides by
 * itself whether to draw.
 */
import { usePage, usePageState } from '../../page/usePage.ts';
import { buildVideoGenerationRequest, deriveVideoWorkspace } from '../deriveVideoWorkspace.ts';
import { countItems } from '../../works/generationQueue.ts';
import { VideoPreviewDialog } from '../preview/VideoPreviewDialog.tsx';
import { VideoGenerateConfirmDialog } from '../confirmation/VideoGenerateConfirmDialog.tsx';
import { VideoQueueDialog } from '../queue/VideoQueueDialog.tsx';

/** The questions, lists and previews of videos. */
export function VideoWorkspaceDialogs() {
  const isQueueOpen = usePageState((state) => state.isVideoQueueOpen);
  // Selects a boolean rather than the mode, so a change between two modes leaves this value as it
  // is.
  const isConfirmOpen = usePageState((state) => state.videoConfirmMode !== null);
  return (
    <>
      {isQueueOpen && <Queue />}
      {isConfirmOpen && <Confirmation />}
      <Preview />
    </>
  );
}

function Queue() {
  const { store, videoGeneration } = usePage();
  const items = usePageState((state) => state.videoQueue);
  const jobs = usePageState((state) => state.historyJobs);
  const obstacle = usePageState((state) => state.obstacle);
  return (
    <VideoQueueDialog
      items={items}
      jobs={jobs}
      obstacle={obstacle}
      onClose={() => store.set({ isVideoQueueOpen: false })}
      onAddImages={() => void videoGeneration.addVideoQueueDrafts()}
      onAddCurrent={() => videoGeneration.enqueueVideoConfiguration('draft', true)}
      onStartDrafts={videoGeneration.startVideoDrafts}
      onPromptChange={videoGeneration.changeQueueItemPrompt}
      onEdit={videoGeneration.editVideoQueueItem}
      onRemove={videoGeneration.removeVideoQueueItem}
      onRetry={videoGeneration.retryQueueItem}
      onRetryUnpaid={videoGeneration.retryUnpaidItems}
      onTyping={videoGeneration.setTypedItem}
      onClearTerminal={videoGeneration.clearFinishedItems}
    />
  );
}

function Confirmation() {
  const { exports, videoGeneration } = usePage();
  // Gathers everything the dialog shows from one state, so price, frames and request belong
  // together. In batch mode the price counts each first frame: 3 frames at a cost of 20 give 60.
  // Otherwise it is the cost of one video, with the active frame as the sole source image, or an
  // empty list when there is none.
  const props = usePageState((state) => {
    // The state's type allows null here although the parent mounts this only for a mode that is
    // set.
    const mode = state.videoConfirmMode ?? 'single';
    const { activeFrame, modelName, cost, settlementMode, balance } = deriveVideoWorkspace(state);
    const { queued, running } = countItems(state.videoQueue);
    return {
      mode,
      sourceImages: mode === 'batch' ? state.firstFrames : activeFrame ? [activeFrame] : [],
      modelName,
      request: buildVideoGenerationRequest(state),
      estimatedCostPoints: mode === 'batch' ? cost * state.firstFrames.length : cost,
      settlementMode,
      walletBalancePoints: balance,
      queueAheadCount: queued + running,
      defaultExportDir: state.exportFolder,
    };
  });
  return (
    <VideoGenerateConfirmDialog
      {...props}
      onChooseExportFolder={() => void exports.chooseExportFolder()}
      onCancel={videoGeneration.cancelVideoConfirm}
      onConfirm={videoGeneration.confirmVideoGeneration}
    />
  );
}

function Preview() {
  const { store, exports } = usePage();
  const preview = usePageState((state) => state.videoPreview);
  // Must stay below the hooks, since React needs them called in the same order on each render.
  if (!preview) return null;
  return (
    <VideoPreviewDialog
      video={preview.record}
      navigationVideos={preview.records}
      onNavigate={(record) => store.set({ videoPreview: { ...preview, record } })}
      onClose={() => store.set({ videoPreview: null })}
      onExport={(record) => exports.exportVideoResults(record.filePath ? [record.filePath] : [])}
    />
  );
}
