import type { ReactNode } from 'react';
import { classNames } from './classNames.ts';
import styles from './EmptyState.module.css';

interface EmptyStateProps {
  /** Address of an illustration. */
  picture?: string;
  title: string;
  hint?: ReactNode;
  /** One button, or a few tags. */
  children?: ReactNode;
  className?: string;
}

/** An invitation to act where there is nothing yet. */
export function EmptyState({ picture, title, hint, children, className }: EmptyStateProps) {
  return (
    <div className={classNames(styles.empty, className)}>
      {picture && <img src={picture} alt="" className={styles.picture} />}
      <strong className={styles.title}>{title}</strong>
      {hint && <p className={classNames('quiet', styles.hint)}>{hint}</p>}
      {children && <div className={styles.actions}>{children}</div>}
    </div>
  );
}
