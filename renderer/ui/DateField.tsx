import { useState } from 'react';
import { Field } from './Field.tsx';
import styles from './DateField.module.css';

interface DateFieldProps {
  'aria-label': string;
  /** Like "2026-12-23"; empty for no date. */
  value: string;
  onChange: (date: string) => void;
}

/** While a year is typed, its first digits are years of long ago. */
const isTypedYear = (date: string): boolean => date !== '' && date < '1900';

/** Reads as the rest of the page does: the browser writes dates in a language of its own. */
export function DateField({ value, onChange, ...props }: DateFieldProps) {
  const [draft, setDraft] = useState<string | null>(null);
  const shown = draft ?? value;
  const change = (date: string): void => {
    setDraft(isTypedYear(date) ? date : null);
    if (!isTypedYear(date)) onChange(date);
  };
  return (
    <Field
      {...props}
      type="date"
      value={shown}
      className={styles.date}
      data-text={shown.replaceAll('-', '/') || '年 / 月 / 日'}
      onChange={(event) => change(event.currentTarget.value)}
      onBlur={() => setDraft(null)}
    />
  );
}
