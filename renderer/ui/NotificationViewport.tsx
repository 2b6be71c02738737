import type { ReactNode } from 'react';
import styles from './NotificationViewport.module.css';

/** Holds the notices above everything else; they stay usable beside an open dialog. */
export function NotificationViewport({ children }: { children: ReactNode }) {
  return (
    <section aria-label="应用通知" className={styles.viewport} data-beside-dialogs>
      {children}
    </section>
  );
}
