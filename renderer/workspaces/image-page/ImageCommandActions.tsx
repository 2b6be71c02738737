/*
 * Draws the row of command buttons for the image page: queue, retry, cancel, batch and generate.
 * Page state decides which buttons appear, while the workspace facts supply costs and the reasons
 * that block a request. Clicks either set the queue-open flag in the store or hand over to the
 * image generation actions, so no generation logic lives here. The retry button needs at least one
 * failed preset, and the cancel button appears only while images are being generated.
 */
import { ListVideo } from 'lucide-react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { usePage, usePageState } from '../../page/usePage.ts';
import { findRetriedJob } from '../deriveImageWorkspace.ts';
import { useImageWorkspace } from '../useImageWorkspace.ts';
import { Button } from '../../ui/Button.tsx';
import { Counter } from '../../ui/Counter.tsx';
import { GenerateButton } from '../confirmation/GenerateButton.tsx';
import { countWaitingItems, hasActiveItems } from '../../works/generationQueue.ts';
import { failedPresetIds } from '../../works/jobRecords.ts';

/** Queue, retry, cancel, batch and generate. */
export function ImageCommandActions() {
  const { store, imageGeneration } = usePage();
  // Two kinds of busy are kept apart. isGenerating drives the loading look, shows the cancel
  // button and hides retry, whereas isBusy also covers active queue items and merely changes the
  // generate label to its queueing form. Cancel can be visible yet disabled, because a run may be
  // under way while currentImageJobId is still null.
  const { waitingCount, isBusy, isGenerating, canCancel, canRetry, imageCount, outputCount } = usePageState(
    (state) => ({
      waitingCount: countWaitingItems(state.imageQueue),
      isBusy: state.isGeneratingImages || hasActiveItems(state.imageQueue),
      isGenerating: state.isGeneratingImages,
      canCancel: state.currentImageJobId !== null,
      canRetry: !state.isGeneratingImages && failedPresetIds(findRetriedJob(state)).length > 0,
      imageCount: state.importedImages.length,
      outputCount: state.imageOutputCount,
    }),
  );
  // A null blockReason enables the generate button. When it is set, a blocked click still goes to
  // requestImageGeneration, the same handler as a normal click, so that handler has to deal with
  // both cases.
  const { singleCost, batchCost, blockReason, batchBlockReason, isPriced } = useImageWorkspace((facts) => ({
    singleCost: facts.singleCost,
    batchCost: facts.batchCost,
    blockReason: facts.blockReason,
    batchBlockReason: facts.batchBlockReason,
    isPriced: facts.isPriced,
  }));
  // Without a price the number is ignored, so an unpriced cost of 0 reads as a missing price and
  // not as free.
  const formatCost = (cost: number): string => (isPriced ? formatCredits(cost) : uiTexts.missingPrice);
  return (
    <>
      <Button
        variant="plain"
        icon={ListVideo}
        title="查看、编辑并开始图片生成队列"
        onClick={() => store.set({ isImageQueueOpen: true })}
      >
        排队
        <Counter value={waitingCount} />
      </Button>
      {canRetry && (
        <Button onClick={() => imageGeneration.retryFailedTemplates(findRetriedJob(store.get()))}>
          {uiTexts.retryFailed}
        </Button>
      )}
      {isGenerating && (
        <Button disabled={!canCancel} onClick={() => void imageGeneration.cancelImageGeneration()}>
          {uiTexts.cancel}
        </Button>
      )}
      <Button
        size="tall"
        detail={formatCost(batchCost)}
        blockedReason={batchBlockReason?.message}
        onClick={imageGeneration.requestMultiProductBatch}
      >
        批量准备（{imageCount}个商品）
      </Button>
      <GenerateButton
        label={`${isBusy ? '排队生成' : uiTexts.generate}（${outputCount}张）`}
        cost={formatCost(singleCost)}
        loading={isGenerating}
        disabled={blockReason !== null}
        blockedReason={blockReason?.message}
        onClick={imageGeneration.requestImageGeneration}
        onBlockedClick={imageGeneration.requestImageGeneration}
      />
    </>
  );
}
