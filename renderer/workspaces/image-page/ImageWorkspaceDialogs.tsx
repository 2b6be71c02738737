/*
 * Mounts up to three dialogs over the image page, each while its own part of the page state asks
 * for it. The outer component reads just the conditions, so the larger selections and the wiring
 * of a dialog run only while that dialog is mounted. The inner components gather their props from
 * the page state and the derived workspace facts and pass the answers on to the page's
 * controllers. A dialog goes away once the state no longer meets its condition. The conditions are
 * independent of each other, so more than one dialog can be mounted at a time.
 */
import { usePage, usePageState } from '../../page/usePage.ts';
import { findImageObstacle } from '../deriveImageWorkspace.ts';
import { useImageWorkspace } from '../useImageWorkspace.ts';
import { AiRatioConfirmDialog } from '../ratio-adaptation/AiRatioConfirmDialog.tsx';
import { GenerateConfirmDialog } from '../confirmation/GenerateConfirmDialog.tsx';
import { ImageQueueDialog } from '../queue/ImageQueueDialog.tsx';

/** The questions and lists that the image page opens. */
export function ImageWorkspaceDialogs() {
  const isQueueOpen = usePageState((state) => state.isImageQueueOpen);
  // The flag alone is not enough: without a quote there would be nothing to ask about, so the
  // dialog waits until both are there.
  const isOutpaintOpen = usePageState((state) => state.isOutpaintConfirmOpen && state.outpaintQuote !== null);
  const isConfirmOpen = usePageState((state) => state.imageConfirmMode !== null);
  return (
    <>
      {isQueueOpen && <Queue />}
      {isOutpaintOpen && <OutpaintConfirmation />}
      {isConfirmOpen && <GenerationConfirmation />}
    </>
  );
}

function Queue() {
  const { store, imageGeneration } = usePage();
  const items = usePageState((state) => state.imageQueue);
  const jobs = usePageState((state) => state.historyJobs);
  const obstacle = usePageState(findImageObstacle);
  const canAddTextTask = useImageWorkspace((facts) => facts.isCapabilityDriven);
  return (
    <ImageQueueDialog
      items={items}
      jobs={jobs}
      obstacle={obstacle}
      canAddTextTask={canAddTextTask}
      onClose={() => store.set({ isImageQueueOpen: false })}
      onAddImages={() => void imageGeneration.addImageQueueDrafts()}
      onAddText={imageGeneration.addTextToImageDraft}
      onAddCurrent={() => imageGeneration.enqueueImageConfiguration('draft', true)}
      onStartDrafts={imageGeneration.startImageDrafts}
      onPromptChange={imageGeneration.changeQueueItemPrompt}
      onEdit={imageGeneration.editImageQueueItem}
      onRemove={imageGeneration.removeImageQueueItem}
      onRetry={imageGeneration.retryQueueItem}
      onRetryUnpaid={imageGeneration.retryUnpaidItems}
      onTyping={imageGeneration.setTypedItem}
      onClearTerminal={imageGeneration.clearFinishedItems}
    />
  );
}

function OutpaintConfirmation() {
  const { ratioAdaptation } = usePage();
  // Read again here although the parent has checked it, because this selection is still typed as
  // nullable; the check in the markup narrows it for the dialog.
  const quote = usePageState((state) => state.outpaintQuote);
  const isBusy = usePageState((state) => state.isOutpaintBusy);
  return (
    quote && (
      <AiRatioConfirmDialog
        quote={quote}
        busy={isBusy}
        onConfirm={() => void ratioAdaptation.confirmAiOutpaint()}
        onCancel={ratioAdaptation.cancelOutpaintConfirm}
      />
    )
  );
}

function GenerationConfirmation() {
  const { exports, imageGeneration } = usePage();
  // These keys are named after the dialog's props, since the whole object is spread into it below.
  // Renaming one here takes the value away from the dialog.
  const state = usePageState((page) => ({
    mode: page.imageConfirmMode,
    importedImages: page.importedImages,
    providerId: page.imageProviderId,
    modelId: page.imageModelId,
    aspectRatio: page.imageAspectRatio,
    exportFormat: page.exportFormat,
    outputCount: page.imageOutputCount,
    productBrief: page.imagePrompt,
    defaultExportDir: page.exportFolder,
  }));
  const templateCount = usePageState((page) => page.imagePresetIds.length);
  const facts = useImageWorkspace((workspace) => ({
    activeImage: workspace.activeImage,
    capability: workspace.capability,
    sentReferenceCount: workspace.sentReferenceCount,
    singleCost: workspace.singleCost,
    batchCost: workspace.batchCost,
    balance: workspace.balance,
  }));
  const { mode } = state;
  // Stands after all the hooks, which React needs to run in the same order on every render. It
  // also narrows the mode, which is why the mode is passed once more after the spread.
  if (!mode) return null;
  // Decides both the price and the count. With 3 templates, 2 outputs and 4 imported images, a
  // single product makes 3 × 2 × 1 = 6 pictures at the single cost, and any other mode makes 3 × 2
  // × 4 = 24 at the batch cost.
  const isSingle = mode === 'single_product';
  return (
    <GenerateConfirmDialog
      {...state}
      mode={mode}
      activeImage={facts.activeImage}
      generationCapability={facts.capability}
      referenceImageCount={facts.sentReferenceCount}
      estimatedCostCents={isSingle ? facts.singleCost : facts.batchCost}
      walletBalanceCents={facts.balance}
      totalOutputCount={templateCount * state.outputCount * (isSingle ? 1 : state.importedImages.length)}
      onChooseExportFolder={() => void exports.chooseExportFolder()}
      onCancel={imageGeneration.cancelImageConfirm}
      onConfirm={imageGeneration.confirmImageGeneration}
    />
  );
}
