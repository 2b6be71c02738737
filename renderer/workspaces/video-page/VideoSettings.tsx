/*
 * Offers model, ratio, resolution and duration as four settings that each open a panel. The
 * choices themselves belong to the parent and are reported through callbacks; the only state here
 * is which panel is open. A choice is reported first and then closes its panel.
 */
import { Box, Monitor, Ratio, Timer } from 'lucide-react';
import { useState } from 'react';
import { firstFrameRatio } from '../../../shared/videoModelCatalogue.ts';
import { ConfigSetting, ConfigSettings } from '../configuration/ConfigSettings.tsx';
import { ManualRatioInput, VideoDurationControl } from '../configuration/manualInputs.tsx';
import { ModelOptionCard } from '../configuration/ModelOptionCard.tsx';
import { OptionList, VideoRatioGrid, VideoResolutionGrid } from '../configuration/optionGrids.tsx';
import type { VideoGenerationPageProps } from './VideoGenerationPageProps.ts';

export function VideoSettings(props: VideoGenerationPageProps & { modelName: string }) {
  const { providerId, modelId, aspectRatio, aspectRatioOptions, resolution, durationSeconds } = props;
  // One value instead of four flags, so that two panels can't be open at once; null means that all
  // are closed.
  const [openPanel, setOpenPanel] = useState<'model' | 'ratio' | 'resolution' | 'duration' | null>(null);
  // Holds only when the first frame's own ratio is the sole option. The setting is then given a
  // reason for being fixed; with a second option the choice stays open.
  const isRatioFixed = aspectRatioOptions.length === 1 && aspectRatioOptions[0] === firstFrameRatio;
  const close = (): void => setOpenPanel(null);
  // Spread into all four settings; each compares or reports by its own panel name.
  const common = {
    openPanel,
    // With 'ratio' open, toggling 'ratio' gives null and closes it, while toggling 'model' swaps
    // the panels in one step.
    onToggle: (panel: typeof openPanel) => setOpenPanel(panel === openPanel ? null : panel),
    onClose: close,
  };
  // The grid and the manual input both end here. An invalid manual entry goes to onInvalidInput
  // instead, which doesn't close the panel from here.
  const chooseRatio = (ratio: string): void => {
    props.onAspectRatioChange(ratio);
    close();
  };
  // Duration separates change from commit: changes are passed on while the panel stays open, and
  // only a commit closes it.
  return (
    <ConfigSettings label="视频生成配置">
      <ConfigSetting
        {...common}
        id="video-generation-model-popover"
        panel="model"
        icon={Box}
        caption="模型"
        value={props.modelName}
        title="视频模型"
        size="wide"
      >
        <OptionList label="视频模型">
          {props.modelOptions.map((option) => (
            <ModelOptionCard
              key={`${option.providerId}:${option.modelId}`}
              providerId={option.providerId}
              displayName={option.displayName}
              active={option.providerId === providerId && option.modelId === modelId}
              onClick={() => {
                // The whole option is passed on, since provider and model id are needed together
                // to tell models apart; the list key joins both for the same reason.
                props.onModelSelect(option);
                close();
              }}
            />
          ))}
        </OptionList>
      </ConfigSetting>
      <ConfigSetting
        {...common}
        id="video-generation-ratio-popover"
        panel="ratio"
        icon={Ratio}
        caption="比例"
        value={aspectRatio}
        title="视频比例"
        size="wide"
        fixedReason={isRatioFixed ? '视频画幅由首帧图片决定' : undefined}
      >
        <VideoRatioGrid options={aspectRatioOptions} value={aspectRatio} onSelect={chooseRatio} />
        <ManualRatioInput
          value={aspectRatio}
          allowedOptions={aspectRatioOptions}
          onInvalid={props.onInvalidInput}
          onCommit={chooseRatio}
        />
      </ConfigSetting>
      <ConfigSetting
        {...common}
        id="video-generation-resolution-popover"
        panel="resolution"
        icon={Monitor}
        caption="清晰度"
        value={resolution.toUpperCase()}
        size="compact"
      >
        <VideoResolutionGrid
          options={props.resolutionOptions}
          value={resolution}
          onSelect={(chosen) => {
            // The value goes out as it stands in the options. Upper case, such as '720p' shown as
            // '720P', is for display only.
            props.onResolutionChange(chosen);
            close();
          }}
        />
      </ConfigSetting>
      <ConfigSetting
        {...common}
        id="video-generation-duration-popover"
        panel="duration"
        icon={Timer}
        caption="时长"
        value={`${durationSeconds}s`}
        title="视频时长"
        size="compact"
      >
        <VideoDurationControl
          value={durationSeconds}
          options={props.durationOptions}
          onChange={props.onDurationChange}
          onCommit={close}
        />
      </ConfigSetting>
    </ConfigSettings>
  );
}
