import type { PromptServiceConfig } from '../../../shared/records/prompt.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { listPromptModels, type PromptModel } from '../../page/promptModels.ts';

const modelIds: readonly string[] = ['doubao-seed-2-1-pro', 'qwen3.7-max-2026-06-08'];

/** Whether a model answers free questions. */
export const isTextNodeModel = ({ modelId }: PromptModel): boolean => modelIds.includes(modelId);

export const listTextNodeModels = (config: PromptServiceConfig | null): PromptModel[] =>
  listPromptModels(config).filter(isTextNodeModel);

/** The model that a text node names, else the first; its card shows the same. */
export const resolveTextNodeModel = (
  { promptProviderId, promptModelId }: WorkflowNode,
  models: readonly PromptModel[],
): PromptModel | undefined =>
  models.find(({ providerId, modelId }) => providerId === promptProviderId && modelId === promptModelId) ?? models[0];
