import { classNames } from './classNames.ts';
import styles from './PathText.module.css';

/** The place of a file on one line. Where room is short the folders give way, never the file's name. */
export function PathText({ path, title = path, className }: { path: string; title?: string; className?: string }) {
  const nameStart = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'), 0);
  return (
    <span title={title} className={classNames(styles.path, className)}>
      <span className={styles.folders}>{path.slice(0, nameStart)}</span>
      <span className={styles.name}>{path.slice(nameStart)}</span>
    </span>
  );
}
