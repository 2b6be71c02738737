import { layoutInfiniteCanvasTemplateNodes } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { getInfiniteNodeCardSize } from '../nodes/getInfiniteNodeCardSize.ts';
import { isGenerationNodeKind } from '../nodes/nodeKinds.ts';

/** Leaves room below each card for its first results: a long prompt has made it taller than the layout expects. */
export const layOutTemplateCards = (nodes: readonly WorkflowNode[]): WorkflowNode[] =>
  layoutInfiniteCanvasTemplateNodes(
    nodes.map((node) =>
      isGenerationNodeKind(node.kind)
        ? { ...node, height: getInfiniteNodeCardSize({ ...node, resultPath: 'result' }).height }
        : node,
    ),
  );
