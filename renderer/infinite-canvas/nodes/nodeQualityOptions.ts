/*
 * Treats cloud qualities and picture sizes as one list of choices, told apart by their `value`,
 * and turns a choice back into the two settings stored on a node. The lookups share one order of
 * fallbacks. Only a type comes from `nodeModelOptions.ts`, which calls these functions, so the two
 * modules form no import cycle at run time.
 */
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import type { ImageQuality } from '../../../shared/records/models.ts';
import { imageQualityIds, qualityLabel } from '../../works/displayNames.ts';
import type { NodeModelOption } from './nodeModelOptions.ts';

/** A quality of a cloud model, or a picture size of a server-managed one. */
export interface NodeQualityOption {
  value: string;
  label: string;
  quality: ImageQuality;
  sizePresetId?: string;
}

/**
 * The prefix keeps a preset from being taken for a quality of the same name: `high` becomes
 * `size:high`.
 */
export const sizeOptionValue = (sizePresetId: string): string => `size:${sizePresetId}`;

export const defaultQualityOptions: readonly NodeQualityOption[] = imageQualityIds.map((quality) => ({
  value: quality,
  label: qualityLabel(quality),
  quality,
}));

export const listQualityOptions = ({ qualityOptions }: NodeModelOption): readonly NodeQualityOption[] =>
  qualityOptions?.length ? qualityOptions : defaultQualityOptions;

/** The node's own choice where the model offers it, else the model's default. */
export function nodeQualityOptionValue(
  { quality, sizePresetId }: Pick<WorkflowNode, 'quality' | 'sizePresetId'>,
  option: NodeModelOption,
): string {
  return pickQualityOption(option, sizePresetId ? sizeOptionValue(sizePresetId) : quality).value;
}

export function qualityOptionToSettings(
  option: NodeModelOption,
  value: string | undefined,
): Pick<NodeQualityOption, 'quality' | 'sizePresetId'> {
  const { quality, sizePresetId } = pickQualityOption(option, value);
  // Both keys are returned even when the preset is undefined, so spreading the result over a node
  // clears an old preset.
  return { quality, sizePresetId };
}

function pickQualityOption(option: NodeModelOption, value: string | undefined): NodeQualityOption {
  const options = listQualityOptions(option);
  const find = (wanted?: string): NodeQualityOption | undefined => options.find((entry) => entry.value === wanted);
  // The last step needs a list that isn't empty, which rests on `imageQualityIds` having entries.
  return find(value) ?? find(option.defaultQualityOptionValue) ?? options[0]!;
}
