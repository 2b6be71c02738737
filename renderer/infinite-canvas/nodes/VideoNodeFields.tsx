/*
 * Shows the resolution, ratio, duration and audio settings of a video node within what its model
 * offers. With a known model the values pass through createInfiniteVideoModelPatch first, so a
 * field can differ from what the node stores. A change leaves through onChange as a patch of one
 * setting. Without a model the node's own values are shown, and all but the audio field are
 * disabled.
 */
import { createInfiniteVideoModelPatch } from '../../../shared/infiniteCanvas/infiniteVideoSettings.ts';
import type { ManagedVideoModel } from '../../../shared/records/models.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { CheckBox } from '../../ui/CheckBox.tsx';
import { CardField, CardSelect } from './CardField.tsx';
import styles from './VideoNodeFields.module.css';

const usualRatios = ['16:9', '9:16', '1:1', '4:5'];
/**
 * Whole seconds from 1 to 15.
 */
const usualDurations = Array.from({ length: 15 }, (_, index) => index + 1);

interface VideoNodeFieldsProps {
  node: WorkflowNode;
  /** Unknown once the catalogue has dropped it. */
  model: ManagedVideoModel | undefined;
  onChange: (patch: Partial<WorkflowNode>) => void;
}

export function VideoNodeFields({ node, model, onChange }: VideoNodeFieldsProps) {
  // What will be ordered and paid, also where the node names something that the model doesn't offer.
  const {
    resolution = '',
    aspectRatio,
    durationSeconds = 5,
  } = model ? createInfiniteVideoModelPatch(model, node) : node;
  // There is no usual list to fall back on here: with one resolution or none, the field is
  // disabled.
  const resolutions = model?.resolutions ?? [];
  // An unknown model and one with an empty list both end up with the usual ratios; durations work
  // the same way.
  const ratios = model?.aspectRatios.length ? model.aspectRatios : usualRatios;
  const durations = model?.durations.length ? model.durations : usualDurations;
  const hasNativeAudio = model?.audioMode === 'model_native';
  // Audio is on unless the node says false, so a node that never set it counts as on. A model with
  // native audio overrides even false, and its box is locked.
  const hasAudio = hasNativeAudio || node.enableAudio !== false;
  return (
    <>
      <CardSelect
        label="清晰度"
        value={resolution}
        options={resolutions.map((value) => ({ value: value as string, label: value.toUpperCase() }))}
        disabled={resolutions.length <= 1}
        onChange={(value) => onChange({ resolution: value })}
      />
      <CardSelect
        label="比例"
        value={aspectRatio ?? ratios[0]!}
        options={ratios.map((value) => ({ value, label: value }))}
        disabled={!model || model.aspectRatioMode === 'source'}
        onChange={(ratio) => onChange({ aspectRatio: ratio })}
      />
      <CardSelect
        label="时长"
        value={durationSeconds}
        options={durations.map((value) => ({ value, label: `${value}s` }))}
        disabled={!model}
        onChange={(seconds) => onChange({ durationSeconds: seconds })}
      />
      {model?.audioMode !== 'none' && (
        <CardField label="音频">
          <CheckBox
            aria-label="音频"
            title={hasNativeAudio ? '模型固定生成原生音频' : '选择是否同时生成音频'}
            checked={hasAudio}
            disabled={hasNativeAudio}
            className={styles.audio}
            onChange={(isOn) => onChange({ enableAudio: isOn })}
          >
            {hasAudio ? '开启' : '关闭'}
          </CheckBox>
        </CardField>
      )}
    </>
  );
}
