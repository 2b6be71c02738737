import { CircleStop, ListVideo } from 'lucide-react';
import { formatUsdCents } from '../../../shared/creditPricing.ts';
import { uiTexts } from '../../app-shell/uiTexts.ts';
import { usePage, usePageState } from '../../app-shell/usePage.ts';
import { Button } from '../../ui/Button.tsx';
import { Counter } from '../../ui/Counter.tsx';
import { deriveVideoWorkspace, videoBlockReason } from '../deriveVideoWorkspace.ts';
import { GenerateButton } from '../GenerateButton.tsx';
import { countItems, hasActiveItems } from '../generationQueue.ts';

/** Queue, cancel, batch and generate. */
export function VideoCommandActions() {
  const { store, videoGeneration } = usePage();
  const { waitingCount, isBusy, isGenerating, frameCount, cost, isReserved, canGenerate, canBatch, blockReason } =
    usePageState((state) => {
      const counts = countItems(state.videoQueue);
      const facts = deriveVideoWorkspace(state);
      return {
        waitingCount: counts.draft + counts.queued + counts.running,
        isBusy: state.isGeneratingVideo || hasActiveItems(state.videoQueue),
        isGenerating: state.isGeneratingVideo,
        frameCount: state.firstFrames.length,
        cost: facts.cost,
        isReserved: facts.settlementMode === 'completion_tokens',
        canGenerate: facts.canGenerate,
        canBatch: facts.canBatchGenerate,
        blockReason: videoBlockReason(state),
      };
    });
  return (
    <>
      <Button
        variant="plain"
        icon={ListVideo}
        title="查看、编辑并开始视频生成队列"
        onClick={() => store.set({ isVideoQueueOpen: true })}
      >
        排队
        <Counter value={waitingCount} />
      </Button>
      {isGenerating && (
        <Button variant="plain" icon={CircleStop} onClick={() => void videoGeneration.cancelVideoGeneration()}>
          {uiTexts.cancel}
        </Button>
      )}
      <Button
        size="tall"
        detail={formatUsdCents(cost * Math.max(1, frameCount))}
        blockedReason={canBatch ? undefined : '请先补全视频参数并确认总积分充足'}
        onClick={videoGeneration.requestVideoBatch}
      >
        批量准备（{frameCount}张首帧）
      </Button>
      <GenerateButton
        label={isBusy ? '排队生成视频' : uiTexts.generateVideo}
        cost={`${isReserved ? '预留 ' : ''}${formatUsdCents(cost)}`}
        loading={isBusy}
        disabled={!canGenerate}
        blockedReason={blockReason}
        onClick={videoGeneration.requestVideoGeneration}
        onBlockedClick={() => blockReason && videoGeneration.showVideoBlockReason(blockReason)}
      />
    </>
  );
}
