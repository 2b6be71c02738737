import type { CSSProperties } from 'react';
import { classNames } from './classNames.ts';
import styles from './Progress.module.css';

interface ProgressProps {
  /** Accessible name. */
  label: string;
  /** From 0 to 1. For work of unknown length show a `Spinner` and words instead. */
  value: number;
  /** What is read out in place of the percentage. */
  valueText?: string;
  className?: string;
}

export function Progress({ label, value, valueText, className }: ProgressProps) {
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuenow={Math.round(value * 100)}
      aria-valuetext={valueText}
      className={classNames(styles.track, className)}
      style={{ '--share': value } as CSSProperties}
    />
  );
}
