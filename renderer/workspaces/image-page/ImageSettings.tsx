/*
 * Connects the quick configuration panel to the page. It gathers the chosen values from page state
 * and the permitted options from the workspace facts, renames them to the props the panel expects
 * and spreads both into it. Choices travel back through the image input and ratio adaptation
 * actions, which update the state that feeds the next render. Nothing is stored or checked here.
 */
import { buildImageModelOptions } from '../../../shared/buildImageModelOptions.ts';
import { usePage, usePageState } from '../../page/usePage.ts';
import { useImageWorkspace } from '../useImageWorkspace.ts';
import { ImageQuickConfigPanel } from '../configuration/ImageQuickConfigPanel.tsx';

/** Model, quality, ratio and count, with the way in which a picture comes to its ratio. */
export function ImageSettings() {
  // Most of these actions are passed to the panel as bare function references, so they must work
  // without being called on their object. The asynchronous ones are wrapped with void, which means
  // the panel neither waits for them nor sees their failure.
  const { imageInputs, ratioAdaptation } = usePage();
  // The selected values. Their keys must match the panel's prop names and stay distinct from those
  // of facts below, which is spread later and would win on a clash.
  const state = usePageState((page) => ({
    openPanel: page.configPanel,
    providerId: page.imageProviderId,
    modelId: page.imageModelId,
    aspectRatio: page.imageAspectRatio,
    outputCount: page.imageOutputCount,
    ratioAdaptationMode: page.ratioAdaptationMode,
    aiRatioModels: page.outpaintModels.value,
    aiRatioModelsLoading: page.outpaintModels.isLoading,
    aiRatioModelsError: page.outpaintModels.error,
    aiRatioSelectedModelKey: page.outpaintModelKey,
  }));
  // The current provider and model go in together with the managed and domestic lists, so a change
  // to any of the four rebuilds the options.
  const modelOptions = usePageState((page) =>
    buildImageModelOptions(page.imageProviderId, page.imageModelId, page.managedImageModels, page.domesticImageModels),
  );
  // Limits and options for the chosen model, with the ratio state flattened into single props. The
  // adaptation is reduced to whether one exists, and an absent task becomes null, so the panel has
  // one value to test for no task.
  const facts = useImageWorkspace(({ ratio, ...workspace }) => ({
    aspectRatioOptions: workspace.aspectRatios,
    qualityValue: workspace.qualityValue,
    qualityLabel: workspace.qualityName,
    qualityOptions: workspace.qualityOptions,
    maxOutputCount: workspace.maxOutputCount,
    hasSourceImage: workspace.activeImage !== undefined,
    sourceMatchesAspectRatio: ratio.sourceMatches,
    ratioAdaptationReady: ratio.isReady,
    ratioAdaptationBusy: ratio.isBusy,
    hasRatioAdaptation: ratio.adaptation !== undefined,
    aiRatioTask: ratio.task ?? null,
  }));
  return (
    <ImageQuickConfigPanel
      {...state}
      {...facts}
      modelOptions={modelOptions}
      onTogglePanel={imageInputs.toggleConfigPanel}
      onClosePanel={imageInputs.closeConfigPanel}
      onModelSelect={imageInputs.selectImageModel}
      onAspectRatioSelect={imageInputs.selectAspectRatio}
      onQualitySelect={imageInputs.selectQualityOption}
      onOutputCountSelect={imageInputs.selectOutputCount}
      onRatioAdaptationModeSelect={ratioAdaptation.setRatioAdaptationMode}
      onAiRatioModelSelect={ratioAdaptation.selectOutpaintModel}
      onPrepareRatioAdaptation={() => void ratioAdaptation.applyRatioAdaptation()}
      onRevertRatioAdaptation={() => void ratioAdaptation.revertRatioAdaptation()}
      onRetryAiRatioAdaptation={() => void ratioAdaptation.retryAiOutpaintTask()}
      onCancelAiRatioAdaptation={() => void ratioAdaptation.cancelAiOutpaintTask()}
    />
  );
}
