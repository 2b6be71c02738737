import { Children, type ReactNode } from 'react';
import styles from './ResultFailureCard.module.css';

/** What failed stands before the results, and takes the room of one picture however much it is. */
export function FailureStack({ children }: { children: ReactNode }) {
  return Children.count(children) > 0 && <div className={styles.stack}>{children}</div>;
}
