import type { PageContext } from '../../page/PageContext.ts';
import { deriveImageWorkspace } from '../deriveImageWorkspace.ts';
import { createQuoteWatch } from './createQuoteWatch.ts';

/** Keeps the price of what is set up on the image page, for the models that the server prices itself. */
export function createDomesticQuoteWatch({ store, bridge }: PageContext) {
  return createQuoteWatch(store, {
    listInputs: (state) => {
      const { domesticModel, sizePresetId, inputImageCount } = deriveImageWorkspace(state);
      const { imageCapability, imageAspectRatio, exportFormat, imageOutputCount, session } = state;
      return [
        session?.userId,
        domesticModel,
        sizePresetId,
        inputImageCount,
        imageCapability,
        imageAspectRatio,
        exportFormat,
        imageOutputCount,
      ];
    },
    fetchQuote: (state) => {
      const { domesticModel, isServerManaged, sizePresetId, inputImageCount } = deriveImageWorkspace(state);
      if (!state.session || !isServerManaged || !domesticModel?.enabled) return null;
      const { generatedFormats, defaultParams } = domesticModel;
      const wanted = state.exportFormat === 'png' ? 'png' : 'jpeg';
      return bridge.quoteDomesticImageJob({
        modelId: domesticModel.id,
        capability: state.imageCapability,
        prompt: '',
        aspectRatio: state.imageAspectRatio,
        sizePresetId: sizePresetId ?? '',
        outputFormat: generatedFormats.includes(wanted) ? wanted : defaultParams.outputFormat,
        outputCount: state.imageOutputCount,
        inputImageCount,
      });
    },
    keep: (domesticQuote) => store.set({ domesticQuote }),
    failure: '暂时无法获取服务端积分报价。',
  });
}
