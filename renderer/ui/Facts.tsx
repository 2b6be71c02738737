import type { ReactNode } from 'react';
import { classNames } from './classNames.ts';
import styles from './Facts.module.css';

interface FactsProps {
  /** By name; those without a value are left out. `<strong>` stands out, such as a price. */
  facts: Record<string, ReactNode>;
  /** On a ground of their own, with the values at its end. */
  isPanel?: boolean;
}

/** A few names with their values. */
export function Facts({ facts, isPanel }: FactsProps) {
  return (
    <dl className={classNames(styles.facts, isPanel && styles.panel)}>
      {Object.entries(facts).map(
        ([name, value]) =>
          value && (
            <div key={name}>
              <dt>{name}</dt>
              <dd>{value}</dd>
            </div>
          ),
      )}
    </dl>
  );
}
