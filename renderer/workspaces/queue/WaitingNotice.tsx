/*
 * Shows a short status line for an obstacle that counts as passing, and nothing for any other
 * value.
 */
import { TriangleAlert } from 'lucide-react';
import { isPassing, type Obstacle, waitingTexts } from '../../../shared/obstacles.ts';
import { classNames } from '../../ui/classNames.ts';
import styles from './WaitingNotice.module.css';

interface WaitingNoticeProps {
  obstacle: Obstacle | null | undefined;
  className?: string | undefined;
}

/** Says in place what keeps a queue waiting. */
export function WaitingNotice({ obstacle, className }: WaitingNoticeProps) {
  // Past this check the obstacle is narrowed to one that has a waiting text. Callers can therefore
  // pass null or undefined without testing first.
  if (!isPassing(obstacle)) return null;
  return (
    <p role="status" className={classNames('quiet', styles.notice, className)}>
      <TriangleAlert size={14} className="danger" aria-hidden />
      {waitingTexts[obstacle]}
    </p>
  );
}
