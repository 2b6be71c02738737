import { LoaderCircle } from 'lucide-react';
import styles from './Spinner.module.css';

/** The turning ring. It says nothing to those who don't see it move: put words or a progress bar beside it. */
export function Spinner({ size = 16 }: { size?: number }) {
  return <LoaderCircle size={size} className={styles.spinner} aria-hidden />;
}
