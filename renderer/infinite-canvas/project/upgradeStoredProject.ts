import {
  infiniteCanvasTemplateLayoutVersion,
  upgradeLegacyInfiniteCanvasTemplateLayout,
} from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import { upgradeLegacyInfiniteCanvasTextNodeTitles } from '../../../shared/infiniteCanvas/upgradeInfiniteCanvasGraph.ts';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import type { CanvasQueueItem, WorkflowNode, WorkflowSettings } from '../../../shared/records/workflow.ts';
import type { OpenCanvasProject } from '../CanvasState.ts';

/** Brings projects of older versions up to date. The message tells what has changed. */
export function upgradeStoredProject(
  stored: CanvasProject,
  queueItems: readonly CanvasQueueItem[],
): { project: OpenCanvasProject; message?: string } {
  const known: Partial<CanvasProject> = stored;
  const { workflowNodes = [], workflowEdges = [], workflowSettings = {} as WorkflowSettings } = known;
  const withQueues = migrateLegacyQueueNodes(workflowNodes, queueItems);
  const titles = upgradeLegacyInfiniteCanvasTextNodeTitles(withQueues ?? workflowNodes);
  const layout = upgradeLegacyInfiniteCanvasTemplateLayout(titles.nodes);
  const messages = [
    withQueues && '旧版项目队列已迁移到第一个图片队列节点，其他队列节点保持独立。',
    titles.upgraded && !layout.upgraded && '已将旧版“提示词提取”节点更新为“文本节点”。',
    layout.upgraded && '已整理旧模板布局，节点出图后也不会互相覆盖。',
  ];
  const project = { ...stored, workflowNodes: layout.nodes, workflowEdges, workflowSettings, draft: false };
  if (layout.upgraded) {
    const templateLayoutVersion = infiniteCanvasTemplateLayoutVersion;
    project.workflowSettings = { ...workflowSettings, templateLayoutVersion };
    project.viewport = undefined; // it is fitted to the new places
  }
  return { project, message: messages.filter(Boolean).join('') || undefined };
}

/**
 * Projects from before queue nodes held images: the first queue node takes over those of the project. Null for all
 * others. There an empty queue node is just that, and must not pick up what was added to another one.
 */
export function migrateLegacyQueueNodes(
  nodes: readonly WorkflowNode[],
  queueItems: readonly CanvasQueueItem[],
): WorkflowNode[] | null {
  const queueNodes = nodes.filter(({ kind }) => kind === 'imageQueue');
  if (queueNodes.length === 0 || queueItems.length === 0) return null;
  if (queueNodes.some(({ queueImagePaths }) => queueImagePaths)) return null;
  const queueImagePaths = queueItems.map(({ sourcePath }) => sourcePath);
  return nodes.map((node) =>
    node.kind === 'imageQueue' ? { ...node, queueImagePaths: node === queueNodes[0] ? queueImagePaths : [] } : node,
  );
}
