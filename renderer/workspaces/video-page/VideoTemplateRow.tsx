/*
 * Shows the video prompt presets as a row of templates, with their icons, and reports the id of
 * the chosen one.
 */
import { getVideoPromptPreset, videoPromptPresets } from '../../../shared/videoPromptPresets.ts';
import { videoTemplateIcon } from '../templates/templateIcons.ts';
import { TemplateRow } from '../templates/TemplateRow.tsx';
import type { VideoGenerationPageProps } from './VideoGenerationPageProps.ts';

type VideoTemplateRowProps = Pick<VideoGenerationPageProps, 'selectedPresetId' | 'onPresetSelect'>;

export function VideoTemplateRow({ selectedPresetId, onPresetSelect }: VideoTemplateRowProps) {
  // The row takes a list of selected ids; a video has one preset, so the list holds just that.
  return (
    <TemplateRow
      title="提示词模板"
      currentName={getVideoPromptPreset(selectedPresetId).name}
      templates={videoPromptPresets}
      selectedIds={[selectedPresetId]}
      findIcon={videoTemplateIcon}
      keepsWheel
      onSelect={onPresetSelect}
    />
  );
}
