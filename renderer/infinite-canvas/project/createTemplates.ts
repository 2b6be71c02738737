/*
 * Adds a template to the project that is already open. `applyCanvasTemplate` asks the run guards,
 * builds the graph, places its nodes near a point and appends nodes and edges to those of the
 * project. It then selects the new nodes and reports how many were added. State is read from and
 * written to the shared store, and the change itself goes through the editing functions, after an
 * undo snapshot.
 */
import { infiniteCanvasTemplates } from '../../../shared/infiniteCanvas/createInfiniteCanvasTemplate.ts';
import { infiniteCanvasTemplateLayoutVersion } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import { placeNodesNearPoint } from '../arrangement/nodePlacement.ts';
import type { CanvasContext } from '../CanvasContext.ts';
import type { CanvasEditing } from '../createCanvasEditing.ts';
import type { RunGuards } from '../createRunGuards.ts';
import { getInfiniteNodeCardSize } from '../nodes/getInfiniteNodeCardSize.ts';
import { canvasWorldSize, findCentre, toWorld } from '../stage/canvasViewport.ts';
import { createTemplateGraph } from './createTemplateGraph.ts';

/** Fills the open project from templates. */
export function createTemplates(
  { store, showCanvasMessage }: CanvasContext,
  { refuseWhileLocalGenerations, refuseDuringRunTransition }: RunGuards,
  { pushUndoSnapshot, changeProject }: CanvasEditing,
) {
  /**
   * Adds the template's nodes around a point of the world, else in view; what is there stays where it is. The first
   * ones lie in the middle of the world, or the map would show half of them.
   */
  function applyCanvasTemplate(
    templateId: string,
    point = store.get().project.workflowNodes.length > 0
      ? toWorld(store.get().viewport, findCentre(store.get().stageSize))
      : findCentre(canvasWorldSize),
  ): void {
    // Asked before anything is built or changed. The second guard is only asked if the first does
    // not refuse.
    if (refuseWhileLocalGenerations('套用模板') || refuseDuringRunTransition('套用模板')) return;
    const { project, props } = store.get();
    const { managedImageModels, managedVideoModels, domesticImageModels } = props;
    const template = createTemplateGraph(templateId, managedImageModels, managedVideoModels, domesticImageModels);
    // Leaves before the undo snapshot, so an empty template adds no undo step and keeps the
    // selection.
    if (template.nodes.length === 0) {
      showCanvasMessage('空白模板没有需要添加的节点；可在画布空白处右键添加单个节点。');
      return;
    }
    const { workflowNodes, workflowEdges, workflowSettings } = project;
    const nodes = placeNodesNearPoint(workflowNodes, template.nodes, point, getInfiniteNodeCardSize);
    // Must come before `changeProject`, or the undo step would already hold the template's nodes.
    pushUndoSnapshot();
    // The old nodes and edges come first and are passed on as they are. Of the settings only the
    // layout version changes, so `templateId` still names the earlier template.
    changeProject({
      workflowNodes: [...workflowNodes, ...nodes],
      workflowEdges: [...workflowEdges, ...template.edges],
      workflowSettings: { ...workflowSettings, templateLayoutVersion: infiniteCanvasTemplateLayoutVersion },
    });
    const ids = nodes.map(({ id }) => id);
    // `ids[0]!` counts on the early return above, which has dealt with templates without nodes.
    store.set({ selectedNodeId: ids[0]!, selectedNodeIds: ids, offeredNodeIds: ids });
    const name = infiniteCanvasTemplates.find(({ id }) => id === templateId)?.name || '工作流';
    showCanvasMessage(`已添加${name}模板，共 ${nodes.length} 个节点；原画布保持不变。`);
  }

  return { applyCanvasTemplate };
}
