import styles from './PartState.module.css';
import { Spinner } from './Spinner.tsx';

/** Stands where a part of a page will be; the frame around it stays usable. */
export function PartLoading({ text }: { text: string }) {
  return (
    <p role="status" aria-busy className={styles.state}>
      <Spinner />
      {text}
    </p>
  );
}
