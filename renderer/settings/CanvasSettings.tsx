/*
 * Draws the canvas section of the settings and the short summary that goes with it. Both read the
 * same preferences from the page props, and nothing is held in local state, so a control shows a
 * change only once the new props arrive. Most controls patch the canvas section of the
 * preferences. Auto save and the layout resets take other ways, through callbacks of their own.
 */
import { Brush, FolderClock, LayoutGrid, Save, Workflow } from 'lucide-react';
import { Segments } from '../ui/Segments.tsx';
import { Select } from '../ui/Select.tsx';
import { SettingsAction, SettingsCard, SettingsField, SettingsToggle } from './SettingsCard.tsx';
import styles from './SettingsCards.module.css';
import { SettingsNumberField } from './SettingsNumberField.tsx';
import type { SettingsPageProps } from './SettingsPageProps.ts';
import type { SettingsPreferences } from '../page/SettingsPreferences.ts';
import { SummaryFacts } from './SummaryFacts.tsx';

/**
 * Shared by the select for new projects and by the summary, which looks up the label for the
 * stored value. A new template therefore needs just one entry here, with a value that
 * defaultTemplateId accepts.
 */
const templates = [
  { value: 'blank', label: '空白画布' },
  { value: 'quick-5', label: '快速上架 · 5 张' },
  { value: 'detail-9', label: '详情增强 · 9 张' },
  { value: 'marketing-11', label: '完整营销 · 11 张' },
] as const;

/** What both canvases remember, and what new projects begin with. */
export function CanvasSettings(props: SettingsPageProps) {
  // Only this section is read here. The auto save values lie outside it, directly on the props,
  // which is why AutoSave receives all of the props.
  const { canvas } = props.preferences;
  // Each control sends just the field that it changed, under the section name canvas. The segments
  // for parallel nodes work with strings, so the stored number 3 is shown as '3' and a press on
  // '4' is turned back into the number 4 before it is sent.
  const update = (patch: Partial<SettingsPreferences['canvas']>): void =>
    props.onPreferenceSectionChange('canvas', patch);
  return (
    <div className={styles.cards}>
      <SettingsCard
        id="canvas-projects"
        icon={FolderClock}
        title="项目与视图"
        description="恢复工作现场，也可以让每次打开画布都从整洁状态开始。"
      >
        <SettingsToggle
          label="恢复上次打开的项目"
          description="重新进入画布时打开上一次使用的项目。"
          checked={canvas.reopenLastProject}
          onChange={(reopenLastProject) => update({ reopenLastProject })}
        />
        <SettingsToggle
          label="记住画布视图"
          description="保留缩放比例和画布位置。"
          checked={canvas.rememberView}
          onChange={(rememberView) => update({ rememberView })}
        />
      </SettingsCard>
      <AutoSave {...props} />
      <SettingsCard
        id="canvas-personal"
        icon={Brush}
        title="AI修图"
        description="以下默认值只用于新项目，已有项目继续使用各自保存的配置。"
      >
        <SettingsToggle
          label="新项目显示网格"
          description="创建 AI修图项目时默认显示网格辅助线。"
          checked={canvas.newPersonalGrid}
          onChange={(newPersonalGrid) => update({ newPersonalGrid })}
        />
        <SettingsToggle
          label="新项目开启吸附"
          description="移动素材时默认吸附到网格和相邻元素。"
          checked={canvas.newPersonalSnap}
          onChange={(newPersonalSnap) => update({ newPersonalSnap })}
        />
        <SettingsToggle
          label="记住 AI修图栏宽"
          description="保留工具栏和属性栏的宽度。"
          checked={canvas.rememberPersonalPanelWidths}
          onChange={(rememberPersonalPanelWidths) => update({ rememberPersonalPanelWidths })}
        />
        <SettingsAction
          label="AI修图布局"
          description="恢复默认栏宽和面板布局，画布内容不会变化。"
          buttonLabel="重置布局"
          onClick={() => props.onResetCanvasLayout('personal')}
        />
      </SettingsCard>
      <SettingsCard
        id="canvas-infinite"
        icon={Workflow}
        title="无限画布"
        description="模板、并行和失败策略只应用于之后创建的新项目。"
      >
        <SettingsField label="新项目默认模板">
          <Select
            label="新项目默认模板"
            value={canvas.defaultTemplateId}
            options={templates}
            onChange={(defaultTemplateId) => update({ defaultTemplateId })}
          />
        </SettingsField>
        <SettingsField label="默认并行节点数">
          <Segments
            label="默认并行节点数"
            value={String(canvas.defaultMaxParallelNodes)}
            options={['1', '2', '3', '4', '5'].map((count) => ({ value: count, label: count }))}
            onChange={(count) => update({ defaultMaxParallelNodes: Number(count) })}
          />
        </SettingsField>
        <SettingsToggle
          label="节点失败后继续"
          description="关闭后，首个失败出现时不再启动新的后续节点；已并行启动的节点会完成。"
          checked={canvas.continueOnError}
          onChange={(continueOnError) => update({ continueOnError })}
        />
        <SettingsToggle
          label="记住无限画布栏宽"
          description="保留节点库、画布和运行记录栏的宽度。"
          checked={canvas.rememberInfinitePanelWidths}
          onChange={(rememberInfinitePanelWidths) => update({ rememberInfinitePanelWidths })}
        />
        <SettingsAction
          label="无限画布布局"
          description="恢复默认栏宽和面板布局，项目节点不会被删除。"
          buttonLabel="重置布局"
          onClick={() => props.onResetCanvasLayout('infinite')}
        />
      </SettingsCard>
    </div>
  );
}

