import styles from './AppBackdrop.module.css';

/** The background that the user has chosen, behind everything of the frame. */
export function AppBackdrop() {
  return <div className={styles.backdrop} aria-hidden />;
}
