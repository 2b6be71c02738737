import styles from './Counter.module.css';

/** A round number beside a name: how many wait there. */
export function Counter({ value }: { value: number }) {
  return (
    <span className={styles.counter} data-empty={value === 0 || undefined}>
      {value}
    </span>
  );
}
