/*
 * Builds a label of provider and model for usage figures, trying the video catalogue before the
 * image names.
 */
import { providerConfigs } from '../../../shared/imageModelChoices.ts';
import { getVideoModelMeta } from '../../../shared/videoModelCatalogue.ts';
import { imageModelDisplayName, providerDisplayName } from '../../works/displayNames.ts';

/** Names the model that a debit or a statistic belongs to. */
export function describeUsageModel(providerId: string | null | undefined, modelId: string | null | undefined): string {
  if (!modelId) return '未标记模型';
  // The catalogue is asked only for providers found in providerConfigs; otherwise the image name
  // is used.
  const video = providerId && providerId in providerConfigs ? getVideoModelMeta(providerId, modelId) : undefined;
  const name = video?.displayName ?? imageModelDisplayName(providerId ?? '', modelId);
  return providerId ? `${providerDisplayName(providerId)} / ${name}` : name;
}
