/*
 * Draws the cards for generation defaults, generation reminders, the export folder and the export
 * rules. The cards hold no state: each one takes its values from the page props and reports a
 * change through a callback. Which callback depends on the setting, as model, quality, export
 * format and folder have their own, while the other fields go out as patches of the generation
 * defaults or of the export section.
 */
import { Aperture, FileOutput, FolderOpen, ShieldCheck } from 'lucide-react';
import { Button } from '../ui/Button.tsx';
import { PathText } from '../ui/PathText.tsx';
import { Segments } from '../ui/Segments.tsx';
import { Select } from '../ui/Select.tsx';
import { imageAspectRatioOptions } from '../works/commerceAspectRatios.ts';
import { OutputCountControl } from './OutputCountControl.tsx';
import { SettingsCard, SettingsField, SettingsToggle } from './SettingsCard.tsx';
import styles from './SettingsCards.module.css';
import { SettingsNumberField } from './SettingsNumberField.tsx';
import type { SettingsPageProps } from './SettingsPageProps.ts';

/**
 * Keeps what follows the last slash: 'Studio / Pro 2' becomes 'Pro 2', and a label without a slash
 * is only trimmed. The assertion holds because split returns at least one part. Only the text
 * changes; the option keeps its value, so the choice still matches the selected model.
 */
const modelLabel = (label: string): string => label.split('/').at(-1)!.trim();

/** How the next start of the app begins, what it asks about, and how files are exported. */
export function GenerationSettings(props: SettingsPageProps) {
  // Each card gets all the props and picks out what it needs.
  return (
    <div className={styles.cards}>
      <StartupDefaults {...props} />
      <GenerationProtection {...props} />
      <ExportFolder {...props} />
      <ExportRules {...props} />
    </div>
  );
}

function StartupDefaults(props: SettingsPageProps) {
  // The supported ratios come from the props, while the full list of ratios is fixed by the
  // import.
  const { supportedAspectRatios, onGenerationDefaultsChange } = props;
  // Only the ratio and the count are read from the preferences here. The model and the quality
  // arrive as selected values on the props, with their options beside them.
  const { defaultAspectRatio, defaultOutputCount } = props.preferences.generation;
  return (
    <SettingsCard
      id="generation-defaults"
      icon={Aperture}
      title="AI 生成偏好"
      description="管理下次完整启动软件时使用的默认参数，不会覆盖当前工作区的选择。"
    >
      <SettingsField label="默认模型">
        <Select
          label="默认模型"
          value={props.selectedModelValue}
          options={props.modelOptions.map((option) => ({ ...option, label: modelLabel(option.label) }))}
          onChange={props.onModelChange}
        />
      </SettingsField>
      <SettingsField label="默认比例" help="全部标准比例都会显示，浅灰项为当前模型不支持。">
        <Select
          label="默认比例"
          value={defaultAspectRatio}
          options={imageAspectRatioOptions.map((ratio) => {
            // Each ratio stays in the list, so a stored default that the current model lacks still
            // has an entry to show. It is disabled and marked instead of left out.
            const isSupported = supportedAspectRatios.includes(ratio);
            // The value stays the bare ratio and only the label gets the note, so what is stored
            // never contains it. An unsupported 16:9 would read '16:9（当前模型不支持）'.
            return { value: ratio, label: isSupported ? ratio : `${ratio}（当前模型不支持）`, disabled: !isSupported };
          })}
          onChange={(ratio) => onGenerationDefaultsChange({ defaultAspectRatio: ratio })}
        />
      </SettingsField>
      <SettingsField label="默认画质">
        <Segments
          label="默认画质"
          value={props.selectedQualityValue}
          options={props.qualityOptions}
          onChange={props.onDefaultQualityChange}
        />
      </SettingsField>
      <SettingsField label="默认张数">
        <OutputCountControl
          value={defaultOutputCount}
          onChange={(count) => onGenerationDefaultsChange({ defaultOutputCount: count })}
        />
      </SettingsField>
    </SettingsCard>
  );
}

/**
 * Uses the same callback as the ratio and the count, because the reminder settings are stored
 * among the generation defaults. This card only edits the switches and the threshold; counting
 * submissions and watching the balance happen elsewhere.
 */
