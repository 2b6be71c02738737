import { CopyPlus, ImagePlus } from 'lucide-react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import { getVideoPromptPreset } from '../../../shared/videoPromptPresets.ts';
import { countItems, isTerminalStatus } from '../../works/generationQueue.ts';
import { type QueueActions, QueueDialog } from './QueueDialog.tsx';
import { QueueItemCard, QueueItemFailure, QueueItemOutcome } from './QueueItemCard.tsx';
import type { VideoQueueItem } from '../../works/queueRecords.ts';
import { validateVideoQueueItem, videoQueueItemName } from './videoQueue.ts';

interface VideoQueueDialogProps extends QueueActions {
  items: readonly VideoQueueItem[];
  /** The entry whose parameters are open in the workspace. */
  editedItemId?: string | null;
}

export function VideoQueueDialog({
  items,
  editedItemId,
  onAddImages,
  onAddCurrent,
  onEdit,
  onRemove,
  onRetry,
  onPromptChange,
  ...rest
}: VideoQueueDialogProps) {
  const counts = countItems(items);
  const drafts = items.filter(({ id, status }) => status === 'draft' && id !== editedItemId);
  const incompleteCount = drafts.filter(validateVideoQueueItem).length;
  return (
    <QueueDialog
      {...rest}
      title="排队生成视频"
      subtitle="每项保存自己的首帧、提示词、模型、比例、清晰度、时长和音频设置。"
      closeLabel="关闭视频队列"
      sharesEscape
      counts={[
        { label: '全部', count: counts.total },
        { label: '草稿', count: counts.draft },
        { label: '排队中', count: counts.queued },
        { label: '生成中', count: counts.running },
        { label: '已完成', count: counts.completed },
        ...(counts.failed > 0 ? [{ label: '失败', count: counts.failed, isDanger: true }] : []),
        ...(counts.canceled > 0 ? [{ label: '已取消', count: counts.canceled }] : []),
      ]}
      adding={{ title: '直接添加视频项目', note: '多张首帧会分别创建草稿，可逐项调整后统一开始。' }}
      addCards={[
        { icon: ImagePlus, name: '添加首帧任务', hint: '一次可选多张，每张独立一项', onClick: onAddImages },
        {
          icon: CopyPlus,
          name: '复制主界面当前配置',
          hint: '保存首帧、提示词和全部视频参数',
          onClick: onAddCurrent,
        },
      ]}
      empty={{ title: '视频队列还是空的', hint: '添加一张或多张首帧，逐项准备视频生成参数。' }}
      note={incompleteCount > 0 ? `还有 ${incompleteCount} 项需要补全。` : '模型、报价和余额会在每项提交时重新校验。'}
      startableCount={drafts.length - incompleteCount}
      hasFinishedItems={items.some(({ status }) => isTerminalStatus(status))}
    >
      {items.map((item, index) => {
        const { id, status, snapshot, errorMessage } = item;
        const { request, settlementMode, estimatedCostPoints } = snapshot;
        const estimate = settlementMode === 'completion_tokens' ? '最多预留' : '预计';
        return (
          <QueueItemCard
            key={id}
            position={index + 1}
            status={status}
            image={snapshot.sourceImage}
            imageLabel={`视频首帧 ${index + 1}`}
            noImageText="缺少首帧"
            name={videoQueueItemName(item)}
            kind={getVideoPromptPreset(snapshot.presetId).name}
            modelName={snapshot.modelDisplayName}
            prompt={{ label: '本项视频提示词', value: request.prompt, maxLength: 900 }}
            facts={[
              request.aspectRatio,
              request.resolution.toUpperCase(),
              `${request.durationSeconds}s`,
              request.enableAudio ? '含音频' : '无音频',
              `${estimate} ${formatCredits(estimatedCostPoints)}`,
            ]}
            problem={validateVideoQueueItem(item)}
            isEdited={id === editedItemId}
            removeLabel="移除视频队列项目"
            onPromptChange={(prompt) => onPromptChange(id, prompt)}
            onEdit={() => onEdit(id)}
            onRetry={() => onRetry(id)}
            onRemove={() => onRemove(id)}
          >
            {errorMessage && (
              <QueueItemFailure title="本项视频未完成">
                <p>{errorMessage}</p>
                <p>费用以个人中心积分明细和任务最终状态为准。</p>
              </QueueItemFailure>
            )}
            {status === 'completed' && <QueueItemOutcome>视频已加入结果区和历史作品。</QueueItemOutcome>}
          </QueueItemCard>
        );
      })}
    </QueueDialog>
  );
}
