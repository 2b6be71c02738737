/*
 * Fills the shared queue dialog with what is particular to video generation: its texts, two ways
 * to add an entry, its validation and a card per entry. Unlike the picture queue it has no entries
 * without an image, so a missing first frame is labelled as a lack. The cards are built directly
 * in the loop from each entry's snapshot, and every change goes out through the callbacks.
 */
import { CopyPlus, ImagePlus } from 'lucide-react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import { getVideoPromptPreset } from '../../../shared/videoPromptPresets.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { shownStatus } from '../../works/generationQueue.ts';
import { QueueDialog, type QueueProps } from './QueueDialog.tsx';
import { QueueItemCard, QueueItemFailure, QueueItemOutcome } from './QueueItemCard.tsx';
import type { VideoQueueItem } from '../../works/queueRecords.ts';
import { validateVideoQueueItem, videoQueueItemName } from './videoQueue.ts';

export function VideoQueueDialog(props: QueueProps<VideoQueueItem>) {
  // The names are listed by hand, so a new card callback has to be added here as well as in
  // QueueItemActions before it reaches the cards.
  const { jobs, obstacle, onEdit, onRemove, onRetry, onPromptChange, onTyping } = props;
  /** Only what the cards need: whenever any of it changes, all of them are drawn anew. */
  const actions = { onEdit, onRemove, onRetry, onPromptChange, onTyping };
  return (
    <QueueDialog
      {...props}
      title="排队生成视频"
      subtitle="每项保存自己的首帧、提示词、模型、比例、清晰度、时长和音频设置。"
      closeLabel="关闭视频队列"
      sharesEscape
      validateItem={validateVideoQueueItem}
      rareStatuses={['failed', 'canceled']}
      adding={{ title: '直接添加视频项目', note: '多张首帧会分别创建草稿，可逐项调整后统一开始。' }}
      addCards={[
        { icon: ImagePlus, name: '添加首帧任务', hint: '一次可选多张，每张独立一项', onClick: props.onAddImages },
        {
          icon: CopyPlus,
          name: '复制主界面当前配置',
          hint: '保存首帧、提示词和全部视频参数',
          onClick: props.onAddCurrent,
        },
      ]}
      empty={{ title: '视频队列还是空的', hint: '添加一张或多张首帧，逐项准备视频生成参数。' }}
      notes={{
        incomplete: (count) => `还有 ${count} 项需要补全。`,
        complete: '模型、报价和余额会在每项提交时重新校验。',
      }}
    >
      {props.items.map((item, index) => {
        // This is the stored status, and the outcome text below depends on it. The card itself
        // gets the result of shownStatus, which also takes the history and the obstacle into
        // account.
        const { id, status, snapshot, errorMessage } = item;
        // All values come from the entry's own snapshot, so a later change of the settings on the
        // page doesn't alter what the card shows.
        const { request, settlementMode, estimatedCostPoints } = snapshot;
        // With settlement by tokens the price is labelled as the most that is reserved, otherwise
        // as an expected price. The word is used only if there is an estimate; 0 or none shows the
        // text for a missing price.
        const estimate = settlementMode === 'completion_tokens' ? '最多预留' : '预计';
        return (
          <QueueItemCard
            {...actions}
            key={id}
            item={item}
            status={shownStatus(item, jobs, obstacle)}
            position={index + 1}
            imageLabel={`视频首帧 ${index + 1}`}
            noImageText="缺少首帧"
            name={videoQueueItemName(item)}
            kind={getVideoPromptPreset(snapshot.presetId).name}
            prompt={{ label: '本项视频提示词', value: request.prompt, maxLength: 900 }}
            facts={[
              request.aspectRatio,
              request.resolution.toUpperCase(),
              `${request.durationSeconds}s`,
              request.enableAudio ? '含音频' : '无音频',
              estimatedCostPoints ? `${estimate} ${formatCredits(estimatedCostPoints)}` : uiTexts.missingPrice,
            ]}
            problem={validateVideoQueueItem(item)}
            removeLabel="移除视频队列项目"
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
