/*
 * Renders a toolbar with four buttons, for model, quality, ratio and count, each showing its
 * current value and opening a popover with the choices. The parent owns everything: openPanel
 * names at most one panel, so opening one closes the other. A button press goes to onTogglePanel,
 * and the popover and its heading report to onClosePanel. Choices go straight to the select
 * callbacks, and the new values return as props.
 */
import { Box, ChevronDown, ChevronUp, Copy, Gem, type LucideIcon, Ratio } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import type { ImageModelOption } from '../../shared/buildImageModelOptions.ts';
import type { ConfigPanel } from '../app-shell/AppState.ts';
import { AnchoredConfigPopover } from '../ui/AnchoredConfigPopover.tsx';
import { Tag } from '../ui/Tag.tsx';
import { ConfigPopoverHeading } from './ConfigPopoverHeading.tsx';
import { imageModelDisplayName } from './displayNames.ts';
import { ImageModelSelector } from './ImageModelSelector.tsx';
import styles from './ImageQuickConfigPanel.module.css';
import { ManualCountInput } from './manualInputs.tsx';
import { CommerceRatioGrid, OutputCountGrid, QualityOptionGrid } from './optionGrids.tsx';
import { type RatioAdaptationProps, RatioAdaptationSection } from './RatioAdaptationSection.tsx';

/**
 * The aspectRatio shown on the ratio button comes from the extended props, which are also passed
 * on whole to RatioAdaptationSection.
 */
interface ImageQuickConfigPanelProps extends RatioAdaptationProps {
  /**
   * Null while every popover is closed.
   */
  openPanel: ConfigPanel | null;
  providerId: string;
  modelId: string;
  modelOptions: readonly ImageModelOption[];
  aspectRatioOptions: readonly string[];
  qualityValue: string;
  /**
   * The text on the button; qualityValue is what marks the choice in the grid.
   */
  qualityLabel: string;
  qualityOptions: readonly { value: string; label: string }[];
  outputCount: number;
  /**
   * Limits both the list of counts and the number that can be typed.
   */
  maxOutputCount: number;
  onTogglePanel: (panel: ConfigPanel) => void;
  onClosePanel: () => void;
  onModelSelect: (option: ImageModelOption) => void;
  onAspectRatioSelect: (ratio: string) => void;
  onQualitySelect: (value: string) => void;
  onOutputCountSelect: (count: number) => void;
}

/** The four settings of a picture, each opening its choice below it. */
export function ImageQuickConfigPanel(props: ImageQuickConfigPanelProps) {
  const { openPanel, providerId, modelId, modelOptions, aspectRatio, outputCount, maxOutputCount } = props;
  // Option ids have the form "provider:model", so the two ids must be joined before they can be
  // compared with them.
  const modelKey = `${providerId}:${modelId}`;
  // The selected model may be absent from the options; its name is then derived from the two ids.
  const modelName = modelOptions.find(({ id }) => id === modelKey)?.name ?? imageModelDisplayName(providerId, modelId);
  // A maximum of 4 gives 1, 2, 3, 4; a maximum of 0 gives no choices.
  const counts = Array.from({ length: maxOutputCount }, (_, index) => index + 1);
  // Shared by the four settings; each finds out whether it is open by comparing its own panel with
  // openPanel.
  const common = { openPanel, onToggle: props.onTogglePanel, onClose: props.onClosePanel };
  return (
    <div role="toolbar" aria-label="图片生成配置" className={styles.settings}>
      <Setting {...common} panel="model" icon={Box} caption="模型" value={modelName} size="wide">
        <ImageModelSelector
          models={modelOptions}
          selectedModelId={modelKey}
          label="图片模型"
          onSelect={props.onModelSelect}
        />
      </Setting>
      <Setting {...common} panel="quality" icon={Gem} caption="质量" value={props.qualityLabel} size="compact">
        <QualityOptionGrid options={props.qualityOptions} value={props.qualityValue} onSelect={props.onQualitySelect} />
      </Setting>
      <Setting {...common} panel="ratio" icon={Ratio} caption="比例" value={aspectRatio} title="生成比例" size="wide">
        <header className={styles.intro}>
          <strong className="visually-hidden">选择生成比例</strong>
          <p>全部标准比例都会显示；浅灰项为当前模型不支持，切换模型后可用。</p>
          <Tag tone="accent">当前 {aspectRatio}</Tag>
        </header>
        <CommerceRatioGrid
          supportedOptions={props.aspectRatioOptions}
          value={aspectRatio}
          onSelect={props.onAspectRatioSelect}
        />
        <RatioAdaptationSection {...props} />
      </Setting>
      <Setting
        {...common}
        panel="count"
        icon={Copy}
        caption="张数"
        value={`${outputCount}张`}
        title="生成张数"
        size="compact"
      >
        <OutputCountGrid options={counts} value={outputCount} onSelect={props.onOutputCountSelect} />
        <ManualCountInput value={outputCount} min={1} max={maxOutputCount} onCommit={props.onOutputCountSelect} />
      </Setting>
    </div>
  );
}

interface SettingProps {
  panel: ConfigPanel;
  openPanel: ConfigPanel | null;
  icon: LucideIcon;
  caption: string;
  value: string;
  /**
   * Heads the popover and names it for screen readers; the caption stands in when it is missing.
   * The ratio setting has the caption 比例 but the title 生成比例, so its popover is called 生成比例选择.
   */
  title?: string;
  size: 'compact' | 'wide';
  onToggle: (panel: ConfigPanel) => void;
  onClose: () => void;
  children: ReactNode;
}

/**
 * The choices are mounted only while the setting is open, so any state inside them starts afresh
 * at each opening.
 */
function Setting(props: SettingProps) {
  const { panel, openPanel, icon: Icon, caption, value, title = caption, size, onToggle, onClose, children } = props;
  // Gives the popover the button that it is anchored to.
  const anchorRef = useRef<HTMLButtonElement>(null);
  const isOpen = panel === openPanel;
  // Links the button's aria-controls to its popover: panel "ratio" gives
  // "image-ratio-config-popover".
  const id = `image-${panel}-config-popover`;
  const Chevron = isOpen ? ChevronUp : ChevronDown;
  return (
    <>
      <button
        ref={anchorRef}
        type="button"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        aria-controls={id}
        className={styles.setting}
        onClick={() => onToggle(panel)}
      >
        <Icon size={18} aria-hidden />
        <span className={styles.texts}>
          <span className={styles.caption}>{caption}</span>
          <strong>{value}</strong>
        </span>
        <Chevron size={14} aria-hidden />
      </button>
      {isOpen && (
        <AnchoredConfigPopover id={id} anchorRef={anchorRef} ariaLabel={`${title}选择`} size={size} onClose={onClose}>
          <ConfigPopoverHeading title={title} onCollapse={onClose} />
          <div className={styles.body}>{children}</div>
        </AnchoredConfigPopover>
      )}
    </>
  );
}
