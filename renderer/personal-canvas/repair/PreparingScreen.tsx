/*
 * Draws one of two states in the same place: a status with a spinner during the preparation, or an
 * alert after a failure. Its one button calls onBack in both, first as a cancel, then as the way
 * back to the projects. An empty message gets no paragraph.
 */
import { CircleAlert } from 'lucide-react';
import { Button } from '../../ui/Button.tsx';
import { Spinner } from '../../ui/Spinner.tsx';
import styles from './PreparingScreen.module.css';

interface PreparingScreenProps {
  hasFailed: boolean;
  message: string;
  onBack: () => void;
}

/** Stands where the editor will be, or says why it can't open. */
export function PreparingScreen({ hasFailed, message, onBack }: PreparingScreenProps) {
  return (
    <div role={hasFailed ? 'alert' : 'status'} aria-busy={!hasFailed} className={styles.screen}>
      {hasFailed ? <CircleAlert size={24} className="danger" aria-hidden /> : <Spinner size={24} />}
      <h2>{hasFailed ? '无法打开修图项目' : '正在准备原始尺寸修图项目…'}</h2>
      {message && <p>{message}</p>}
      <Button onClick={onBack}>{hasFailed ? '返回项目列表' : '取消'}</Button>
    </div>
  );
}
