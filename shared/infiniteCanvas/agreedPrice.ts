import type { WorkflowNode } from '../records/workflow.ts';

const pricedFields = [
  'providerId',
  'modelId',
  'quality',
  'sizePresetId',
  'outputCount',
  'resolution',
  'durationSeconds',
  'promptProviderId',
  'promptModelId',
] as const satisfies (keyof WorkflowNode)[];

const describeOrder = (node: WorkflowNode): string => pricedFields.map((field) => node[field]).join(' ');

/** Notes the price that the card of a node names. Whatever is confirmed from now on is confirmed with it. */
export function noteAgreedPrice(node: WorkflowNode, points: number | undefined): WorkflowNode {
  const order = describeOrder(node);
  if (node.agreedPrice?.order === order && node.agreedPrice.points === points) return node;
  const { agreedPrice, ...rest } = node;
  if (points !== undefined) return { ...node, agreedPrice: { order, points } };
  return agreedPrice ? rest : node;
}

/** By node. */
export const listAgreedPrices = (nodes: readonly WorkflowNode[]): Record<string, number> =>
  Object.fromEntries(
    nodes.flatMap((node) => {
      const points = readAgreedPrice(node);
      return points === undefined ? [] : [[node.id, points]];
    }),
  );

/** Undefined where nobody has named a price, or where the node has been edited since. */
export const readAgreedPrice = (node: WorkflowNode): number | undefined =>
  node.agreedPrice?.order === describeOrder(node) ? node.agreedPrice.points : undefined;
