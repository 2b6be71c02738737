import { Field } from './Field.tsx';
import styles from './DateField.module.css';

interface DateFieldProps {
  'aria-label': string;
  /** Like "2026-12-23"; empty for no date. */
  value: string;
  disabled?: boolean;
  onChange: (date: string) => void;
}

/** Reads as the rest of the page does: the browser writes dates in a language of its own. */
export function DateField({ value, onChange, ...props }: DateFieldProps) {
  return (
    <Field
      {...props}
      type="date"
      value={value}
      className={styles.date}
      data-text={value.replaceAll('-', '/') || '年 / 月 / 日'}
      onChange={(event) => onChange(event.currentTarget.value)}
    />
  );
}
