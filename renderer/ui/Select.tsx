/*
 * Wraps the native select so that callers get back the option's own typed value instead of the
 * string that the DOM keeps.
 */
import type { ComponentProps, CSSProperties } from 'react';
import { classNames } from './classNames.ts';
import fieldStyles from './Field.module.css';
import styles from './Select.module.css';

interface SelectProps<Value extends string | number> extends Omit<ComponentProps<'select'>, 'value' | 'onChange'> {
  /** Accessible name. */
  label: string;
  value: Value;
  options: readonly { value: Value; label: string; disabled?: boolean; style?: CSSProperties }[];
  onChange: (value: Value) => void;
}

export function Select<Value extends string | number>({
  label,
  value,
  options,
  onChange,
  className,
  ...props
}: SelectProps<Value>) {
  return (
    <select
      aria-label={label}
      {...props}
      className={classNames(fieldStyles.box, styles.select, className)}
      value={value}
      onChange={(event) => {
        // Found by position, as the DOM would give a string: with the values 10, 20 and 30,
        // choosing the last gives index 2 and the number 30. The drawn options must therefore keep
        // the order of `options`.
        const chosen = options[event.currentTarget.selectedIndex];
        if (chosen) onChange(chosen.value);
      }}
    >
      {options.map((option) => (
        <option key={option.value} value={option.value} disabled={option.disabled} style={option.style}>
          {option.label}
        </option>
      ))}
    </select>
  );
}
