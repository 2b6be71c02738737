/*
 * Asks the user to agree before a prompt request that costs points is sent. It only shows what it
 * is given and reports the choice through onConfirm or onCancel; sending and closing are left to
 * the owner. The mode 'text' words everything as a question, while the other modes speak of
 * generating a prompt.
 */
import { Dialog } from '../../ui/Dialog.tsx';
import { Facts } from '../../ui/Facts.tsx';
import styles from './PromptConfirmation.module.css';
import { formatPromptPoints } from './promptDisplay.ts';
import { countPromptImages, type PromptDraft } from './promptDraft.ts';
import { findPromptTarget } from './promptTargets.ts';

interface PromptConfirmationProps {
  draft: PromptDraft;
  modelName: string;
  /**
   * Worked out by the owner. It is shown as the most that may be reserved, not as the final price.
   */
  reservation: number;
  /**
   * Only displayed: whether the points suffice isn't checked here.
   */
  availablePoints: number | null;
  onCancel: () => void;
  onConfirm: () => void;
}

export function PromptConfirmation({
  draft,
  modelName,
  reservation,
  availablePoints,
  onCancel,
  onConfirm,
}: PromptConfirmationProps) {
  const isQuestion = draft.mode === 'text';
  // A name of nothing but spaces counts as no name, and the subtitle then speaks of the goal and
  // the material instead.
  const productName = draft.productName.trim();
  const subject = productName ? `为“${productName}”` : '根据当前目标与资料';
  return (
    <Dialog
      width="alert"
      role="alertdialog"
      title={isQuestion ? '确认提交问题' : '确认生成提示词'}
      subtitle={
        isQuestion
          ? `确认后将调用 ${modelName} 根据当前问题与图片资料直接回答。`
          : `确认后将调用 ${modelName} ${subject}生成提示词。`
      }
      onClose={onCancel}
      decision={{
        label: `${isQuestion ? '确认提交' : '确认生成'} · 最多预留 ${reservation} 积分`,
        onTake: onConfirm,
      }}
    >
      <Facts
        isPanel
        facts={{
          [isQuestion ? '模式' : '生成目标']: findPromptTarget(draft.mode, draft.targetId).title,
          预留上限: <strong>{reservation} 积分</strong>,
          当前可用: formatPromptPoints(availablePoints),
        }}
      />
      <p className={styles.note}>
        {countPromptImages(draft) > 0 ? '当前请求包含图片，预留额度较高。' : '当前为纯文本请求，使用较小预留额度。'}{' '}
        实际扣费按成功响应的真实 Token 账单结算，失败不扣费。
      </p>
    </Dialog>
  );
}
