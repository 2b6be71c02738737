import { combineStops } from '../../utils/combineStops.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { migrateLegacyQueueNodes } from './queueNodeImages.ts';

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
