/*
 * Finds the model that a video node names and turns the node's settings into ones that this model
 * offers. `resolveInfiniteVideoExecutionSettings` looks among the enabled models first, then hands
 * the node over as the current settings to be fitted one by one. A model that is not found gives
 * null, whereas a setting that does not fit is silently replaced.
 */
import type { ManagedVideoModel } from '../records/models.ts';
import type { WorkflowNode } from '../records/workflow.ts';
import { firstFrameRatio } from '../videoModelCatalogue.ts';

/** The settings of a video node, fitted to one model. */
export interface InfiniteVideoModelPatch extends Pick<ManagedVideoModel, 'providerId' | 'modelId'> {
  aspectRatio: string;
  durationSeconds: number;
  resolution: ManagedVideoModel['defaultResolution'];
  enableAudio: boolean;
}

export interface InfiniteVideoExecutionSettings extends InfiniteVideoModelPatch {
  model: ManagedVideoModel;
}

type ChosenModel = Pick<WorkflowNode, 'providerId' | 'modelId'>;
type ChosenSettings = Pick<WorkflowNode, 'aspectRatio' | 'durationSeconds' | 'resolution' | 'enableAudio'>;

export function resolveInfiniteVideoModelOption<Option extends { providerId: string; modelId: string }>(
  node: ChosenModel,
  options: readonly Option[],
): Option | null {
  // Both ids have to match, so an equal model id at another provider is not taken.
  return options.find(({ providerId, modelId }) => providerId === node.providerId && modelId === node.modelId) ?? null;
}

export function resolveInfiniteVideoModel(
  node: ChosenModel,
  models: readonly ManagedVideoModel[],
): ManagedVideoModel | null {
  return resolveInfiniteVideoModelOption(
    node,
    models.filter(({ enabled }) => enabled),
  );
}

/** Keeps of the current settings what the model allows. */
export function createInfiniteVideoModelPatch(
  model: ManagedVideoModel,
  current: ChosenSettings = {},
): InfiniteVideoModelPatch {
  // Sound is on for `model_native` even if the node turned it off. With `selectable` it is on
  // unless the node says false, and in any other mode it is off.
  return {
    providerId: model.providerId,
    modelId: model.modelId,
    aspectRatio: fitAspectRatio(model, current.aspectRatio),
    durationSeconds: fitDuration(model, current.durationSeconds),
    resolution: fitResolution(model, current.resolution),
    enableAudio:
      model.audioMode === 'model_native' || (model.audioMode === 'selectable' && (current.enableAudio ?? true)),
  };
}

export function resolveInfiniteVideoExecutionSettings(
  node: ChosenModel & ChosenSettings,
  models: readonly ManagedVideoModel[],
): InfiniteVideoExecutionSettings | null {
  const model = resolveInfiniteVideoModel(node, models);
  return model && { model, ...createInfiniteVideoModelPatch(model, node) };
}

function fitAspectRatio({ aspectRatios, aspectRatioMode }: ManagedVideoModel, current?: string): string {
  const ratio = (current ?? '').replace(/\s+/g, '');
  // In `source` mode the node's choice is ignored and the first listed ratio is used. Otherwise
  // "16 : 9" matches "16:9", since the spaces are gone by now.
  return aspectRatioMode !== 'source' && aspectRatios.includes(ratio) ? ratio : (aspectRatios[0] ?? firstFrameRatio);
}

function fitDuration({ durations, defaultDurationSeconds }: ManagedVideoModel, current?: number): number {
  // Rounds up, and a missing value becomes NaN, which no listed length equals. With durations 5
  // and 10 and a default of 5, 4.2 gives 5, but 7 also gives 5: the default comes next, not the
  // nearest length.
  const wanted = Math.ceil(Number(current));
  return (
    [wanted, defaultDurationSeconds].find((seconds) => durations.includes(seconds)) ??
    durations[0] ??
    defaultDurationSeconds
  );
}

function fitResolution(
  { resolutions, defaultResolution }: ManagedVideoModel,
  current?: string,
): ManagedVideoModel['defaultResolution'] {
  // The node's choice comes first, then the default if it is listed, then the first entry. The
  // fixed value is reached only when the list is empty.
  return (
    resolutions.find((resolution) => resolution === current) ??
    resolutions.find((resolution) => resolution === defaultResolution) ??
    resolutions[0] ??
    '720p'
  );
}
