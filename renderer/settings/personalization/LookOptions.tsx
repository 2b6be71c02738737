/*
 * Draws a group of buttons with previews and marks the one whose value equals `value` as pressed.
 */
import type { ReactNode } from 'react';
import styles from './LookOptions.module.css';

/**
 * `Value` ties the choice, the options and the callback to one set of strings, so a caller gets
 * its own union back.
 */
interface LookOptionsProps<Value extends string> {
  label: string;
  value: Value;
  options: readonly { value: Value; label: string; hint?: string; preview: ReactNode; disabled?: boolean }[];
  onChange: (value: Value) => void;
}

/** Choices that show what they look like. */
export function LookOptions<Value extends string>({ label, value, options, onChange }: LookOptionsProps<Value>) {
  // Values serve as keys and so must differ. Clicking the chosen option calls `onChange` again.
  return (
    <div role="group" aria-label={label} className={styles.options}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          disabled={option.disabled}
          onClick={() => onChange(option.value)}
        >
          {option.preview}
          <strong className="one-line">{option.label}</strong>
          {option.hint && <small>{option.hint}</small>}
        </button>
      ))}
    </div>
  );
}
