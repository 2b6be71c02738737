/*
 * Turns a video order into the texts of GenerationSummaryDialog. The number of videos is the
 * number of first frames, while the cost is taken from the caller as the price of the whole order
 * and isn't multiplied here. The mode changes only the title and the confirm label; the export
 * folder and the callbacks pass through `rest`.
 */
import { Clapperboard } from 'lucide-react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import type { VideoGenerationRequest } from '../../../shared/records/generation.ts';
import type { ImportedImage } from '../../../shared/records/images.ts';
import type { VideoSettlementMode } from '../../../shared/records/models.ts';
import { formatBalance } from '../../page/walletPoints.ts';
import { importedImageName } from '../../works/pictureNames.ts';
import { GenerationSummaryDialog } from './GenerationSummaryDialog.tsx';

interface VideoGenerateConfirmDialogProps {
  mode: 'single' | 'batch';
  /** The first frames. */
  sourceImages: readonly ImportedImage[];
  modelName: string;
  /**
   * Just the fields that the dialog shows, so a caller can pass a complete request or only these.
   */
  request: Pick<VideoGenerationRequest, 'aspectRatio' | 'resolution' | 'durationSeconds' | 'enableAudio' | 'prompt'>;
  estimatedCostPoints: number;
  /**
   * Changes the label of the cost, not its amount: with completion_tokens it is presented as the
   * most that is reserved, otherwise as the expected use.
   */
  settlementMode: VideoSettlementMode;
  /** Null while it isn't known. */
  walletBalancePoints: number | null;
  /**
   * Above 0 it replaces the usual subtitle with the number of items that come first.
   */
  queueAheadCount: number;
  defaultExportDir: string;
  onChooseExportFolder: () => void;
  onCancel: () => void;
  onConfirm: () => void;
}

export function VideoGenerateConfirmDialog({
  mode,
  sourceImages,
  modelName,
  request,
  estimatedCostPoints,
  settlementMode,
  walletBalancePoints,
  queueAheadCount,
  ...rest
}: VideoGenerateConfirmDialogProps) {
  const isBatch = mode === 'batch';
  const cost = formatCredits(estimatedCostPoints);
  // Null is carried on, so an unknown balance isn't shown as a debt. A balance of 100 and a cost
  // of 130 give -30 and a warning.
  const remaining = walletBalancePoints === null ? null : walletBalancePoints - estimatedCostPoints;
  const [first] = sourceImages;
  const count = sourceImages.length;
  // Undefined when there is no frame, which the parameters show as 未选择. With three frames the line
  // reads as the name of the first followed by 等 3 张.
  const firstFrame = first && importedImageName(first, '首帧图片');
  const { aspectRatio, resolution, durationSeconds, enableAudio, prompt } = request;
  return (
    <GenerationSummaryDialog
      {...rest}
      icon={Clapperboard}
      eyebrow="视频生成"
      title={isBatch ? '确认准备视频队列' : '确认生成视频'}
      subtitle={queueAheadCount > 0 ? `确认后排在前方 ${queueAheadCount} 项之后。` : '请确认首帧、视频参数和积分预估。'}
      metrics={[
        { label: '生成数量', value: `${count} 个` },
        { label: settlementMode === 'completion_tokens' ? '最多预留' : '预计消耗', value: cost, accent: true },
        { label: '剩余积分', value: formatBalance(walletBalancePoints) },
        { label: '预计剩余', value: formatBalance(remaining), warning: (remaining ?? 0) < 0 },
      ]}
      parameters={[
        { label: '视频首帧', value: firstFrame ? firstFrame + (count > 1 ? ` 等 ${count} 张` : '') : '未选择' },
        { label: '生成模型', value: modelName },
        { label: '输出规格', value: `${aspectRatio} · ${resolution.toUpperCase()} · ${durationSeconds}s` },
        { label: '音频', value: enableAudio ? '同时生成音频' : '不生成音频' },
      ]}
      descriptionTitle="视频提示词"
      description={prompt || '未填写'}
      sourceImages={sourceImages}
      noSourceText="未选择首帧"
      note="任务创建后可在视频队列和历史作品中查看进度"
      confirmLabel={isBatch ? '准备队列' : `确认生成 · ${cost}`}
    />
  );
}
