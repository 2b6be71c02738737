/*
 * Fills the shared queue dialog with what is particular to picture generation: its texts, its
 * three ways to add an entry, its validation and one card per entry. Each card reads the entry's
 * snapshot for what it will run with, and the history for how it is getting on. A failed entry's
 * raw message is turned into a title, an explanation, a next step and a word on billing before it
 * is shown. Nothing is kept here; every change goes out through the callbacks.
 */
import { CopyPlus, ImagePlus, Type } from 'lucide-react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { explainImageQueueFailure } from './explainImageQueueFailure.ts';
import { findItemJob, queueStatusLabel, shownStatus } from '../../works/generationQueue.ts';
import { imageQueueItemKindLabel, imageQueueItemName, validateImageQueueItem } from './imageQueue.ts';
import { QueueDialog, type QueueProps } from './QueueDialog.tsx';
import { type QueueItemActions, QueueItemCard, QueueItemFailure, QueueItemOutcome } from './QueueItemCard.tsx';
import type { ImageQueueItem } from '../../works/queueRecords.ts';

interface ImageQueueDialogProps extends QueueProps<ImageQueueItem> {
  /** The model can work without a picture. */
  canAddTextTask: boolean;
  /**
   * Can only be called while canAddTextTask is true, since the card that triggers it is disabled
   * otherwise and shows a hint about changing the model instead.
   */
  onAddText: () => void;
}

export function ImageQueueDialog(props: ImageQueueDialogProps) {
  const { canAddTextTask, jobs, obstacle, onEdit, onRemove, onRetry, onPromptChange, onTyping } = props;
  /** Only what the cards need: whenever any of it changes, all of them are drawn anew. */
  const common = { jobs, obstacle, onEdit, onRemove, onRetry, onPromptChange, onTyping };
  return (
    <QueueDialog
      {...props}
      title="排队生成"
      subtitle="每项保存自己的商品图、提示词、模型、质量、比例、张数、模板和参考图。"
      closeLabel="关闭排队生成"
      validateItem={validateImageQueueItem}
      rareStatuses={['partial', 'failed']}
      adding={{ title: '直接添加生成项目', note: '先加入草稿，逐项填写自己的提示词；准备好后再点底部开始。' }}
      addCards={[
        { icon: ImagePlus, name: '添加图片任务', hint: '一次可选多张，每张独立一项', onClick: props.onAddImages },
        {
          icon: Type,
          name: '新建文生图',
          hint: canAddTextTask ? '无需图片，直接填写本项提示词' : '请先在主界面切换支持文生图的模型',
          tooltip: canAddTextTask ? '新建文生图任务' : '当前模型不支持文生图',
          isUnavailable: !canAddTextTask,
          onClick: props.onAddText,
        },
        {
          icon: CopyPlus,
          name: '复制主界面当前配置',
          hint: '连同当前图片、提示词和全部参数保存',
          onClick: props.onAddCurrent,
        },
      ]}
      empty={{ title: '队列还是空的', hint: '直接点击上方“添加图片任务”或“新建文生图”，不需要先返回主界面。' }}
      notes={{
        // The count comes from QueueDialog and covers drafts that fail validation, leaving out a
        // draft that is being edited on the page.
        incomplete: (count) => `还有 ${count} 项需要补全；完整的草稿仍可先开始。`,
        complete: '积分和模型可用性会在每项真正提交时由服务端重新校验。',
      }}
    >
      {props.items.map((item, index) => (
        <ImageQueueItemCard {...common} key={item.id} item={item} position={index + 1} />
      ))}
    </QueueDialog>
  );
}

/**
 * Takes the callbacks from QueueItemActions and adds only the two queue-wide values that
 * shownStatus needs, so a card doesn't depend on the whole list.
 */
interface ImageQueueItemCardProps extends QueueItemActions, Pick<QueueProps<ImageQueueItem>, 'jobs' | 'obstacle'> {
  item: ImageQueueItem;
  /** Counted from 1. */
  position: number;
}

/**
 * The rest parameter gathers the card callbacks and passes them on untouched, so a new member of
 * QueueItemActions reaches QueueItemCard from here by itself. The dialog above picks its callbacks
 * by name, however, and has to be extended by hand.
 */
export function ImageQueueItemCard({ item, position, jobs, obstacle, ...actions }: ImageQueueItemCardProps) {
  // Without the default, an entry that has no count yet would put "undefined" into the outcome
  // sentence.
  const { snapshot, errorMessage, resultCount = 0 } = item;
  // What the user is told, worked out from the entry, the history and the obstacle. It can differ
  // from item.status, so the label, the icon and the outcome texts below all use this one value
  // and can't contradict each other.
  const status = shownStatus(item, jobs, obstacle);
  // A price estimate of 0 counts as missing in the facts below, just like an absent one, and shows
  // the text for a missing price.
  const { request } = snapshot;
  return (
    <QueueItemCard
      {...actions}
      item={item}
      status={status}
      label={`队列项目 ${position}，${queueStatusLabel(status)}`}
      position={position}
      imageLabel={`队列商品图 ${position}`}
      noImageText="文生图"
      name={imageQueueItemName(item)}
      kind={imageQueueItemKindLabel(item)}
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
        snapshot.estimatedCostCents ? formatCredits(snapshot.estimatedCostCents) : uiTexts.missingPrice,
      ]}
      problem={validateImageQueueItem(item)}
      removeLabel={`移除队列项目 ${position}`}
    >
      {errorMessage && (
        <Failure
          message={errorMessage}
          isRefusal={findItemJob(jobs ?? [], item)?.errors.some(({ retryable }) => !retryable) ?? true}
        />
      )}
      {status === 'completed' && (
        <QueueItemOutcome>已生成 {resultCount} 张，结果已加入下方结果区和历史作品。</QueueItemOutcome>
      )}
      {status === 'partial' && (
        <QueueItemOutcome>已生成 {resultCount} 张，部分结果未完成；队列已继续。</QueueItemOutcome>
      )}
    </QueueItemCard>
  );
}

/**
 * The caller sets isRefusal from the entry's job in the history: true if at least one of its
 * errors can't be retried, false if all of them can or there are none. Without a job there is
 * nothing to go by, and it counts as a refusal. The raw message stays available in the folded
 * details, because the explanation replaces its wording.
 */
function Failure({ message, isRefusal }: { message: string; isRefusal: boolean }) {
  const { title, explanation, nextStep, billingNotice } = explainImageQueueFailure(message, isRefusal);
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
