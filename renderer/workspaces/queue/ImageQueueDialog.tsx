import { CopyPlus, ImagePlus, Type } from 'lucide-react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import { explainImageQueueFailure } from './explainImageQueueFailure.ts';
import { countItems, isTerminalStatus, queueStatusLabel } from '../../works/generationQueue.ts';
import { imageQueueItemKindLabel, imageQueueItemName, validateImageQueueItem } from './imageQueue.ts';
import { type QueueActions, QueueDialog } from './QueueDialog.tsx';
import { QueueItemCard, QueueItemFailure, QueueItemOutcome } from './QueueItemCard.tsx';
import type { ImageQueueItem } from '../../works/queueRecords.ts';

interface ImageQueueDialogProps extends QueueActions {
  items: readonly ImageQueueItem[];
  /** The entry whose parameters are open in the workspace. */
  editedItemId?: string | null;
  /** The model can work without a picture. */
  canAddTextTask: boolean;
  onAddText: () => void;
}

export function ImageQueueDialog({
  items,
  editedItemId,
  canAddTextTask,
  onClose,
  onAddImages,
  onAddText,
  onAddCurrent,
  onStartDrafts,
  onClearTerminal,
  ...actions
}: ImageQueueDialogProps) {
  const counts = countItems(items);
  const drafts = items.filter(({ id, status }) => status === 'draft' && id !== editedItemId);
  const incompleteCount = drafts.filter(validateImageQueueItem).length;
  return (
    <QueueDialog
      title="排队生成"
      subtitle="每项保存自己的商品图、提示词、模型、质量、比例、张数、模板和参考图。"
      closeLabel="关闭排队生成"
      counts={[
        { label: '全部', count: counts.total },
        { label: '草稿', count: counts.draft },
        { label: '排队中', count: counts.queued },
        { label: '生成中', count: counts.running },
        { label: '已完成', count: counts.completed },
        ...(counts.partial > 0 ? [{ label: '部分完成', count: counts.partial }] : []),
        ...(counts.failed > 0 ? [{ label: '失败', count: counts.failed, isDanger: true }] : []),
      ]}
      adding={{ title: '直接添加生成项目', note: '先加入草稿，逐项填写自己的提示词；准备好后再点底部开始。' }}
      addCards={[
        { icon: ImagePlus, name: '添加图片任务', hint: '一次可选多张，每张独立一项', onClick: onAddImages },
        {
          icon: Type,
          name: '新建文生图',
          hint: canAddTextTask ? '无需图片，直接填写本项提示词' : '请先在主界面切换支持文生图的模型',
          tooltip: canAddTextTask ? '新建文生图任务' : '当前模型不支持文生图',
          isUnavailable: !canAddTextTask,
          onClick: onAddText,
        },
        {
          icon: CopyPlus,
          name: '复制主界面当前配置',
          hint: '连同当前图片、提示词和全部参数保存',
          onClick: onAddCurrent,
        },
      ]}
      empty={{ title: '队列还是空的', hint: '直接点击上方“添加图片任务”或“新建文生图”，不需要先返回主界面。' }}
      note={
        incompleteCount > 0
          ? `还有 ${incompleteCount} 项需要补全；完整的草稿仍可先开始。`
          : '积分和模型可用性会在每项真正提交时由服务端重新校验。'
      }
      startableCount={drafts.length - incompleteCount}
      hasFinishedItems={items.some(({ status }) => isTerminalStatus(status))}
      onStartDrafts={onStartDrafts}
      onClearTerminal={onClearTerminal}
      onClose={onClose}
    >
      {items.map((item, index) => (
        <ImageQueueItemCard
          key={item.id}
          item={item}
          position={index + 1}
          isEdited={item.id === editedItemId}
          {...actions}
        />
      ))}
    </QueueDialog>
  );
}

interface ImageQueueItemCardProps extends Pick<QueueActions, 'onEdit' | 'onRemove' | 'onRetry' | 'onPromptChange'> {
  item: ImageQueueItem;
  /** Counted from 1. */
  position: number;
  isEdited?: boolean;
}

export function ImageQueueItemCard({
  item,
  position,
  isEdited = false,
  onEdit,
  onRemove,
  onRetry,
  onPromptChange,
}: ImageQueueItemCardProps) {
  const { id, status, snapshot, errorMessage, resultCount = 0 } = item;
  const { request, sourceImage } = snapshot;
  return (
    <QueueItemCard
      label={`队列项目 ${position}，${queueStatusLabel(status)}`}
      position={position}
      status={status}
      image={sourceImage}
      imageLabel={`队列商品图 ${position}`}
      noImageText="文生图"
      name={imageQueueItemName(item)}
      kind={imageQueueItemKindLabel(item)}
      modelName={snapshot.modelDisplayName}
      prompt={{
        label: '本项提示词',
        accessibleName: `队列项目 ${position} 提示词`,
        value: request.productBrief ?? '',
        maxLength: 5000,
      }}
      facts={[
        request.aspectRatio,
        snapshot.qualityDisplayName,
        `${request.outputCount} 张`,
        `${request.presetIds.length} 个模板`,
        formatCredits(snapshot.estimatedCostCents),
      ]}
      problem={validateImageQueueItem(item)}
      isEdited={isEdited}
      removeLabel={`移除队列项目 ${position}`}
      onPromptChange={(prompt) => onPromptChange(id, prompt)}
      onEdit={() => onEdit(id)}
      onRetry={() => onRetry(id)}
      onRemove={() => onRemove(id)}
    >
      {errorMessage && <Failure message={errorMessage} />}
      {status === 'completed' && (
        <QueueItemOutcome>已生成 {resultCount} 张，结果已加入下方结果区和历史作品。</QueueItemOutcome>
      )}
      {status === 'partial' && (
        <QueueItemOutcome>已生成 {resultCount} 张，部分结果未完成；队列已继续。</QueueItemOutcome>
      )}
    </QueueItemCard>
  );
}

function Failure({ message }: { message: string }) {
  const { title, explanation, nextStep, billingNotice } = explainImageQueueFailure(message);
  return (
    <QueueItemFailure title={title}>
      <p>
        <span>{explanation}</span>
        <span>{billingNotice}</span>
      </p>
      <p>下一步：{nextStep}</p>
      <details>
        <summary>查看原始失败原因</summary>
        {message}
      </details>
    </QueueItemFailure>
  );
}
