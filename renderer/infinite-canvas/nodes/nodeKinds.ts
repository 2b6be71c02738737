import { isModelNodeKind } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import type { WorkflowNode, WorkflowNodeKind } from '../../../shared/records/workflow.ts';
import { infiniteNodePalette } from './infiniteNodePalette.ts';

export {
  isInfiniteCanvasGenerationNode as isGenerationNodeKind,
  isModelNodeKind,
} from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';

/** The kinds that take part in the run of a whole workflow. */
export const isRunnableNodeKind = (kind: WorkflowNodeKind): boolean =>
  isModelNodeKind(kind) || kind === 'detailPage' || kind === 'export';

export const nodeKindDescription = (kind: WorkflowNodeKind): string =>
  infiniteNodePalette.find((entry) => entry.kind === kind)?.description ?? 'AI 工作流节点';

export function nodeResultMediaType({ kind, resultMediaType, resultPath }: WorkflowNode): 'image' | 'video' {
  return resultMediaType ?? (kind === 'video' && resultPath ? 'video' : 'image');
}

/** Whether the results hang below the card's body; the other kinds show theirs in it. */
export function hasNodeResultPreview({ kind, resultPath }: WorkflowNode): boolean {
  return Boolean(resultPath) && !['upload', 'result', 'repairResult', 'collection'].includes(kind);
}
