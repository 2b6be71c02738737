import type { ComponentProps, CSSProperties } from 'react';
import { classNames } from './classNames.ts';
import styles from './Slider.module.css';

interface SliderProps extends Omit<ComponentProps<'input'>, 'type' | 'value' | 'onChange'> {
  /** Accessible name. */
  label: string;
  value: number;
  min: number;
  max: number;
  onChange: (value: number) => void;
}

/** The track with its knob. Label and value stand beside or above it, as the place allows. */
export function Slider({ label, onChange, className, ...props }: SliderProps) {
  const { value, min, max } = props;
  const share = max > min ? (value - min) / (max - min) : 0;
  return (
    <input
      type="range"
      aria-label={label}
      {...props}
      className={classNames(styles.slider, className)}
      style={{ '--share': share, ...props.style } as CSSProperties}
      onChange={(event) => onChange(event.currentTarget.valueAsNumber)}
    />
  );
}
