/*
 * Shows the settings of the brush tools: sliders that they share, and below them the options for
 * cloning or for filling. The components keep no state of their own; they read the editor store
 * and write each change back to it, so every view of a setting agrees. The sliders are exported
 * with labels to be filled in, for use in other panels.
 */
import { Button } from '../../../ui/Button.tsx';
import { Segments } from '../../../ui/Segments.tsx';
import { maxBrushSize, minBrushSize } from '../../engine/geometry/editorView.ts';
import { editorToolLabels } from '../editorTools.ts';
import { useEditor, useEditorState } from '../useEditor.ts';
import styles from './options.module.css';
import { SliderField } from './SliderField.tsx';

/**
 * "as const" keeps the values as literal types, so the chosen mode fits the store's options
 * without a cast.
 */
const fillModes = [
  { value: 'auto', label: '自动' },
  { value: 'texture', label: '纹理' },
  { value: 'smooth', label: '平滑' },
] as const;

export function BrushOptions() {
  // Only these two values are selected, as the sliders read the brush options for themselves. Any
  // tool other than "clone" gets the fill options.
  const { activeTool, size } = useEditorState((state) => ({
    activeTool: state.activeTool,
    size: state.brushOptions.size,
  }));
  return (
    <div className={styles.options}>
      <h3 className={styles.head}>
        {editorToolLabels[activeTool]} <span>{size}px</span>
      </h3>
      <BrushSliders sizeLabel="笔刷大小" hardnessLabel="硬度" hasOpacity />
      {activeTool === 'clone' ? <CloneOptions /> : <SmartFillOptions />}
    </div>
  );
}

interface BrushSlidersProps {
  sizeLabel: string;
  hardnessLabel: string;
  /**
   * Left out, the opacity slider is not shown, but the opacity in the store stays as it was.
   */
  hasOpacity?: boolean;
}

/** Stay usable while the editor works: what is set holds for the next stroke. */
export function BrushSliders({ sizeLabel, hardnessLabel, hasOpacity }: BrushSlidersProps) {
  const { store } = useEditor();
  const brush = useEditorState((state) => state.brushOptions);
  // Merges into the options as they are in the store at that moment, not as they were when this
  // was rendered. A change of size followed at once by one of hardness therefore keeps both.
  const change = (options: Partial<typeof brush>): void =>
    store.set(({ brushOptions }) => ({ brushOptions: { ...brushOptions, ...options } }));
  return (
    <>
      <SliderField
        label={sizeLabel}
        value={brush.size}
        min={minBrushSize}
        max={maxBrushSize}
        valueLabel={`${brush.size}px`}
        onChange={(size) => change({ size })}
      />
      <SliderField
        label={hardnessLabel}
        value={brush.hardness}
        min={0}
        max={100}
        valueLabel={`${brush.hardness}%`}
        onChange={(hardness) => change({ hardness })}
      />
      {hasOpacity && (
        <SliderField
          label="透明度"
          value={brush.opacity}
          min={1}
          max={100}
          valueLabel={`${brush.opacity}%`}
          onChange={(opacity) => change({ opacity })}
        />
      )}
    </>
  );
}

function CloneOptions() {
  const { store, showEditorToast } = useEditor();
  // Reduces the sample point to whether there is one, which is all that the label of the button
  // needs.
  const { isArmed, hasSample } = useEditorState((state) => ({
    isArmed: state.cloneSamplingArmed,
    hasSample: state.cloneSourcePoint !== null,
  }));
  return (
    <>
      <Button
        variant={isArmed ? 'tonal' : 'outlined'}
        aria-pressed={isArmed}
        onClick={() => {
          // This only arms the sampling; the sample itself is taken by the next click on the
          // picture. Pressing the button again leaves it armed.
          store.set({ cloneSamplingArmed: true });
          showEditorToast('请在图片上单击要复制的纹理，也可以按 Alt 单击。');
        }}
      >
        {hasSample ? '重新取样' : '取样'}
      </Button>
      <p className="quiet">Alt + 单击也可快速取样，随后涂抹目标区域。</p>
    </>
  );
}

function SmartFillOptions() {
  const { store } = useEditor();
  const fill = useEditorState((state) => state.smartFillOptions);
  // Changes one option and keeps the others, so the sampling range outlives a switch to "smooth",
  // where its slider is hidden, and is back when another mode is chosen.
  const change = (options: Partial<typeof fill>): void =>
    store.set(({ smartFillOptions }) => ({ smartFillOptions: { ...smartFillOptions, ...options } }));
  return (
    <>
      <div className={styles.field}>
        <span>填充方式</span>
        <Segments label="填充方式" value={fill.mode} options={fillModes} onChange={(mode) => change({ mode })} />
      </div>
      {fill.mode !== 'smooth' && (
        <SliderField
          label="纹理采样范围"
          value={fill.patchRadius}
          min={2}
          max={6}
          valueLabel={`${fill.patchRadius}px`}
          onChange={(patchRadius) => change({ patchRadius })}
        />
      )}
      <p className="quiet">
        自动适合大多数商品图；纹理适合包装、布料和木纹；平滑适合纯色或渐变背景。请只涂住要删除的物体。
      </p>
    </>
  );
}
