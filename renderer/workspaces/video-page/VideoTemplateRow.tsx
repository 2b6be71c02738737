import { getVideoPromptPreset, videoPromptPresets } from '../../../shared/videoPromptPresets.ts';
import { usePage, usePageState } from '../../app-shell/usePage.ts';
import { videoTemplateIcon } from '../templateIcons.ts';
import { TemplateRow } from '../TemplateRow.tsx';

export function VideoTemplateRow() {
  const { videoGeneration } = usePage();
  const presetId = usePageState((state) => state.videoPresetId);
  return (
    <TemplateRow
      title="提示词模板"
      currentName={getVideoPromptPreset(presetId).name}
      templates={videoPromptPresets}
      selectedIds={[presetId]}
      iconOf={videoTemplateIcon}
      keepsWheel
      onSelect={videoGeneration.selectVideoTemplate}
    />
  );
}
