/*
 * Lets the user choose a count with a button or by typing it. Typed text is kept as a draft and
 * reported only on blur, while a button reports at once.
 */
import { useState } from 'react';
import { Field } from '../ui/Field.tsx';
import { Segments } from '../ui/Segments.tsx';
import { clamp } from '../../shared/clamp.ts';
import styles from './OutputCountControl.module.css';

const counts = Array.from({ length: 10 }, (_, index) => index + 1);
/**
 * Rounds first, then limits to 1 to 10: 12 becomes 10.
 */
const fit = (count: number): number => clamp(Math.round(count), 1, counts.length);

/** A count by one press, or typed. */
export function OutputCountControl({ value, onChange }: { value: number; onChange: (count: number) => void }) {
  // Zero and NaN count as missing and show 1.
  const shown = fit(value || 1);
  const [edit, setEdit] = useState({ shown, text: String(shown) });
  // When the count changes from outside, the draft is replaced during render, before the old text
  // can appear.
  if (edit.shown !== shown) setEdit({ shown, text: String(shown) });
  const commit = (): void => {
    const typed = edit.text.trim();
    // Only digits are accepted. '25' gives 10 and '0' gives 1, while an empty field or '3.5'
    // returns to the shown count.
    const count = /^\d+$/.test(typed) ? fit(Number(typed)) : shown;
    setEdit({ shown, text: String(count) });
    if (count !== shown) onChange(count);
  };
  const choose = (count: number): void => {
    setEdit({ shown, text: String(count) });
    onChange(count);
  };
  return (
    <div className={styles.control}>
      <Segments
        label="默认生成张数快捷选项"
        value={String(shown)}
        options={counts.map((count) => ({ value: String(count), label: String(count) }))}
        className={styles.counts}
        onChange={(count) => choose(Number(count))}
      />
      <Field
        aria-label="手动输入默认张数"
        type="number"
        min={1}
        max={counts.length}
        step={1}
        inputMode="numeric"
        className={styles.typed}
        value={edit.text}
        action="张"
        onChange={(event) => setEdit({ shown, text: event.currentTarget.value })}
        onBlur={commit}
        onKeyDown={(event) => {
          if (event.key !== 'Enter') return;
          event.preventDefault();
          // Leaving the field runs commit, so Enter needs no call of its own.
          event.currentTarget.blur();
        }}
      />
      <small className="faint">实际可用张数以生成页当前模型和模式为准。</small>
    </div>
  );
}
