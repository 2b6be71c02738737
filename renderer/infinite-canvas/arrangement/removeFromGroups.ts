import type { CanvasNodeGroup } from '../../../shared/records/workflow.ts';

/** Groups that are left empty go, too. */
export const removeFromGroups = (
  groups: readonly CanvasNodeGroup[] | undefined,
  nodeIds: ReadonlySet<string>,
): CanvasNodeGroup[] =>
  (groups ?? [])
    .map((group) => ({ ...group, nodeIds: group.nodeIds.filter((id) => !nodeIds.has(id)) }))
    .filter((group) => group.nodeIds.length > 0);
