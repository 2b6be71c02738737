import type { CanvasProject } from '../../../shared/records/canvas.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { listTextNodeModels, resolveTextNodeModel } from './textNodeModels.ts';

/** Saves the open project for the main process to run. Null when it can't be saved, which the user is told. */
export function createRunSaving({ store, editing, saving }: CanvasCore): () => Promise<CanvasProject | null> {
  /** The main process knows no default: text nodes get the model that their cards show. */
  function nameTextModels(): void {
    const { project, props } = store.get();
    const models = listTextNodeModels(props.promptServiceConfig);
    const workflowNodes = project.workflowNodes.map((node) => {
      const model = node.kind === 'promptExtract' ? resolveTextNodeModel(node, models) : undefined;
      if (!model || (model.providerId === node.promptProviderId && model.modelId === node.promptModelId)) return node;
      return { ...node, promptProviderId: model.providerId, promptModelId: model.modelId };
    });
    const isChanged = workflowNodes.some((node, index) => node !== project.workflowNodes[index]);
    if (isChanged) editing.changeProject({ workflowNodes });
  }

  return () => {
    nameTextModels();
    return saving.ensureCanvasSaved();
  };
}
