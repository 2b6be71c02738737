/*
 * Turns the settings of an image order into the texts of GenerationSummaryDialog, where the user
 * confirms or cancels. It works out which pictures the order uses, what it costs and what the
 * balance would be afterwards. The export folder and the three callbacks pass through `rest`
 * unchanged; nothing is started here except by way of onConfirm.
 */
import { Aperture } from 'lucide-react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import type { ImageGenerationCapability } from '../../../shared/domesticImageModels.ts';
import type { ImageExportFormat } from '../../../shared/records/generation.ts';
import type { ImportedImage } from '../../../shared/records/images.ts';
import type { GenerationConfirmMode } from '../../page/AppState.ts';
import { formatBalance } from '../../page/walletPoints.ts';
import { imageModelDisplayName } from '../../works/displayNames.ts';
import { capabilityInputKind, capabilityLabel } from '../../works/generationModes.ts';
import { GenerationSummaryDialog } from './GenerationSummaryDialog.tsx';

interface GenerateConfirmDialogProps {
  mode: GenerationConfirmMode;
  activeImage?: ImportedImage | null | undefined;
  importedImages: readonly ImportedImage[];
  /** Absent for models without generation modes. */
  generationCapability?: ImageGenerationCapability | undefined;
  referenceImageCount: number;
  providerId: string;
  modelId: string;
  /** In credits, like the balance. */
  estimatedCostCents: number;
  /** Null while it isn't known. */
  walletBalanceCents: number | null;
  /**
   * The figure for the whole order, shown among the metrics. outputCount stands in the line of the
   * output format; neither is computed from the other here.
   */
  totalOutputCount: number;
  aspectRatio: string;
  exportFormat: ImageExportFormat;
  outputCount: number;
  productBrief: string;
  defaultExportDir: string;
  onChooseExportFolder: () => void;
  onCancel: () => void;
  onConfirm: () => void;
}

export function GenerateConfirmDialog({
  mode,
  activeImage,
  importedImages,
  generationCapability,
  referenceImageCount,
  providerId,
  modelId,
  estimatedCostCents,
  walletBalanceCents,
  totalOutputCount,
  aspectRatio,
  exportFormat,
  outputCount,
  productBrief,
  ...rest
}: GenerateConfirmDialogProps) {
  const isBatch = mode === 'multi_product_batch';
  // Undefined without a capability. Neither special case below applies then: the chosen pictures
  // are listed and no reference pictures are counted.
  const inputKind = generationCapability && capabilityInputKind(generationCapability);
  // A batch uses all imported images and ignores the active one. A single order uses the active
  // image, or none.
  const chosenImages = isBatch ? importedImages : activeImage ? [activeImage] : [];
  // A product picture may still be selected when the order works from text alone. It is dropped
  // here, so that the dialog doesn't list a picture that isn't used.
  const sentImages = inputKind === 'text' ? [] : chosenImages;
  // Reference pictures count only for the kind of input that takes several, even if some are set.
  const referenceCount = inputKind === 'multi_ref' ? referenceImageCount : 0;
  const cost = formatCredits(estimatedCostCents);
  // An unknown balance stays null instead of being counted as 0. With 30 credits and a cost of 50
  // this is -20, which marks the metric with a warning; null gives no warning.
  const remaining = walletBalanceCents === null ? null : walletBalanceCents - estimatedCostCents;
  // The words for an order without pictures: text input needs none, whereas otherwise the product
  // picture hasn't been chosen yet. One picture with two references replaces them with 1 张主图，2
  // 张参考图.
  let imagesLine = inputKind === 'text' ? '文生图，无参考图' : '未选择商品主图';
  if (sentImages.length > 0) {
    imagesLine = `${sentImages.length} 张主图，${referenceCount > 0 ? `${referenceCount} 张参考图` : '无参考图'}`;
  }
  return (
    <GenerationSummaryDialog
      {...rest}
      icon={Aperture}
      eyebrow={isBatch ? '批量图片生成' : '图片生成'}
      title={isBatch ? '确认多商品批处理' : '确认生成图片'}
      subtitle="请确认生成参数和积分消耗，开始后将进入生成队列。"
      metrics={[
        { label: '生成数量', value: `${totalOutputCount} 张` },
        { label: '本次消耗', value: cost, accent: true },
        { label: '剩余积分', value: formatBalance(walletBalanceCents) },
        { label: '生成后余额', value: formatBalance(remaining), warning: (remaining ?? 0) < 0 },
      ]}
      parameters={[
        { label: '商品图片', value: imagesLine },
        { label: '生成模型', value: imageModelDisplayName(providerId, modelId) },
        {
          label: '生成模式',
          value: generationCapability ? capabilityLabel(generationCapability) : isBatch ? '多商品批处理' : '单商品处理',
        },
        { label: '输出规格', value: `${aspectRatio} · ${exportFormat} · ${outputCount} 张` },
      ]}
      descriptionTitle="生成描述"
      description={productBrief.trim() || '未填写生成描述'}
      sourceImages={sentImages}
      noSourceText="未选择源图"
      note="生成任务创建后，可在历史作品中查看进度"
      confirmLabel={`确认生成 · ${cost}`}
    />
  );
}
