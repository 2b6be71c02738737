/*
 * Lays out a picture, a title, a text and a row of features; the wording comes entirely from the
 * caller, such as `ImageResultSummary`.
 */
import { appAvatarImageUrl } from '../../assets/pictures.ts';
import styles from './ResultSummary.module.css';

interface ResultSummaryProps {
  title: string;
  text: string;
  /**
   * Each text is also its React key, so duplicates must not occur.
   */
  features: readonly string[];
}

/** Stands before the results and says what became of them. */
export function ResultSummary({ title, text, features }: ResultSummaryProps) {
  return (
    <div className={styles.summary}>
      <img src={appAvatarImageUrl} alt="" />
      <strong>{title}</strong>
      <p className="quiet">{text}</p>
      <div className={styles.features}>
        {features.map((feature) => (
          <span key={feature}>{feature}</span>
        ))}
      </div>
    </div>
  );
}
