import { useId } from 'react';
import { classNames } from './classNames.ts';
import styles from './Segments.module.css';

interface SegmentsProps<Value extends string> {
  /** Accessible name of the group. */
  label: string;
  value: Value;
  options: readonly { value: Value; label: string; disabled?: boolean }[];
  onChange: (value: Value) => void;
  size?: 'normal' | 'large';
  disabled?: boolean;
  className?: string;
}

/** Two to four choices side by side, of which one holds. */
export function Segments<Value extends string>({
  label,
  value,
  options,
  onChange,
  size = 'normal',
  disabled,
  className,
}: SegmentsProps<Value>) {
  const name = useId();
  return (
    <div role="radiogroup" aria-label={label} className={classNames(styles.track, styles[size], className)}>
      {options.map((option) => (
        <label key={option.value} className={styles.segment}>
          <input
            type="radio"
            className="visually-hidden"
            name={name}
            checked={option.value === value}
            disabled={disabled || option.disabled}
            onChange={() => onChange(option.value)}
          />
          {option.label}
        </label>
      ))}
    </div>
  );
}
