import { Box, Monitor, Ratio, Timer } from 'lucide-react';
import { usePage, usePageState } from '../../app-shell/usePage.ts';
import { ConfigSetting, ConfigSettings } from '../ConfigSettings.tsx';
import { deriveVideoWorkspace } from '../deriveVideoWorkspace.ts';
import { ManualRatioInput, VideoDurationControl } from '../manualInputs.tsx';
import { ModelOptionCard } from '../ModelOptionCard.tsx';
import { OptionList, VideoRatioGrid, VideoResolutionGrid } from '../optionGrids.tsx';

/** Model, ratio, resolution and length. */
export function VideoSettings() {
  const { store, imageInputs, videoGeneration } = usePage();
  const openPanel = usePageState((state) => state.configPanel);
  const resolution = usePageState((state) => state.videoResolution);
  const facts = usePageState((state) => {
    const { model, modelOptions, modelName, aspectRatio, aspectRatioOptions, durationSeconds } =
      deriveVideoWorkspace(state);
    return { model, modelOptions, modelName, aspectRatio, aspectRatioOptions, durationSeconds };
  });
  const { model, aspectRatio, aspectRatioOptions, durationSeconds } = facts;
  const { closePanel } = imageInputs;
  const common = { openPanel, onToggle: imageInputs.toggleConfigPanel, onClose: closePanel };
  const chooseRatio = (videoAspectRatio: string): void => store.set({ videoAspectRatio, configPanel: null });
  const isRatioFixed = model?.aspectRatioMode === 'source';
  return (
    <ConfigSettings label="视频生成配置">
      <ConfigSetting
        {...common}
        id="video-generation-model-popover"
        panel="model"
        icon={Box}
        caption="模型"
        value={facts.modelName}
        title="视频模型"
        size="wide"
      >
        <OptionList label="视频模型">
          {facts.modelOptions.map((option) => (
            <ModelOptionCard
              key={`${option.providerId}:${option.modelId}`}
              providerId={option.providerId}
              displayName={option.displayName}
              active={option.providerId === model?.providerId && option.modelId === model.modelId}
              onClick={() => {
                videoGeneration.selectVideoModel(option);
                closePanel();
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
          onInvalid={videoGeneration.showVideoBlockReason}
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
          options={model?.resolutions ?? []}
          value={resolution}
          onSelect={(videoResolution) => store.set({ videoResolution, configPanel: null })}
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
          options={model?.durations ?? []}
          onChange={videoGeneration.setVideoDuration}
          onCommit={closePanel}
        />
      </ConfigSetting>
    </ConfigSettings>
  );
}
