/*
 * Wraps a native checkbox in its label, so that a press on the words switches it too, and reports
 * the new state as a boolean instead of an event.
 */
import { Check } from 'lucide-react';
import type { ComponentProps } from 'react';
import styles from './CheckBox.module.css';
import { classNames } from './classNames.ts';

interface CheckBoxProps extends Omit<ComponentProps<'input'>, 'type' | 'onChange'> {
  checked: boolean;
  onChange: (checked: boolean) => void;
}

/** Its children are the label; without any give an `aria-label`. */
export function CheckBox({ onChange, className, children, ...props }: CheckBoxProps) {
  // `className` goes to the label; the other props reach the input itself.
  return (
    <label className={classNames(styles.label, className)}>
      <span className={styles.box}>
        <input type="checkbox" {...props} onChange={(event) => onChange(event.currentTarget.checked)} />
        <Check size={12} aria-hidden />
      </span>
      {children}
    </label>
  );
}
