/*
 * Builds a new node record for a kind and hands it back; storing it is left to the caller. The
 * kind decides the palette entry, the starting frame and whether the node generates something. For
 * a kind that does, a default model option is fetched and turned into image or video settings,
 * which are spread over the common fields. The id and position come from outside, and the model
 * lists are just read.
 */
import type { DomesticImageModelDefinition } from '../../../shared/domesticImageModels.ts';
import type { CanvasPoint, CanvasSize } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import {
  createInfiniteVideoModelPatch,
  resolveInfiniteVideoModel,
} from '../../../shared/infiniteCanvas/infiniteVideoSettings.ts';
import { getPreset } from '../../../shared/productShotPresets.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../../../shared/records/models.ts';
import type { WorkflowNode, WorkflowNodeKind } from '../../../shared/records/workflow.ts';
import { firstFrameRatio } from '../../../shared/videoModelCatalogue.ts';
import { infiniteNodePalette, type InfiniteNodePaletteEntry } from './infiniteNodePalette.ts';
import { isInfiniteCanvasGenerationNode } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import {
  enabledManagedVideoModels,
  fitAspectRatio,
  getDefaultNodeModelOption,
  type NodeModelOption,
} from './nodeModelOptions.ts';
import { qualityOptionToSettings } from './nodeQualityOptions.ts';

/** A node as the palette adds it, set up for the first model on offer. */
export function createInfiniteNode(
  kind: WorkflowNodeKind,
  managedImageModels: readonly ManagedImageModel[],
  managedVideoModels: readonly ManagedVideoModel[],
  domesticImageModels: readonly DomesticImageModelDefinition[],
  id: string,
  position: CanvasPoint,
): WorkflowNode {
  // A kind without a palette entry borrows title and prompt from the first entry but keeps its own
  // kind, so size and settings still follow what was asked for.
  const entry = infiniteNodePalette.find((candidate) => candidate.kind === kind) ?? infiniteNodePalette[0]!;
  const { label: title, defaultPrompt } = entry;
  const node: WorkflowNode = {
    id,
    kind,
    title,
    ...position,
    ...startingSize(kind),
    status: kind === 'upload' ? 'idle' : 'ready',
  };
  if (kind === 'note') return { ...node, note: defaultPrompt };
  if (kind === 'promptExtract') return { ...node, prompt: defaultPrompt };
  // The remaining kinds that do not generate leave here without the entry's prompt and without
  // model fields.
  if (!isInfiniteCanvasGenerationNode(kind)) return node;
  const option = getDefaultNodeModelOption(kind, managedImageModels, managedVideoModels, domesticImageModels);
  return {
    ...node,
    prompt: defaultPrompt,
    outputCount: 1,
    ...(kind === 'video' ? createVideoSettings(option, managedVideoModels) : createImageSettings(kind, option, entry)),
  };
}

function createImageSettings(
  kind: WorkflowNodeKind,
  option: NodeModelOption,
  { defaultPresetId }: InfiniteNodePaletteEntry,
): Partial<WorkflowNode> {
  const { providerId, modelId, defaultQualityOptionValue } = option;
  // The preset's ratio is a wish, 1:1 without a preset; fitAspectRatio settles it against the
  // chosen option.
  return {
    providerId,
    modelId,
    aspectRatio: fitAspectRatio(option, defaultPresetId ? getPreset(defaultPresetId).defaultAspectRatio : '1:1'),
    ...qualityOptionToSettings(option, defaultQualityOptionValue),
    presetId: defaultPresetId,
    generationCapability: kind === 'textToImage' ? 'text_to_image_single' : 'image_to_image_single',
    exportFormat: 'png',
  };
}

function createVideoSettings(option: NodeModelOption, models: readonly ManagedVideoModel[]): Partial<WorkflowNode> {
  // A model found among the enabled ones supplies the whole patch. Otherwise the option's ids are
  // kept with fixed values, so the node still has a ratio, a length and a resolution.
  const model = resolveInfiniteVideoModel(option, enabledManagedVideoModels(models));
  if (model) return createInfiniteVideoModelPatch(model);
  return {
    providerId: option.providerId,
    modelId: option.modelId,
    aspectRatio: firstFrameRatio,
    durationSeconds: 5,
    resolution: '720p',
    enableAudio: false,
  };
}

/** The stored frame; the card is drawn as large as its content needs. */
function startingSize(kind: WorkflowNodeKind): CanvasSize {
  // The width here is a lower bound for the drawn card: getInfiniteNodeCardSize widens a 190 model
  // node to 280. An upload that holds a picture is measured by the picture instead.
  if (kind === 'upload' || kind === 'export') return { width: 170, height: 170 };
  if (kind === 'result') return { width: 190, height: 170 };
  return { width: 190, height: isInfiniteCanvasGenerationNode(kind) ? 216 : 140 };
}
