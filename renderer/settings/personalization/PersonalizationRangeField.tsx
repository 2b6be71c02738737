/*
 * Draws a slider for one numeric background setting and separates preview from saving. While
 * dragging, the number lives in local state and is written straight to a CSS variable of the root
 * element; onCommit gets it once the slider is let go, loses focus or is removed.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { Slider } from '../../ui/Slider.tsx';
import styles from './PersonalizationRangeField.module.css';

const kinds = {
  opacity: {
    label: '背景浓度',
    hint: '淡一些，让内容更清晰',
    max: 35,
    unit: '%',
    variable: '--personalization-background-opacity',
    // The slider counts in percent and the style needs a fraction: 14 becomes "0.14".
    toCss: (value: number) => String(value / 100),
  },
  blur: {
    label: '背景模糊',
    hint: '柔化细节，减少视觉干扰',
    max: 20,
    unit: 'px',
    variable: '--personalization-background-blur',
    toCss: (value: number) => `${value}px`,
  },
};

interface PersonalizationRangeFieldProps {
  kind: keyof typeof kinds;
  value: number;
  disabled: boolean;
  onCommit: (value: number) => void;
}

/** Shows its effect while it is dragged and is kept when it is let go. */
export function PersonalizationRangeField({ kind, value, disabled, onCommit }: PersonalizationRangeFieldProps) {
  const { label, hint, max, unit, variable, toCss } = kinds[kind];
  const [dragged, setDragged] = useState<number | null>(null);
  const commit = (): void => {
    // Letting go can raise several events, such as pointer up and later blur. The first one clears
    // the number, so the others end here.
    if (dragged === null) return;
    setDragged(null);
    onCommit(dragged);
  };
  const commitWhenLeaving = useEffectEvent(commit);
  // Keeps a drag that is still open when the field is removed; the effect event sees the latest
  // number despite the empty dependency list.
  useEffect(() => () => commitWhenLeaving(), []);
  const shown = dragged ?? value;
  return (
    <div title={hint} className={styles.field}>
      <span>{label}</span>
      <Slider
        label={label}
        min={0}
        max={max}
        value={shown}
        disabled={disabled}
        onChange={(next) => {
          setDragged(next);
          document.documentElement.style.setProperty(variable, toCss(next));
        }}
        onPointerUp={commit}
        onPointerCancel={commit}
        onKeyUp={commit}
        onBlur={commit}
      />
      <output>{`${shown}${unit}`}</output>
    </div>
  );
}
