/*
 * Settles which model the nodes order just before a run, then passes on to the saving code. The
 * store supplies the project and the model lists, the resolvers pick a model for a node, and the
 * new nodes go back through `editing.changeProject` before the save begins.
 */
import { noteOrderedModel } from '../../../shared/infiniteCanvas/orderedModel.ts';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { isInfiniteCanvasGenerationNode } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { listNodeModelOptions, resolveNodeImageChoice } from '../nodes/nodeModelOptions.ts';
import { listTextNodeModels, resolveTextNodeModel } from './textNodeModels.ts';

/** Saves the open project for the main process to run. Null when it can't be saved, which the user is told. */
export function createRunSaving({ store, editing, saving }: CanvasCore): () => Promise<CanvasProject | null> {
  /** The main process knows no default: nodes order from the models that their cards show. */
  function nameOrders(): void {
    const { project, props } = store.get();
    const models = listTextNodeModels(props.promptServiceConfig);
    const imageOptions = listNodeModelOptions('imageToImage', props.managedImageModels, [], props.domesticImageModels);
    const nameModel = (node: WorkflowNode): WorkflowNode => {
      // The options listed above are for images, so video nodes are passed over, and an empty list
      // leaves nothing to choose from.
      if (isInfiniteCanvasGenerationNode(node.kind) && node.kind !== 'video' && imageOptions.length > 0) {
        return noteOrderedModel(node, resolveNodeImageChoice(node, imageOptions));
      }
      const model = node.kind === 'promptExtract' ? resolveTextNodeModel(node, models) : undefined;
      // Unchanged nodes must come back as the same object, because the check below compares by
      // reference to decide whether the project is edited at all.
      if (!model || (model.providerId === node.promptProviderId && model.modelId === node.promptModelId)) return node;
      return { ...node, promptProviderId: model.providerId, promptModelId: model.modelId };
    };
    const workflowNodes = project.workflowNodes.map(nameModel);
    const isChanged = workflowNodes.some((node, index) => node !== project.workflowNodes[index]);
    if (isChanged) editing.changeProject({ workflowNodes });
  }

  return () => {
    // Has to come before the save, which would otherwise miss the models just written into the
    // project.
    nameOrders();
    return saving.ensureCanvasSaved();
  };
}
