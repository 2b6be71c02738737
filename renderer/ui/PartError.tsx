import { TriangleAlert } from 'lucide-react';
import { Button } from './Button.tsx';
import styles from './PartState.module.css';

interface PartErrorProps {
  text: string;
  retryLabel?: string;
  onRetry: () => void;
}

/** Stands where a part of a page could not be shown; the frame around it stays usable. */
export function PartError({ text, retryLabel = '重试', onRetry }: PartErrorProps) {
  return (
    <div role="alert" className={styles.state}>
      <TriangleAlert size={16} className="danger" aria-hidden />
      <span className={styles.text}>{text}</span>
      <Button size="small" onClick={onRetry}>
        {retryLabel}
      </Button>
    </div>
  );
}
