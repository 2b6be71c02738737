import type { WorkflowNode } from '../../shared/records/workflow.ts';
import { keepReferences } from '../utils/keepReferences.ts';
import type { CanvasState } from './CanvasState.ts';
import { createDerivation } from './createDerivation.ts';

/**
 * The nodes of the project without their places, which only the stage needs. It is the same list as long as nodes are
 * merely moved, so that nothing that follows from it is worked out anew at each step of a gesture.
 */
export const deriveUnplacedNodes = createDerivation(
  ({ project }: CanvasState) => [project.workflowNodes],
  createNodeKeeper(),
);

function createNodeKeeper() {
  let known = new Map<string, { source: WorkflowNode; node: WorkflowNode }>();
  let list: WorkflowNode[] = [];
  return (nodes: readonly WorkflowNode[]): WorkflowNode[] => {
    known = new Map(
      nodes.map((source) => {
        const old = known.get(source.id);
        if (old?.source === source) return [source.id, old];
        return [source.id, { source, node: keepReferences(old?.node, { ...source, x: 0, y: 0 }) }];
      }),
    );
    const unplaced = Array.from(known.values(), ({ node }) => node);
    const isSame = unplaced.length === list.length && unplaced.every((node, index) => node === list[index]);
    if (!isSame) list = unplaced;
    return list;
  };
}