function GenerationProtection({ preferences, onGenerationDefaultsChange: update }: SettingsPageProps) {
  // The threshold keeps its value while the low balance reminder is off, since the switch patches
  // only its own field. The number field is merely disabled until then, with limits of 100 to
  // 1,000,000 points in steps of 100.
  const defaults = preferences.generation;
  return (
    <SettingsCard
      id="generation-confirm"
      icon={ShieldCheck}
      title="生成保护"
      description="在不打断正常创作的前提下提醒积分风险和高频操作。"
    >
      <SettingsToggle
        label="生成前确认积分消耗"
        description="提交普通生成前核对模型、数量与预计积分。"
        checked={defaults.confirmBeforeGeneration}
        onChange={(confirmBeforeGeneration) => update({ confirmBeforeGeneration })}
      />
      <SettingsToggle
        label="低余额提醒"
        description="可用积分首次低于阈值时提醒；充值恢复后可再次触发。"
        checked={defaults.lowBalanceReminderEnabled}
        onChange={(lowBalanceReminderEnabled) => update({ lowBalanceReminderEnabled })}
      >
        <SettingsNumberField
          label="提醒阈值"
          unit="积分"
          min={100}
          max={1_000_000}
          step={100}
          value={defaults.lowBalanceThresholdPoints}
          disabled={!defaults.lowBalanceReminderEnabled}
          onChange={(lowBalanceThresholdPoints) => update({ lowBalanceThresholdPoints })}
        />
      </SettingsToggle>
      <SettingsToggle
        label="连续生成保护"
        description="30 分钟内提交 20 次后非阻断提醒休息，再重新计数。"
        checked={defaults.continuousGenerationReminderEnabled}
        onChange={(continuousGenerationReminderEnabled) => update({ continuousGenerationReminderEnabled })}
      />
    </SettingsCard>
  );
}

/**
 * An empty or absent folder shows the text for no choice yet. The button only asks for a new
 * folder; the path changes when the props do.
 */
function ExportFolder({ defaultExportDir: folder, onChooseExportFolder }: SettingsPageProps) {
  return (
    <SettingsCard
      id="export-location"
      icon={FolderOpen}
      title="文件管理"
      description="管理图片、视频和预览副本的默认导出位置。"
    >
      <div className={styles.path}>
        {folder ? <PathText path={folder} /> : <span>尚未选择导出目录</span>}
        <Button size="small" onClick={onChooseExportFolder}>
          更改文件夹
        </Button>
      </div>
    </SettingsCard>
  );
}

function ExportRules(props: SettingsPageProps) {
  // The export format is not part of these rules. It is a prop of its own with its own callback,
  // so a patch of this section cannot change it.
  const rules = props.preferences.export;
  // Each control patches a single rule. The two switches are independent: one concerns the export
  // after a generation, the other opening the folder after an export by hand.
  const update = (patch: Partial<typeof rules>): void => props.onPreferenceSectionChange('export', patch);
  return (
    <SettingsCard
      id="export-files"
      icon={FileOutput}
      title="导出规则"
      description="设置导出格式、命名规则和生成后的默认导出行为；同名文件不会被静默覆盖。"
    >
      <SettingsField label="默认图片格式">
        <Segments
          label="默认图片格式"
          value={props.exportFormat}
          options={[
            { value: 'png', label: 'PNG' },
            { value: 'jpg', label: 'JPG' },
            { value: 'webp', label: 'WEBP' },
          ]}
          onChange={props.onExportFormatChange}
        />
      </SettingsField>
      <SettingsField label="命名规则">
        <Select
          label="命名规则"
          value={rules.namingPattern}
          options={[
            { value: 'source-template-date-sequence', label: '原图名_模板_日期_序号' },
            { value: 'date-source-template-sequence', label: '日期_原图名_模板_序号' },
          ]}
          onChange={(namingPattern) => update({ namingPattern })}
        />
      </SettingsField>
      <SettingsField label="遇到同名文件">
        <Segments
          label="遇到同名文件"
          value={rules.collisionPolicy}
          options={[
            { value: 'append-sequence', label: '自动追加序号' },
            { value: 'skip', label: '跳过同名文件' },
          ]}
          onChange={(collisionPolicy) => update({ collisionPolicy })}
        />
      </SettingsField>
      <SettingsToggle
        label="生成成功后自动导出图片"
        description="默认关闭。开启后，图片生成成功会保存到默认导出目录，但不会自动打开文件夹。"
        checked={rules.autoExportAfterGeneration}
        onChange={(autoExportAfterGeneration) => update({ autoExportAfterGeneration })}
      />
      <SettingsToggle
        label="手动导出后打开文件夹"
        description="仅在你主动点击导出且确实生成文件时打开所在目录；不会影响自动导出。"
        checked={rules.openFolderAfterExport}
        onChange={(openFolderAfterExport) => update({ openFolderAfterExport })}
      />
    </SettingsCard>
  );
}
