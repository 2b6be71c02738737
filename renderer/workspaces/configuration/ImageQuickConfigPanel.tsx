/*
 * Renders the four settings of an image order: model, quality, ratio and count. It keeps no state
 * of its own. The open panel and the chosen values come in as props, and each choice goes out
 * through a callback, so a pick shows here once the parent passes the new value back. The ratio
 * setting holds a second block, RatioAdaptationSection, which gets the whole props object.
 */
import { Box, Copy, Gem, Ratio } from 'lucide-react';
import type { ImageModelOption } from '../../../shared/buildImageModelOptions.ts';
import { modelKey } from '../../../shared/imageModelChoices.ts';
import type { ConfigPanel } from '../../page/AppState.ts';
import { Tag } from '../../ui/Tag.tsx';
import { ConfigSetting, ConfigSettings } from './ConfigSettings.tsx';
import { imageModelDisplayName } from '../../works/displayNames.ts';
import { ImageModelSelector } from './ImageModelSelector.tsx';
import styles from './ImageQuickConfigPanel.module.css';
import { ManualCountInput } from './manualInputs.tsx';
import { CommerceRatioGrid, OutputCountGrid, QualityOptionGrid } from './optionGrids.tsx';
import { type RatioAdaptationProps, RatioAdaptationSection } from '../ratio-adaptation/RatioAdaptationSection.tsx';

/**
 * Extends RatioAdaptationProps because all props are spread into RatioAdaptationSection. The
 * aspectRatio read below is declared there, not in this list.
 */
interface ImageQuickConfigPanelProps extends RatioAdaptationProps {
  /**
   * One value is shared by the four settings, so it can't name two of them at once. Null names
   * none.
   */
  openPanel: ConfigPanel | null;
  providerId: string;
  modelId: string;
  modelOptions: readonly ImageModelOption[];
  /**
   * What the current model can make. The grid lists its full catalogue regardless and marks the
   * ratios that are missing here.
   */
  aspectRatioOptions: readonly string[];
  qualityValue: string;
  /**
   * Shown on the setting as it comes. It isn't looked up from qualityValue, so both have to change
   * together.
   */
  qualityLabel: string;
  qualityOptions: readonly { value: string; label: string }[];
  outputCount: number;
  /**
   * Sets the number of count options as well as the upper bound of the typed field.
   */
  maxOutputCount: number;
  onTogglePanel: (panel: ConfigPanel) => void;
  onClosePanel: () => void;
  onModelSelect: (option: ImageModelOption) => void;
  onAspectRatioSelect: (ratio: string) => void;
  onQualitySelect: (value: string) => void;
  /**
   * The typed field reports whenever it commits, even with an unchanged number, so this can be
   * called with the current count.
   */
  onOutputCountSelect: (count: number) => void;
}

/** The four settings of a picture, each opening its choice below it. */
export function ImageQuickConfigPanel(props: ImageQuickConfigPanelProps) {
  const { openPanel, providerId, modelId, modelOptions, aspectRatio, outputCount, maxOutputCount } = props;
  // The ids of modelOptions have to be in the form that modelKey returns, or the name lookup finds
  // nothing.
  const selectedId = modelKey({ providerId, modelId });
  // The current model may be absent from the options. Its name is then derived from the two ids,
  // so the setting still has something to show.
  const modelName =
    modelOptions.find(({ id }) => id === selectedId)?.name ?? imageModelDisplayName(providerId, modelId);
  // The index starts at 0, hence the + 1: a maximum of 4 gives 1, 2, 3, 4, and a maximum of 0
  // gives an empty grid.
  const counts = Array.from({ length: maxOutputCount }, (_, index) => index + 1);
  const common = { openPanel, onToggle: props.onTogglePanel, onClose: props.onClosePanel };
  return (
    <ConfigSettings label="图片生成配置">
      <ConfigSetting
        {...common}
        id="image-model-config-popover"
        panel="model"
        icon={Box}
        caption="模型"
        value={modelName}
        size="wide"
      >
        <ImageModelSelector
          models={modelOptions}
          selectedModelId={selectedId}
          label="图片模型"
          onSelect={props.onModelSelect}
        />
      </ConfigSetting>
      <ConfigSetting
        {...common}
        id="image-quality-config-popover"
        panel="quality"
        icon={Gem}
        caption="质量"
        value={props.qualityLabel}
        size="compact"
      >
        <QualityOptionGrid options={props.qualityOptions} value={props.qualityValue} onSelect={props.onQualitySelect} />
      </ConfigSetting>
      <ConfigSetting
        {...common}
        id="image-ratio-config-popover"
        panel="ratio"
        icon={Ratio}
        caption="比例"
        value={aspectRatio}
        title="生成比例"
        size="wide"
      >
        <header className={styles.intro}>
          <strong className="visually-hidden">选择生成比例</strong>
          <p className="quiet">全部标准比例都会显示；浅灰项为当前模型不支持，切换模型后可用。</p>
          <Tag tone="accent">当前 {aspectRatio}</Tag>
        </header>
        <CommerceRatioGrid
          supportedOptions={props.aspectRatioOptions}
          value={aspectRatio}
          onSelect={props.onAspectRatioSelect}
        />
        <RatioAdaptationSection {...props} />
      </ConfigSetting>
      <ConfigSetting
        {...common}
        id="image-count-config-popover"
        panel="count"
        icon={Copy}
        caption="张数"
        value={`${outputCount}张`}
        title="生成张数"
        size="compact"
      >
        <OutputCountGrid options={counts} value={outputCount} onSelect={props.onOutputCountSelect} />
        <ManualCountInput value={outputCount} min={1} max={maxOutputCount} onCommit={props.onOutputCountSelect} />
      </ConfigSetting>
    </ConfigSettings>
  );
}
