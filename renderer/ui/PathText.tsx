import { classNames } from './classNames.ts';
import styles from './PathText.module.css';

interface PathTextProps {
  path: string;
  title?: string;
  /** What stays whole where room is short. */
  keeps?: 'name' | 'folders';
}

/** The place of a file on one line. */
export function PathText({ path, title = path, keeps = 'name' }: PathTextProps) {
  const nameStart = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'), 0);
  return (
    <span title={title} className={classNames(styles.path, keeps === 'folders' && styles.inFolders)}>
      <span className={styles.folders}>{path.slice(0, nameStart)}</span>
      <span className={styles.name}>{path.slice(nameStart)}</span>
    </span>
  );
}
