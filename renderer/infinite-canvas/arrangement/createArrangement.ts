/*
 * Creates the actions that group, fold and ungroup nodes and lay out the whole graph. Each reads
 * the store when it is called, does nothing while a run of the whole workflow is starting or
 * stopping, and writes through the canvas's editing functions. Groups are kept in the project's
 * workflow settings, apart from the nodes, which they refer to by id.
 */
import type { CanvasNodeGroup } from '../../../shared/records/workflow.ts';
import type { CanvasContext } from '../CanvasContext.ts';
import type { CanvasEditing } from '../createCanvasEditing.ts';
import { createId } from '../../utils/createId.ts';
import { listSelectedNodeIds } from '../listSelectedNodeIds.ts';
import type { StageFrame } from '../stage/createStageFrame.ts';
import { deriveStageNodes, measureFinishedCard } from '../stage/stageNodes.ts';
import { layoutCanvasByDependency } from './layoutCanvasByDependency.ts';
import { removeFromGroups } from './removeFromGroups.ts';

/** Groups nodes, and puts them in order. */
export function createArrangement(
  { store, showCanvasMessage }: CanvasContext,
  { commitGraphChange, setCanvasGroups }: CanvasEditing,
  { fitCanvasView }: StageFrame,
) {
  // Read afresh on each call, since every edit may replace the list. A project without the setting
  // counts as having no groups.
  const listGroups = (): CanvasNodeGroup[] => store.get().project.workflowSettings.groups ?? [];

  /** A node belongs to one group at most. */
  function groupSelectedNodes(): void {
    if (store.get().runTransitionActive) return;
    const nodeIds = listSelectedNodeIds(store.get());
    if (nodeIds.length === 0) {
      showCanvasMessage('请先选择要组合的节点。');
      return;
    }
    // The selected nodes leave their old groups before the new one is added, which keeps each in a
    // single group. The title counts the groups that remain: with two others it ends in 3. Titles
    // can repeat, so only the id identifies a group.
    const others = removeFromGroups(listGroups(), new Set(nodeIds));
    setCanvasGroups([...others, { id: createId(), title: `组合 ${others.length + 1}`, nodeIds, collapsed: false }]);
    showCanvasMessage(`已将 ${nodeIds.length} 个节点加入新组合。`);
  }

  function toggleCanvasGroup(groupId: string): void {
    const { selectedNodeId, runTransitionActive } = store.get();
    const group = listGroups().find(({ id }) => id === groupId);
    if (!group || runTransitionActive) return;
    setCanvasGroups(listGroups().map((other) => (other === group ? { ...group, collapsed: !group.collapsed } : other)));
    // `group` still holds the state from before the toggle, so this applies to folding only. If
    // the primary selected node is inside, the whole selection is dropped, including nodes outside
    // the group.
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
    const state = store.get();
    if (state.runTransitionActive) return;
    const { workflowNodes, workflowEdges } = state.project;
    const stageNodes = deriveStageNodes(state);
    // The layout works with each card's size on the stage, looked up by node id, so every workflow
    // node needs an entry in `stageNodes`.
    const placed = layoutCanvasByDependency(
      workflowNodes,
      workflowEdges,
      ({ id }) => measureFinishedCard(stageNodes.get(id)!),
      listGroups(),
    );
    // The new positions are committed before the view is fitted, so that the fit can take them
    // into account.
    commitGraphChange(placed);
    fitCanvasView();
    showCanvasMessage('已按依赖方向整理全部节点。');
  }

  return { groupSelectedNodes, toggleCanvasGroup, ungroupCanvasNodes, tidyCanvasLayout };
}
