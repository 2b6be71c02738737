/*
 * Builds a new project in memory, without saving it. `createPreferredDraft` picks the models and
 * canvas preferences out of the workspace props and hands them to `createInfiniteCanvasDraft`.
 * That takes nodes and edges from `createTemplateGraph`, run limits from `canvasRunDefaults` and
 * fixed values for the rest. The result is marked by `draft: true`, which other canvas code reads
 * to tell it from a stored project.
 */
import { clamp } from '../../../shared/clamp.ts';
import type { DomesticImageModelDefinition } from '../../../shared/domesticImageModels.ts';
import { infiniteCanvasTemplateLayoutVersion } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../../../shared/records/models.ts';
import type { WorkflowSettings } from '../../../shared/records/workflow.ts';
import type { SettingsPreferences } from '../../page/SettingsPreferences.ts';
import type { InfiniteCanvasWorkspaceProps } from '../InfiniteCanvasWorkspaceProps.ts';
import { type OpenCanvasProject, originalViewport } from '../CanvasState.ts';
import { createId } from '../../utils/createId.ts';
import { createTemplateGraph } from './createTemplateGraph.ts';

export const workflowSchemaVersion = 3;

/** A project that exists only in the page until its first save. */
export function createInfiniteCanvasDraft(
  templateId = 'blank',
  managedImageModels: readonly ManagedImageModel[],
  managedVideoModels: readonly ManagedVideoModel[],
  preferences: SettingsPreferences['canvas'],
  domesticImageModels: readonly DomesticImageModelDefinition[],
): OpenCanvasProject {
  const { nodes, edges } = createTemplateGraph(templateId, managedImageModels, managedVideoModels, domesticImageModels);
  // Read once, so that `createdAt` and `updatedAt` are equal in a new draft.
  const now = new Date().toISOString();
  // The graph goes into `workflowNodes`, while `nodes` stays empty. In `workflowSettings` the
  // spread has to come first: `canvasRunDefaults` also returns a `templateId`, the preferred one,
  // and the later line replaces it with the template that the graph was built from. With 'blank'
  // as the argument and another template preferred, the draft says 'blank'.
  return {
    id: `draft-${createId()}`,
    userId: '',
    canvasKind: 'infinite',
    title: '未命名无限画布',
    width: 9000,
    height: 6000,
    background: '#fffaf3',
    nodes: [],
    workflowNodes: nodes,
    workflowEdges: edges,
    workflowQueue: [],
    workflowSchemaVersion,
    graphRevision: 0,
    workflowSettings: {
      ...canvasRunDefaults(preferences),
      templateId,
      templateLayoutVersion: infiniteCanvasTemplateLayoutVersion,
      runnerIntent: 'paused',
      watchEnabled: false,
    },
    legacyWorkflowActivity: [],
    viewport: originalViewport,
    gridEnabled: true,
    snapEnabled: true,
    selectedNodeIds: [],
    createdAt: now,
    updatedAt: now,
    draft: true,
  };
}

/** A draft as the user's preferences want new projects. */
export const createPreferredDraft = ({
  canvasPreferences,
  managedImageModels,
  managedVideoModels,
  domesticImageModels,
}: InfiniteCanvasWorkspaceProps): OpenCanvasProject =>
  createInfiniteCanvasDraft(
    canvasPreferences.defaultTemplateId,
    managedImageModels,
    managedVideoModels,
    canvasPreferences,
    domesticImageModels,
  );

/** How a new project runs unless the user says otherwise. */
export function canvasRunDefaults({
  defaultTemplateId = 'blank',
  defaultMaxParallelNodes = 5,
  continueOnError = false,
}: Partial<SettingsPreferences['canvas']> = {}): Pick<
  WorkflowSettings,
  'templateId' | 'maxParallelNodes' | 'continueOnError'
> {
  // Rounding before clamping gives a whole number from 1 to 5: 2.6 becomes 3, 0.4 becomes 0 and
  // then 1, and 9 becomes 5. A missing preference counts as 5.
  return {
    templateId: defaultTemplateId,
    maxParallelNodes: clamp(Math.round(defaultMaxParallelNodes), 1, 5),
    continueOnError,
  };
}
