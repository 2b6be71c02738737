import type { PromptServiceConfig } from '../../../shared/records/prompt.ts';
import { listPromptModels, type PromptModel } from '../../workspaces/promptModels.ts';

const modelIds: readonly string[] = ['doubao-seed-2-1-pro', 'qwen3.7-max-2026-06-08'];

/** The models that answer free questions; a text node uses its own, else the first. */
export const listTextNodeModels = (config: PromptServiceConfig | null): PromptModel[] =>
  listPromptModels(config).filter(({ modelId }) => modelIds.includes(modelId));
