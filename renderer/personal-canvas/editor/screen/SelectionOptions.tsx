/*
 * Holds the controls for making and changing a selection. Inverting, clearing and feathering go
 * through selectionTrail to the selection in the document, while the brush mode and the edge
 * settings are only stored as options of the tool. Moving an edge slider therefore leaves the
 * selection as it is; the button at the end starts the refinement. The brush controls appear only
 * with the selection brush.
 */
import { Brush, CircleDashed, Lasso, SquareDashed } from 'lucide-react';
import { Button } from '../../../ui/Button.tsx';
import { Segments } from '../../../ui/Segments.tsx';
import { useEditor, useEditorState } from '../useEditor.ts';
import { BrushSliders } from './BrushOptions.tsx';
import styles from './options.module.css';
import { SliderField } from './SliderField.tsx';
import { type ToolEntry, ToolGrid } from './ToolGrid.tsx';

/**
 * The ids are tool ids, compared with activeTool below to decide whether the brush controls are
 * shown.
 */
const tools: ToolEntry[] = [
  { id: 'selection-brush', label: '选区画笔', description: '涂抹添加或减去', icon: Brush },
  { id: 'rectangle-select', label: '矩形选择', description: '框住问题区域', icon: SquareDashed },
  { id: 'ellipse-select', label: '椭圆选择', description: '圈选圆形或椭圆', icon: CircleDashed },
  { id: 'lasso-select', label: '套索选择', description: '自由圈选区域', icon: Lasso },
];
/**
 * Without "as const" the values would widen to string and no longer fit the type of mode.
 */
const brushModes = [
  { value: 'add', label: '添加选区' },
  { value: 'subtract', label: '减去选区' },
] as const;

export function SelectionOptions() {
  const { store, selectionTrail, pointerTools } = useEditor();
  // The feather belongs to the selection and not to the tool, so without a selection its slider
  // stands at 0 and is disabled.
  const { hasSelection, feather, isProcessing, activeTool, selectionToolOptions } = useEditorState((state) => ({
    hasSelection: state.document.selection !== null,
    feather: state.document.selection?.feather ?? 0,
    isProcessing: state.processingState !== null,
    activeTool: state.activeTool,
    selectionToolOptions: state.selectionToolOptions,
  }));
  const { mode, edgeRadius, edgeSmooth, edgeContrast } = selectionToolOptions;
  // Merges into the options found in the store at that moment, not those of this render, so two
  // changes in a row don't undo each other and the fields not named are kept.
  const change = (options: Partial<typeof selectionToolOptions>): void =>
    store.set((state) => ({ selectionToolOptions: { ...state.selectionToolOptions, ...options } }));
  // Edge settings and refinement also wait for running work to end. Inverting, clearing and
  // feathering need no more than a selection.
  const canRefine = hasSelection && !isProcessing;
  return (
    <>
      <ToolGrid tools={tools} />
      <div className={styles.options}>
        {activeTool === 'selection-brush' && (
          <>
            <Segments
              label="选区画笔模式"
              value={mode}
              options={brushModes}
              onChange={(chosen) => change({ mode: chosen })}
            />
            <BrushSliders sizeLabel="画笔大小" hardnessLabel="边缘硬度" />
            <p className="quiet">按住 Alt 可临时切换为减去模式；选区会限制后续修复、调整和 AI 编辑。</p>
          </>
        )}
        <div className={styles.pair}>
          <Button disabled={!hasSelection} onClick={() => selectionTrail.changeSelection({ type: 'selection/invert' })}>
            反选
          </Button>
          <Button
            disabled={!hasSelection}
            onClick={() => selectionTrail.changeSelection({ type: 'selection/set', selection: null })}
          >
            取消选择
          </Button>
        </div>
        <SliderField
          label="羽化边缘"
          value={feather}
          min={0}
          max={200}
          valueLabel={`${feather}px`}
          disabled={!hasSelection}
          onChange={(value) => selectionTrail.changeSelection({ type: 'selection/set-feather', feather: value })}
        />
        <SliderField
          label="边缘识别范围"
          value={edgeRadius}
          min={1}
          max={12}
          valueLabel={`${edgeRadius}px`}
          disabled={!canRefine}
          onChange={(value) => change({ edgeRadius: value })}
        />
        <SliderField
          label="边缘平滑"
          value={edgeSmooth}
          min={0}
          max={8}
          step={0.5}
          valueLabel={`${edgeSmooth}px`}
          disabled={!canRefine}
          onChange={(value) => change({ edgeSmooth: value })}
        />
        <SliderField
          label="前景对比"
          value={edgeContrast}
          min={0}
          max={45}
          valueLabel={`${edgeContrast}%`}
          disabled={!canRefine}
          onChange={(value) => change({ edgeContrast: value })}
        />
        <Button variant="primary" disabled={!canRefine} onClick={() => void pointerTools.runRefineSelection()}>
          智能优化选区边缘
        </Button>
        <p className="quiet">羽化会柔化选择边缘，让修复与原图自然融合。</p>
      </div>
    </>
  );
}
