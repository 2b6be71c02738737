/*
 * Renders the commands of the video page: open the queue, cancel, prepare a batch and generate. It
 * keeps no state; prices, counts and block reasons come in as props, and each click goes back out
 * through a callback.
 */
import { CircleStop, ListVideo } from 'lucide-react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { Button } from '../../ui/Button.tsx';
import { Counter } from '../../ui/Counter.tsx';
import { GenerateButton } from '../confirmation/GenerateButton.tsx';
import type { VideoGenerationPageProps } from './VideoGenerationPageProps.ts';

/** Queue, cancel, batch and generate. */
export function VideoCommandActions(props: VideoGenerationPageProps) {
  const { importedImages, estimatedCost, settlementMode, generationActivityActive, generationBlockMessage } = props;
  // A missing price has to be caught before the multiplication, since null times a number is 0 and
  // would read as free. With a cost of 12 and three first frames the batch button formats 36; with
  // no frames it still shows the price of one.
  const formatCost = (count = 1): string =>
    estimatedCost === null ? uiTexts.missingPrice : formatCredits(estimatedCost * count);
  // Without a price the prefix is left out as well, so the text for a missing price stands alone.
  const isReserved = estimatedCost !== null && settlementMode === 'completion_tokens';
  // A blocked click on the generate button passes its reason on only when there is one.
  return (
    <>
      <Button variant="plain" icon={ListVideo} title="查看、编辑并开始视频生成队列" onClick={props.onOpenQueue}>
        排队
        <Counter value={props.queueCount} />
      </Button>
      {props.isGenerating && (
        <Button variant="plain" icon={CircleStop} onClick={props.onCancel}>
          {uiTexts.cancel}
        </Button>
      )}
      <Button
        size="tall"
        detail={formatCost(Math.max(1, importedImages.length))}
        blockedReason={props.canBatchGenerate ? undefined : '请先补全视频参数并确认总积分充足'}
        onClick={props.onBatchPrepare}
      >
        批量准备（{importedImages.length}张首帧）
      </Button>
      <GenerateButton
        label={generationActivityActive ? '排队生成视频' : uiTexts.generateVideo}
        cost={`${isReserved ? '预留 ' : ''}${formatCost()}`}
        loading={generationActivityActive}
        disabled={!props.canGenerate}
        blockedReason={generationBlockMessage}
        onClick={props.onGenerate}
        onBlockedClick={() => generationBlockMessage && props.onInvalidInput(generationBlockMessage)}
      />
    </>
  );
}
