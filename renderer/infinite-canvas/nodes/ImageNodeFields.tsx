/*
 * Draws the four selects with which an image node sets its input mode, quality, aspect ratio and
 * output count. The component keeps no state: it shows what the node holds, or a default, and
 * sends each choice up through `onChange` as a partial node for the caller to merge. The model
 * option decides which qualities are listed and which ratios can be picked.
 */
import { SOFTWARE_IMAGE_ASPECT_RATIOS } from '../../../shared/domesticImageModels.ts';
import {
  capabilityPatchForInputKind,
  nodeInputKind,
  type NodeInputKind,
} from '../../../shared/infiniteCanvas/nodeInputKind.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { maxGenerationOutputCount } from '../../works/generationModes.ts';
import { clampOutputCount } from '../../works/workspaceValues.ts';
import { CardSelect } from './CardField.tsx';
import type { NodeModelOption } from './nodeModelOptions.ts';
import { listQualityOptions, nodeQualityOptionValue, qualityOptionToSettings } from './nodeQualityOptions.ts';

/**
 * `nodeInputKind` reads the shown mode back from the node, so a kind it can return needs an entry
 * here to have a label.
 */
const inputKinds: readonly { value: NodeInputKind; label: string }[] = [
  { value: 'text', label: '文生图' },
  { value: 'product', label: '商品图生图' },
  { value: 'reference', label: '参考图生图' },
];

/**
 * Starts at 1, as a run of nothing is no choice: index 0 becomes the value 1 with the label 1张,
 * and the last entry equals `maxGenerationOutputCount`.
 */
const counts = Array.from({ length: maxGenerationOutputCount }, (_, index) => ({
  value: index + 1,
  label: `${index + 1}张`,
}));

interface ImageNodeFieldsProps {
  node: WorkflowNode;
  option: NodeModelOption;
  onChange: (patch: Partial<WorkflowNode>) => void;
}

export function ImageNodeFields({ node, option, onChange }: ImageNodeFieldsProps) {
  // The defaults are only shown. They reach the node when a choice is made, and a change of mode
  // hands the count on to `capabilityPatchForInputKind`.
  const { aspectRatio = '1:1', outputCount = 1 } = node;
  const qualities = listQualityOptions(option);
  const quality = nodeQualityOptionValue(node, option);
  // A missing list and an empty one both come down to 1:1, so at least that ratio counts as
  // offered.
  const offeredRatios = option.aspectRatios?.length ? option.aspectRatios : ['1:1'];
  return (
    <>
      <CardSelect
        label="模式"
        title="生成模式"
        value={nodeInputKind(node)}
        options={inputKinds}
        onChange={(inputKind) => onChange(capabilityPatchForInputKind(inputKind, outputCount))}
      />
      <CardSelect
        label="质量"
        title={qualities.find(({ value }) => value === quality)?.label}
        value={quality}
        options={qualities}
        onChange={(value) => onChange(qualityOptionToSettings(option, value))}
      />
      <CardSelect
        label="比例"
        value={aspectRatio}
        options={SOFTWARE_IMAGE_ASPECT_RATIOS.map((ratio) => {
          // A ratio that the model lacks stays in the list, disabled and marked, so a node that
          // still holds it after a change of model shows its value.
          const isOffered = offeredRatios.includes(ratio);
          return { value: ratio, label: isOffered ? ratio : `${ratio}（当前模型不支持）`, disabled: !isOffered };
        })}
        onChange={(ratio) => onChange({ aspectRatio: ratio })}
      />
      <CardSelect
        label="张数"
        title={`数量：${outputCount}`}
        value={outputCount}
        options={counts}
        onChange={(count) => onChange({ outputCount: clampOutputCount(count) })}
      />
    </>
  );
}
