/*
 * Draws a row of toggle buttons for a choice that the caller holds: a press reports the option's
 * value, and the pressed state moves only once the new `value` comes back in.
 */
import { classNames } from './classNames.ts';
import styles from './Segments.module.css';

interface SegmentsProps<Value extends string> {
  /** Accessible name of the group. */
  label: string;
  value: Value;
  /**
   * Values must be unique, as they are also the React keys.
   */
  options: readonly { value: Value; label: string; disabled?: boolean }[];
  /**
   * Also called when the option that already holds is pressed.
   */
  onChange: (value: Value) => void;
  disabled?: boolean;
  className?: string;
}

/** Two to four choices side by side, of which one holds. */
export function Segments<Value extends string>({
  label,
  value,
  options,
  onChange,
  disabled,
  className,
}: SegmentsProps<Value>) {
  return (
    <div role="group" aria-label={label} className={classNames(styles.track, className)}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          disabled={disabled || option.disabled}
          className={styles.segment}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}
