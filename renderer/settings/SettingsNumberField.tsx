import { useState } from 'react';
import { Field } from '../ui/Field.tsx';
import styles from './SettingsCards.module.css';

interface SettingsNumberFieldProps {
  label: string;
  unit: string;
  min: number;
  max: number;
  step: number;
  value: number;
  disabled: boolean;
  onChange: (value: number) => void;
}

/** Every keystroke counts at once. The first digits of a number are left alone, though they are below the lowest. */
export function SettingsNumberField({ unit, value, onChange, ...props }: SettingsNumberFieldProps) {
  const [beginning, setBeginning] = useState('');
  return (
    <Field
      {...props}
      type="number"
      action={unit}
      className={styles.number}
      value={beginning || value}
      onChange={({ currentTarget: field }) => {
        const typed = Number(field.value);
        setBeginning(typed > 0 && typed < props.min ? field.value : '');
        onChange(typed);
        // A default then stands in the emptied field, for the next digit to replace.
        if (!field.value) queueMicrotask(() => field.select());
      }}
      onBlur={() => setBeginning('')}
    />
  );
}
