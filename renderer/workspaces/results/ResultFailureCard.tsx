/*
 * Shows one failed template as a card with its reason and the ways to go on. Hiding is always
 * offered, while retrying and adjusting appear only when the caller allows them.
 */
import { EyeOff, TriangleAlert } from 'lucide-react';
import type { ProviderError } from '../../../shared/records/generation.ts';
import { Button } from '../../ui/Button.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import { presetName } from '../../works/displayNames.ts';
import styles from './ResultFailureCard.module.css';

interface ResultFailureCardProps {
  error: ProviderError;
  /** Of many photos, the one that the reason speaks of. */
  photoName?: string | undefined;
  canRetry: boolean;
  onRetry: () => void;
  /** Opens its settings to be changed. */
  onAdjust?: (() => void) | undefined;
  onDismiss: () => void;
}

/** One template that could not be made, in the place of its picture. */
export function ResultFailureCard({
  error,
  photoName,
  canRetry,
  onRetry,
  onAdjust,
  onDismiss,
}: ResultFailureCardProps) {
  // An error without a template concerns the job as a whole, so a general name stands in.
  const name = error.presetId ? presetName(error.presetId) : '当前生成任务';
  // With a photo named `a.jpg`, the reason reads `a.jpg：` followed by the message.
  const reason = photoName ? `${photoName}：${error.message}` : error.message;
  // `data-result-enter` is what `ResultGrid` looks for when it animates arriving cards. The
  // `title` repeats the reason, so it can be read in full on hover.
  return (
    <article aria-label={`${name}生成失败`} data-result-enter className={styles.card}>
      <TriangleAlert size={18} className="danger" aria-hidden />
      <span className="one-line">{name}</span>
      {canRetry && (
        <Button size="small" onClick={onRetry}>
          重新生成
        </Button>
      )}
      <IconButton icon={EyeOff} size="small" label="仅从当前结果区隐藏" className={styles.hide} onClick={onDismiss} />
      <p title={reason} className="quiet">
        <strong>生成失败</strong> {reason}{' '}
        {onAdjust && (
          <button type="button" onClick={onAdjust}>
            打开工作台调整
          </button>
        )}
      </p>
    </article>
  );
}
