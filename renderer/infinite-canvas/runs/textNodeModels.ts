import type { PromptServiceConfig } from '../../../shared/records/prompt.ts';
import { listPromptModels, type PromptModel } from '../../workspaces/promptModels.ts';

const modelIds: readonly string[] = ['doubao-seed-2-1-pro', 'qwen3.7-max-2026-06-08'];

/** Whether a model answers free questions. */
export const isTextNodeModel = ({ modelId }: PromptModel): boolean => modelIds.includes(modelId);

/** A text node uses its own, else the first. */
export const listTextNodeModels = (config: PromptServiceConfig | null): PromptModel[] =>
  listPromptModels(config).filter(isTextNodeModel);
