import type { CanvasNodeGroup, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasContext } from '../CanvasContext.ts';
import type { CanvasEditing } from '../createCanvasEditing.ts';
import { createId } from '../createId.ts';
import { getInfiniteNodeCardSize } from '../nodes/getInfiniteNodeCardSize.ts';
import { fitInfiniteCanvasView } from '../stage/canvasViewport.ts';
import { layoutCanvasByDependency } from './layoutCanvasByDependency.ts';

export type Arrangement = ReturnType<typeof createArrangement>;

/** Groups nodes, and puts them in order. */
export function createArrangement(
  { store, showCanvasMessage }: CanvasContext,
  { commitGraphChange, setCanvasGroups }: CanvasEditing,
) {
  const listGroups = (): CanvasNodeGroup[] => store.get().project.workflowSettings.groups ?? [];

  /** A node belongs to one group at most. */
  function groupSelectedNodes(): void {
    const { selectedNodeId, selectedNodeIds, runTransitionActive } = store.get();
    if (runTransitionActive) return;
    const nodeIds = selectedNodeIds.length > 0 ? selectedNodeIds : selectedNodeId ? [selectedNodeId] : [];
    if (nodeIds.length === 0) {
      showCanvasMessage('请先选择要组合的节点。');
      return;
    }
    const others = listGroups()
      .map((group) => ({ ...group, nodeIds: group.nodeIds.filter((id) => !nodeIds.includes(id)) }))
      .filter((group) => group.nodeIds.length > 0);
    setCanvasGroups([...others, { id: createId(), title: `组合 ${others.length + 1}`, nodeIds, collapsed: false }]);
    showCanvasMessage(`已将 ${nodeIds.length} 个节点加入新组合。`);
  }

  function toggleCanvasGroup(groupId: string): void {
    const { selectedNodeId, runTransitionActive } = store.get();
    const group = listGroups().find(({ id }) => id === groupId);
    if (!group || runTransitionActive) return;
    setCanvasGroups(listGroups().map((other) => (other === group ? { ...group, collapsed: !group.collapsed } : other)));
    if (!group.collapsed && selectedNodeId && group.nodeIds.includes(selectedNodeId)) {
      store.set({ selectedNodeId: null, selectedNodeIds: [] });
    }
  }

  function ungroupCanvasNodes(groupId: string): void {
    if (store.get().runTransitionActive) return;
    setCanvasGroups(listGroups().filter(({ id }) => id !== groupId));
    showCanvasMessage('已取消组合，节点和连线保持不变。');
  }

  function tidyCanvasLayout(): void {
    const { project, stageSize, runTransitionActive } = store.get();
    if (runTransitionActive) return;
    const { workflowNodes, workflowEdges } = project;
    const promptedIds = new Set(
      workflowEdges.filter(({ toPort }) => toPort === 'prompt').map(({ toNodeId }) => toNodeId),
    );
    const getSize = (node: WorkflowNode) =>
      getInfiniteNodeCardSize(node, { promptInputConnected: promptedIds.has(node.id) });
    const nodes = layoutCanvasByDependency(workflowNodes, workflowEdges, getSize);
    commitGraphChange(nodes);
    if (stageSize.width > 0 && stageSize.height > 0) store.set({ viewport: fitInfiniteCanvasView(nodes, stageSize) });
    showCanvasMessage('已按依赖方向整理全部节点。');
  }

  return { groupSelectedNodes, toggleCanvasGroup, ungroupCanvasNodes, tidyCanvasLayout };
}
