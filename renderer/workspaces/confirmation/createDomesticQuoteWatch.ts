/*
 * Connects the image page to createQuoteWatch: it names the parts of the state that a price
 * depends on, asks the server through the bridge and puts the answer into the store as
 * domesticQuote.
 */
import type { PageContext } from '../../page/PageContext.ts';
import { buildImageGenerationRequest, deriveImageWorkspace } from '../deriveImageWorkspace.ts';
import { buildDomesticQuoteRequest } from './buildQuoteRequests.ts';
import { createQuoteWatch } from './createQuoteWatch.ts';

/** Keeps the price of what is set up on the image page, for the models that the server prices itself. */
export function createDomesticQuoteWatch({ store, bridge }: PageContext) {
  return createQuoteWatch(store, {
    listInputs: (state) => {
      const { domesticModel, sizePresetId, inputImageCount } = deriveImageWorkspace(state);
      const { imageCapability, imageAspectRatio, exportFormat, imageOutputCount, session } = state;
      // These are the values the price request is built from, along with the user. A setting that
      // newly affects the request belongs here too.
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
      const { domesticModel, isServerManaged } = deriveImageWorkspace(state);
      // Null stands for no request: nobody is signed in, the server doesn't manage the model, or
      // the model is missing or disabled.
      if (!state.session || !isServerManaged || !domesticModel?.enabled) return null;
      return bridge.quoteDomesticImageJob(buildDomesticQuoteRequest(buildImageGenerationRequest(state), domesticModel));
    },
    keep: (domesticQuote) => store.set({ domesticQuote }),
    failure: '暂时无法获取服务端积分报价。',
  });
}
