import type { WorkflowNode } from '../records/workflow.ts';
import { orderDefaults } from './workflowNodeFields.ts';

type ModelChoice = Pick<WorkflowNode, 'providerId' | 'modelId' | 'quality' | 'sizePresetId'>;

const nameChoice = ({ providerId, modelId, quality, sizePresetId }: ModelChoice): string =>
  [providerId, modelId, quality ?? orderDefaults.quality, sizePresetId].join(' ');

/**
 * Notes what a node orders from where the cloud doesn't offer what it names. Its own choice stays: what was made from it
 * is not outdated, and it comes back with the model.
 */
export function noteOrderedModel(node: WorkflowNode, choice: ModelChoice): WorkflowNode {
  const [own, offered] = [nameChoice(node), nameChoice(choice)];
  const { orderedModel, ...rest } = node;
  if (own === offered) return orderedModel ? rest : node;
  if (orderedModel?.insteadOf === own && nameChoice(orderedModel) === offered) return node;
  const { providerId, modelId, quality, sizePresetId } = choice;
  return { ...node, orderedModel: { insteadOf: own, providerId, modelId, quality, sizePresetId } };
}

/** The node as it is ordered. */
export function applyOrderedModel(node: WorkflowNode): WorkflowNode {
  const { orderedModel } = node;
  if (orderedModel?.insteadOf !== nameChoice(node)) return node;
  const { providerId, modelId, quality, sizePresetId } = orderedModel;
  return { ...node, providerId, modelId, quality, sizePresetId };
}
