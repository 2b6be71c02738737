/*
 * Lets the user pick the aspect of the crop and confirm it. The choices are written to the store
 * as cropAspect and cropDraft, and confirming is left to the pointer tools. The whole group is
 * disabled while the editor isn't idle.
 */
import { Button } from '../../../ui/Button.tsx';
import { Select } from '../../../ui/Select.tsx';
import { centeredCropForRatio, cropRatioOptions, type CropRatioOption } from '../../engine/geometry/cropRatios.ts';
import { isEditorIdle } from '../isEditorIdle.ts';
import { useEditor, useEditorState } from '../useEditor.ts';
import styles from './CropOptions.module.css';

/**
 * The disabled first entry gives the select a label to show while the aspect is 'free'; that value
 * is set by the button beside it.
 */
const ratioChoices: { value: CropRatioOption; label: string; disabled?: boolean }[] = [
  { value: 'free', label: '比例', disabled: true },
  ...cropRatioOptions,
];

/**
 * Going free changes only cropAspect and leaves the draft as it is. Choosing a ratio sets the
 * aspect and a new draft in one update, computed from the document's size at that moment.
 */
export function CropOptions() {
  const { store, pointerTools } = useEditor();
  const { cropAspect, isIdle } = useEditorState((state) => ({
    cropAspect: state.cropAspect,
    isIdle: isEditorIdle(state),
  }));
  return (
    <fieldset aria-label="裁剪控制" disabled={!isIdle} className={styles.options}>
      <Button
        variant={cropAspect === 'free' ? 'tonal' : 'outlined'}
        aria-pressed={cropAspect === 'free'}
        onClick={() => store.set({ cropAspect: 'free' })}
      >
        自由
      </Button>
      <Select
        label="裁剪比例"
        value={cropAspect}
        options={ratioChoices}
        onChange={(choice) =>
          store.set(({ document: { width, height } }) => ({
            cropAspect: choice,
            cropDraft: centeredCropForRatio(width, height, choice),
          }))
        }
      />
      <Button variant="primary" onClick={pointerTools.confirmCrop}>
        确认
      </Button>
    </fieldset>
  );
}