/**
 * The delay is stored in milliseconds but shown in whole seconds, both in the field and in the
 * summary. 30000 gives 30, and 12500 gives 13, as halves round up. Rounding affects only what is
 * shown; the stored delay stays until the field reports a new value.
 */
const toSeconds = (milliseconds: number): number => Math.round(milliseconds / 1000);

/**
 * Sends enabled and delayMs as separate patches, so switching auto save off does not touch the
 * delay, and the field shows the old interval, disabled, until it is switched on again. The field
 * is set up for 5 to 300 seconds in steps of 5, which become 5000 to 300000 milliseconds on the
 * way out.
 */
function AutoSave({ canvasAutoSaveEnabled, canvasAutoSaveDelayMs, onCanvasAutoSaveChange }: SettingsPageProps) {
  return (
    <SettingsCard id="canvas-autosave" icon={Save} title="自动保存" description="AI修图和无限画布共用自动保存设置。">
      <SettingsToggle
        label="画布自动保存"
        description="编辑期间按设定间隔保存当前项目。"
        checked={canvasAutoSaveEnabled}
        onChange={(enabled) => onCanvasAutoSaveChange({ enabled })}
      >
        <SettingsNumberField
          label="保存间隔"
          unit="秒"
          min={5}
          max={300}
          step={5}
          value={toSeconds(canvasAutoSaveDelayMs)}
          disabled={!canvasAutoSaveEnabled}
          onChange={(seconds) => onCanvasAutoSaveChange({ delayMs: seconds * 1000 })}
        />
      </SettingsToggle>
    </SettingsCard>
  );
}

/** What new projects of the canvases begin with. */
export function CanvasSummary({ preferences, canvasAutoSaveEnabled, canvasAutoSaveDelayMs }: SettingsPageProps) {
  // A stored template id that is not in the list is shown as the blank canvas rather than as an
  // empty fact. The interval appears only while auto save is on; otherwise the summary says that
  // it is off.
  const { reopenLastProject, defaultTemplateId, defaultMaxParallelNodes, continueOnError } = preferences.canvas;
  return (
    <>
      <h2>
        <LayoutGrid size={16} aria-hidden />
        画布偏好
      </h2>
      <SummaryFacts
        facts={{
          自动保存: canvasAutoSaveEnabled ? `${toSeconds(canvasAutoSaveDelayMs)} 秒` : '已关闭',
          项目恢复: reopenLastProject ? '开启' : '关闭',
          默认模板: templates.find(({ value }) => value === defaultTemplateId)?.label ?? '空白画布',
          并行节点: `${defaultMaxParallelNodes} 个`,
          失败策略: continueOnError ? '继续后续节点' : '停止启动新节点',
        }}
      />
      <p>新项目使用这里的默认值，已有项目保持自身配置。</p>
    </>
  );
}
