/*
 * Shows the histogram with the adjustment sliders, and separately a button that resets them. Both
 * components ask findAdjustmentTarget what is being adjusted, so they agree on the target. A moved
 * slider reports to the editor's adjustments, and the new value comes back through the editor
 * state; nothing is kept in the components themselves.
 */
import { Button } from '../../../ui/Button.tsx';
import { defaultImageAdjustments } from '../../engine/adjustments/defaultImageAdjustments.ts';
import { isEditorIdle } from '../isEditorIdle.ts';
import optionStyles from '../screen/options.module.css';
import { SliderField } from '../screen/SliderField.tsx';
import { useEditor, useEditorState } from '../useEditor.ts';
import styles from './AdjustmentOptions.module.css';
import { adjustmentSliders, findSliderBounds } from './adjustmentSliders.ts';
import { findAdjustmentTarget } from './createAdjustments.ts';
import { HistogramView } from './HistogramView.tsx';

/** What the sliders change. */
const notes = {
  selection: '只调整当前选区内的画面。',
  local: '正在调整之前选区内的画面；用“移动查看”单击图片后可调整整张图片。',
  global: '调整整张图片；先创建选区可只调整局部。',
};

export function AdjustmentOptions() {
  const { adjustments } = useEditor();
  const { histogram, values, note, isIdle } = useEditorState((state) => {
    // Without a target the sliders show the defaults and the note is the global one. A selection
    // decides the note before the target's role is looked at.
    const target = findAdjustmentTarget(state);
    return {
      histogram: state.histogram,
      values: target?.adjustments ?? defaultImageAdjustments,
      note: state.document.selection ? notes.selection : notes[target?.role ?? 'global'],
      isIdle: isEditorIdle(state),
    };
  });
  return (
    <>
      <h3 className={styles.head}>
        色调分布 <small>对数显示</small>
      </h3>
      <HistogramView histogram={histogram} />
      <div className={optionStyles.options}>
        {adjustmentSliders.map((slider) => {
          // The slider is also kept whole, because findSliderBounds takes it together with the
          // values of all sliders, not just its own.
          const { key, label, step, unit } = slider;
          // Falls back key by key, so a target that lacks one value still shows its others. A
          // stored 0 is kept, since ?? replaces only null and undefined.
          const value = values[key] ?? defaultImageAdjustments[key];
          return (
            <SliderField
              key={key}
              label={label}
              value={value}
              {...findSliderBounds(slider, values)}
              step={step}
              valueLabel={`${value}${unit}`}
              disabled={!isIdle}
              defaultValue={defaultImageAdjustments[key]}
              onReset={() => adjustments.setAdjustmentValue(key, defaultImageAdjustments[key])}
              onChange={(changed) => adjustments.setAdjustmentValue(key, changed)}
            />
          );
        })}
        <p className="quiet">{note}</p>
      </div>
    </>
  );
}

export function ResetAdjustmentsButton() {
  const { adjustments } = useEditor();
  // An idle editor is not enough: with no target there is nothing to reset.
  const canReset = useEditorState((state) => isEditorIdle(state) && findAdjustmentTarget(state) !== null);
  return (
    <Button variant="plain" size="small" disabled={!canReset} onClick={adjustments.resetAdjustments}>
      重置当前调整
    </Button>
  );
}
