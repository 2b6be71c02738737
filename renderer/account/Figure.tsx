import styles from './Figure.module.css';

/** A large number of credits, with the unit small beside it. */
export function Figure({ text }: { text: string }) {
  const [figure, unit] = text.split(/(?=积分)/);
  return (
    <strong className={styles.figure}>
      {figure}
      {unit && <span className={styles.unit}>{unit}</span>}
    </strong>
  );
}
