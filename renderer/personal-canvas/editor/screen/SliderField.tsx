/*
 * Pairs a slider with a number input for the same value, which the parent owns. Both report
 * through onChange, but the input keeps its raw text in local state while it is being edited, so
 * that half-typed numbers aren't overwritten. Leaving the input drops that text and shows the
 * parent's value again.
 */
import { RotateCcw } from 'lucide-react';
import { useState } from 'react';
import { classNames } from '../../../ui/classNames.ts';
import { Slider } from '../../../ui/Slider.tsx';
import { clamp } from '../../../../shared/clamp.ts';
import styles from './SliderField.module.css';

interface SliderFieldProps {
  label: string;
  value: number;
  min: number;
  max: number;
  step?: number;
  /** The value as it is spoken, such as "36px"; what is left without the number stands behind the field. */
  valueLabel?: string;
  disabled?: boolean;
  /**
   * The reset button appears only if both this and onReset are given.
   */
  defaultValue?: number;
  /**
   * Has to restore the value itself, as the field doesn't call onChange on a reset.
   */
  onReset?: () => void;
  onChange: (value: number) => void;
}

/** A value that can be dragged or typed. */
export function SliderField({
  label,
  value,
  min,
  max,
  step = 1,
  valueLabel = '',
  disabled,
  defaultValue,
  onReset,
  onChange,
}: SliderFieldProps) {
  /** What is being typed; it may not be a number yet. */
  const [typed, setTyped] = useState<string | null>(null);
  // Takes out the first number with its sign: "36px" leaves "px", "+12.5%" leaves "%", and a bare
  // number leaves nothing, so no unit is drawn.
  const unit = valueLabel.replace(/[+-]?\d+(?:\.\d+)?/, '').trim();
  // The tolerance absorbs rounding errors: 0.1 + 0.2 counts as a default of 0.3, and the reset
  // button is disabled.
  const isDefault = defaultValue !== undefined && Math.abs(value - defaultValue) < 1e-7;
  return (
    <div className={styles.field}>
      <div className={styles.head}>
        <span className={classNames('muted one-line', styles.label)}>{label}</span>
        {onReset && defaultValue !== undefined && (
          <button
            type="button"
            title={`${label}恢复默认值 ${defaultValue}`}
            aria-label={`${label}恢复默认`}
            disabled={disabled || isDefault}
            className={classNames('quiet', styles.reset, isDefault && styles.isDefault)}
            onClick={onReset}
          >
            <RotateCcw size={12} aria-hidden />
            默认
          </button>
        )}
        <input
          type="number"
          aria-label={`${label}数值`}
          className={styles.number}
          min={min}
          max={max}
          step={step}
          disabled={disabled}
          value={typed ?? Number(value.toFixed(2))}
          onChange={({ currentTarget }) => {
            setTyped(currentTarget.value);
            // An empty input has NaN as its number, so the parent keeps the last value. With a max
            // of 200, typing 250 reports 200 at once, while the input reads 250 until it loses the
            // focus. Typed values are limited to the range but not rounded to the step.
            if (Number.isFinite(currentTarget.valueAsNumber)) onChange(clamp(currentTarget.valueAsNumber, min, max));
          }}
          onBlur={() => setTyped(null)}
        />
        {unit && <span className={classNames('quiet', styles.unit)}>{unit}</span>}
      </div>
      <Slider label={label} value={value} min={min} max={max} step={step} disabled={disabled} onChange={onChange} />
    </div>
  );
}
