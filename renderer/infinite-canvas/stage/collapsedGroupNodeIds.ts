import type { CanvasNodeGroup } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';

/** The nodes that folded groups hide. They go on working; only their cards and edges are not drawn. */
export const collapsedGroupNodeIds = (groups: readonly CanvasNodeGroup[]): Set<string> =>
  new Set(groups.filter(({ collapsed }) => collapsed).flatMap(({ nodeIds }) => nodeIds));

export const deriveHiddenNodeIds: (state: CanvasState) => ReadonlySet<string> = createDerivation(
  ({ project }: CanvasState) => [project.workflowSettings.groups] as const,
  (groups) => collapsedGroupNodeIds(groups ?? []),
);
