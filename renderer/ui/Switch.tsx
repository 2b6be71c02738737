/*
 * Draws a checkbox styled as a switch and reports the new state as a boolean. `checked` reaches
 * the input through `props`, so the caller must pass the new state back.
 */
import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import styles from './Switch.module.css';

interface SwitchProps extends Omit<ComponentProps<'input'>, 'type' | 'onChange'> {
  /** Accessible name. */
  label: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
}

export function Switch({ label, onChange, className, ...props }: SwitchProps) {
  return (
    <input
      type="checkbox"
      aria-label={label}
      {...props}
      className={classNames(styles.switch, className)}
      onChange={(event) => onChange(event.currentTarget.checked)}
    />
  );
}
