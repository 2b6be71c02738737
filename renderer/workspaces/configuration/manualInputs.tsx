import { type KeyboardEvent, useState } from 'react';
import { clamp } from '../../../shared/clamp.ts';
import { Field } from '../../ui/Field.tsx';
import { Slider } from '../../ui/Slider.tsx';
import styles from './manualInputs.module.css';
import { parseManualAspectRatio } from '../../works/workspaceValues.ts';

// Fields beside the options, for values that are typed.

const leaveOnEnter = (event: KeyboardEvent<HTMLInputElement>): void => {
  if (event.key === 'Enter' && !event.nativeEvent.isComposing) event.currentTarget.blur();
};

/**
 * A text that follows the value until it is edited. A value that comes from the text itself, by way of `read`, leaves it
 * alone: whoever types 12 has typed 1 before.
 */
function useEditText(value: string, read = (text: string): string => text): [string, (text: string) => void] {
  const [edit, setEdit] = useState({ value, text: value });
  const text = edit.value === value || read(edit.text) === value ? edit.text : value;
  if (edit.value !== value) setEdit({ value, text });
  return [text, (typed) => setEdit({ value, text: typed })];
}

/**
 * Whether the focus only moves on within the popover of the field. Committing closes the popover, and the option that
 * is being pressed would be gone before the press ends. The button that closes it keeps what was typed, as a press
 * outside does. Nor does the focus leave when the user looks at another window.
 */
const staysInPopover = ({ currentTarget, relatedTarget }: React.FocusEvent): boolean =>
  currentTarget === document.activeElement ||
  (relatedTarget instanceof Element &&
    !relatedTarget.matches('[data-closes-popover]') &&
    Boolean(currentTarget.closest('[role=dialog]')?.contains(relatedTarget)));

interface ManualCountInputProps {
  value: number;
  min: number;
  max: number;
  onCommit: (count: number) => void;
}

export function ManualCountInput({ value, min, max, onCommit }: ManualCountInputProps) {
  const [text, setText] = useEditText(String(value));
  const commit = () => {
    const typed = Number.parseInt(text, 10);
    const count = clamp(Number.isFinite(typed) ? typed : value, min, max);
    setText(String(count));
    onCommit(count);
  };
  return (
    <Field
      label="手动张数"
      type="number"
      min={min}
      max={max}
      value={text}
      className={styles.field}
      onChange={(event) => setText(event.currentTarget.value)}
      onKeyDown={leaveOnEnter}
      onBlur={(event) => staysInPopover(event) || commit()}
    />
  );
}

interface ManualRatioInputProps {
  value: string;
  allowedOptions?: readonly string[];
  onInvalid: (message: string) => void;
  onCommit: (ratio: string) => void;
}

export function ManualRatioInput({ value, allowedOptions = [], onInvalid, onCommit }: ManualRatioInputProps) {
  const [text, setText] = useEditText(value);
  const commit = () => {
    const ratio = text === value ? value : parseManualAspectRatio(text); // the value may be a word, such as 跟随首帧
    const isAllowed = ratio !== null && (allowedOptions.length === 0 || allowedOptions.includes(ratio));
    if (isAllowed) return onCommit(ratio);
    setText(value);
    onInvalid(
      ratio === null
        ? '比例格式不正确，请输入类似 1:1、4:5、16:9 的宽高比。'
        : `当前模型仅支持：${allowedOptions.join('、')}`,
    );
  };
  return (
    <Field
      label="手动比例"
      placeholder="例如 16:9"
      value={text}
      className={styles.field}
      onChange={(event) => setText(event.currentTarget.value)}
      onKeyDown={leaveOnEnter}
      onBlur={(event) => staysInPopover(event) || commit()}
    />
  );
}

interface VideoDurationControlProps {
  value: number;
  options: readonly number[];
  onChange: (seconds: number) => void;
  onCommit: () => void;
}

export function VideoDurationControl({ value, options, onChange, onCommit }: VideoDurationControlProps) {
  const durations = [...new Set(options.filter(Number.isFinite))].toSorted((a, b) => a - b);
  const min = durations[0] ?? 1;
  const max = durations.at(-1) ?? 15;
  const snap = (seconds: number): number => {
    const wanted = Number.isFinite(seconds) ? seconds : value;
    if (durations.length === 0) return clamp(wanted, min, max);
    return durations.reduce((best, next) => (Math.abs(next - wanted) < Math.abs(best - wanted) ? next : best));
  };
  const [text, setText] = useEditText(String(value), (typed) => String(snap(Number.parseInt(typed, 10))));
  const change = (seconds: number) => {
    const snapped = snap(seconds);
    setText(String(snapped));
    onChange(snapped);
  };
  return (
    <div className={styles.duration}>
      <Slider
        label="视频时长"
        min={min}
        max={max}
        value={value}
        onChange={change}
        onPointerUp={onCommit}
        onKeyUp={(event) => event.key === 'Enter' && onCommit()}
      />
      <span>
        {min}-{max} 秒
      </span>
      <Field
        label="手动时长"
        type="number"
        min={min}
        max={max}
        value={text}
        className={styles.field}
        onChange={(event) => {
          setText(event.currentTarget.value);
          const typed = Number.parseInt(event.currentTarget.value, 10);
          if (Number.isFinite(typed)) onChange(snap(typed));
        }}
        onKeyDown={leaveOnEnter}
        onBlur={(event) => {
          if (staysInPopover(event)) return;
          change(Number.parseInt(text, 10));
          onCommit();
        }}
      />
      <span>秒</span>
    </div>
  );
}
