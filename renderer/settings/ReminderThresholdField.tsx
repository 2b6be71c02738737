import { useState } from 'react';
import { Field } from '../ui/Field.tsx';
import styles from './SettingsCards.module.css';

const lowest = 100;

interface ReminderThresholdFieldProps {
  value: number;
  disabled: boolean;
  onChange: (points: number) => void;
}

/** Every keystroke counts at once. The first digits of a number are left alone, though they are below the lowest. */
export function ReminderThresholdField({ value, disabled, onChange }: ReminderThresholdFieldProps) {
  const [beginning, setBeginning] = useState('');
  return (
    <Field
      type="number"
      label="提醒阈值"
      note="积分"
      min={lowest}
      max={1_000_000}
      step={100}
      className={styles.number}
      disabled={disabled}
      value={beginning || value}
      onChange={({ currentTarget: field }) => {
        const points = Number(field.value);
        setBeginning(points > 0 && points < lowest ? field.value : '');
        onChange(points);
        // The lowest then stands in the emptied field, for the next digit to replace.
        if (!field.value) queueMicrotask(() => field.select());
      }}
      onBlur={() => setBeginning('')}
    />
  );
}
