import { combineStops } from '../../utils/combineStops.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import type { CanvasQueueItem, WorkflowNode } from '../../../shared/records/workflow.ts';

/** Looks once at each project that is opened, for images that were queued before its nodes held any. */
export function migrateLegacyQueues({ store, editing, showCanvasMessage }: CanvasCore): () => void {
  let openedAt = '';
  let isChecked = false;

  function beginProject(): void {
    openedAt = new Date().toISOString();
    isChecked = false;
  }

  function checkQueue(): void {
    const { project, queueItems } = store.get();
    const ownItems = queueItems.filter(({ projectId }) => projectId === project.id);
    if (isChecked || ownItems.length === 0) return;
    isChecked = true;
    // Whatever is queued from now on has a node of its own.
    const earlierItems = ownItems.filter(({ createdAt }) => createdAt < openedAt);
    const workflowNodes = migrateLegacyQueueNodes(project.workflowNodes, earlierItems);
    if (!workflowNodes) return;
    editing.changeProject({ workflowNodes });
    showCanvasMessage('旧版项目队列已迁移到第一个图片队列节点，其他队列节点保持独立。');
  }

  return combineStops(
    store.watch(({ project }) => [project.id], beginProject, true),
    store.watch(({ queueItems }) => [queueItems], checkQueue),
  );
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
