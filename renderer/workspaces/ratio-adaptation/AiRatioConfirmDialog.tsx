/*
 * Shows the quote for a paid extension and passes the user's decision to the caller through
 * onConfirm or onCancel. It holds no state and sends nothing itself: the price, the expiry and the
 * busy flag come in as props.
 */
import type { AiRatioAdaptationQuote } from '../../../shared/records/images.ts';
import { Dialog } from '../../ui/Dialog.tsx';
import { Facts } from '../../ui/Facts.tsx';
import styles from './AiRatioConfirmDialog.module.css';

interface AiRatioConfirmDialogProps {
  quote: AiRatioAdaptationQuote;
  /** The confirmation is being sent. */
  busy: boolean;
  onCancel: () => void;
  onConfirm: () => void;
}

/** The price of a paid extension. Nothing is made or charged before it is confirmed here. */
export function AiRatioConfirmDialog({ quote, busy, onCancel, onConfirm }: AiRatioConfirmDialogProps) {
  const { targetAspectRatio, model, estimatedPoints, expiresAt } = quote;
  // The expiry appears as a clock time in the user's time zone, without a date.
  const facts = {
    扩图模型: model.displayName,
    目标比例: targetAspectRatio,
    额外积分: <strong>{estimatedPoints} 积分</strong>,
    报价有效期: new Date(expiresAt).toLocaleTimeString('zh-CN'),
  };
  // Closing the dialog in any of its ways ends in onCancel. While busy, the button's label changes
  // from the price to the progress text, and the dialog is told as well.
  return (
    <Dialog
      width="checkout"
      eyebrow="付费 AI 扩图"
      title={`确认扩展为 ${targetAspectRatio}`}
      subtitle="原始上传图会完整保留，扩图结果仅作为本次生成的派生参考图，不会进入个人作品。"
      closeLabel="取消 AI 扩图"
      isCloseSafe
      isBusy={busy}
      onClose={onCancel}
      cancelLabel="暂不扩图"
      decision={{ label: busy ? '正在创建任务' : `确认并开始 · ${estimatedPoints} 积分`, onTake: onConfirm }}
    >
      <Facts isPanel facts={facts} />
      <p className={styles.notice}>只有点击“确认并开始”才会创建任务；价格变化时会停止并要求重新确认。</p>
    </Dialog>
  );
}
