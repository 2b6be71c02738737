/*
 * Lays out the labelled settings of a node card. CardFields wraps the fields, CardField puts a
 * name above one control, and CardSelect combines such a field with a Select.
 */
import type { ReactNode } from 'react';
import { Select } from '../../ui/Select.tsx';
import styles from './CardField.module.css';

/** So many characters fit into the narrowest card, by columns. */
const shortLabels = { 2: 5, 4: 12, 6: 20 };

interface CardSelectProps<Value extends string | number> {
  label: string;
  title?: string;
  value: Value;
  options: readonly { value: Value; label: string; disabled?: boolean }[];
  disabled?: boolean;
  /** Columns of six. */
  span?: 2 | 4 | 6;
  onChange: (value: Value) => void;
}

/** A setting on a node card, with its name above. */
export function CardSelect<Value extends string | number>({ span = 2, ...props }: CardSelectProps<Value>) {
  // A value that is not among the options finds nothing and counts as short.
  const chosen = props.options.find(({ value }) => value === props.value);
  // At span 2 a label of 5 characters still fits, and one of 6 is marked long.
  const isLong = chosen !== undefined && chosen.label.length > shortLabels[span];
  return (
    <CardField label={props.label} span={span}>
      <Select {...props} data-long={isLong || undefined} className={styles.select} />
    </CardField>
  );
}

interface CardFieldProps {
  label: string;
  span?: 2 | 4 | 6;
  children: ReactNode;
}

/**
 * The visible name is hidden from assistive technology, so the control inside must bring its own,
 * as CardSelect does by passing label on.
 */
export const CardField = ({ label, span = 2, children }: CardFieldProps) => (
  <div className={styles.field} data-span={span}>
    <span aria-hidden>{label}</span>
    {children}
  </div>
);

export const CardFields = ({ children }: { children: ReactNode }) => <div className={styles.fields}>{children}</div>;
