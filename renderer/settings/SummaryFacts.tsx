import styles from './SummaryFacts.module.css';

/** Names with their values, in the column beside the settings. */
export function SummaryFacts({ facts }: { facts: Record<string, string> }) {
  return (
    <dl className={styles.facts}>
      {Object.entries(facts).map(([name, value]) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd title={value} className="one-line">
            {value}
          </dd>
        </div>
      ))}
    </dl>
  );
}
