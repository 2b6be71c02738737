import { Aperture, FileOutput, FolderOpen, ShieldCheck } from 'lucide-react';
import { buildImageModelOptions } from '../../shared/buildImageModelOptions.ts';
import { usePage, usePageState } from '../app-shell/usePage.ts';
import { Button } from '../ui/Button.tsx';
import { Field } from '../ui/Field.tsx';
import { PathText } from '../ui/PathText.tsx';
import { Segments } from '../ui/Segments.tsx';
import { Select } from '../ui/Select.tsx';
import { imageAspectRatioOptions } from '../workspaces/commerceAspectRatios.ts';
import { findImageModelFacts } from '../workspaces/deriveImageWorkspace.ts';
import { listStartupQualities } from './listStartupQualities.ts';
import { OutputCountControl } from './OutputCountControl.tsx';
import { SettingsCard, SettingsField, SettingsToggle } from './SettingsCard.tsx';
import styles from './SettingsCards.module.css';

const modelLabel = (label: string): string => label.split('/').at(-1)!.trim();

/** How the next start of the app begins, what it asks about, and how files are exported. */
export function GenerationSettings() {
  return (
    <div className={styles.cards}>
      <StartupDefaults />
      <GenerationProtection />
      <ExportFolder />
      <ExportRules />
    </div>
  );
}

function StartupDefaults() {
  const { settings } = usePage();
  const defaults = usePageState((state) => state.preferences.generation);
  const startup = usePageState((state) => `${state.startupModel.providerId}:${state.startupModel.modelId}`);
  const options = usePageState(({ startupModel, managedImageModels, domesticImageModels }) =>
    buildImageModelOptions(startupModel.providerId, startupModel.modelId, managedImageModels, domesticImageModels),
  );
  const ratios = usePageState(
    (state) => findImageModelFacts(state, state.startupModel.providerId, state.startupModel.modelId).aspectRatios,
  );
  const qualities = usePageState(listStartupQualities);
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
          value={startup}
          options={options.map(({ id, displayName, enabled }) => ({
            value: id,
            label: modelLabel(displayName),
            disabled: !enabled,
          }))}
          onChange={(value) => {
            const option = options.find(({ id }) => id === value);
            if (option) settings.setStartupModel(option);
          }}
        />
      </SettingsField>
      <SettingsField label="默认比例" help="全部标准比例都会显示，浅灰项为当前模型不支持。">
        <Select
          label="默认比例"
          value={defaults.defaultAspectRatio}
          options={imageAspectRatioOptions.map((ratio) => {
            const isSupported = ratios.includes(ratio);
            return { value: ratio, label: isSupported ? ratio : `${ratio}（当前模型不支持）`, disabled: !isSupported };
          })}
          onChange={(defaultAspectRatio) => settings.updateGenerationDefaults({ defaultAspectRatio })}
        />
      </SettingsField>
      <SettingsField label="默认画质">
        <Segments
          label="默认画质"
          value={qualities.value}
          options={qualities.options}
          onChange={settings.setDefaultQuality}
        />
      </SettingsField>
      <SettingsField label="默认张数" help="实际可用张数以生成页当前模型和模式为准。">
        <OutputCountControl
          value={defaults.defaultOutputCount}
          onChange={(defaultOutputCount) => settings.updateGenerationDefaults({ defaultOutputCount })}
        />
      </SettingsField>
    </SettingsCard>
  );
}

function GenerationProtection() {
  const { settings } = usePage();
  const defaults = usePageState((state) => state.preferences.generation);
  const update = settings.updateGenerationDefaults;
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
        <Field
          type="number"
          label="提醒阈值"
          note="积分"
          min={100}
          max={1_000_000}
          step={100}
          className={styles.number}
          disabled={!defaults.lowBalanceReminderEnabled}
          value={defaults.lowBalanceThresholdPoints}
          onChange={(event) => update({ lowBalanceThresholdPoints: Number(event.currentTarget.value) })}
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

function ExportFolder() {
  const { exports } = usePage();
  const folder = usePageState((state) => state.exportFolder);
  return (
    <SettingsCard
      id="export-location"
      icon={FolderOpen}
      title="文件管理"
      description="管理图片、视频和预览副本的默认导出位置。"
    >
      <div className={styles.path}>
        {folder ? <PathText path={folder} /> : <span>尚未选择导出目录</span>}
        <Button size="small" onClick={() => void exports.chooseExportFolder()}>
          更改文件夹
        </Button>
      </div>
    </SettingsCard>
  );
}

function ExportRules() {
  const { settings } = usePage();
  const format = usePageState((state) => state.exportFormat);
  const rules = usePageState((state) => state.preferences.export);
  const update = (patch: Partial<typeof rules>): void => settings.updatePreferenceSection('export', patch);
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
          value={format}
          options={[
            { value: 'png', label: 'PNG' },
            { value: 'jpg', label: 'JPG' },
            { value: 'webp', label: 'WEBP' },
          ]}
          onChange={settings.setExportFormat}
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
