/*
 * Asks the server for a price whenever an input of the image job changes, and keeps the answer in
 * `domesticQuote`. The watcher compares a list of inputs and starts a reading, which passes
 * through loading to a value or an error. The returned function is what `store.watch` answers.
 */
import type { ManagedImageQuote } from '../../shared/records/models.ts';
import type { Loadable } from '../app-shell/AppState.ts';
import { errorMessage } from '../app-shell/errorMessage.ts';
import type { PageContext } from '../app-shell/PageContext.ts';
import { deriveImageWorkspace } from './deriveImageWorkspace.ts';

/** Keeps the server's price for what is set up on the image page, for the models that it prices itself. */
export function watchDomesticQuote({ store, bridge }: PageContext): () => void {
  // Number of the latest reading. If reading 2 starts while 1 is pending, the late answer of 1
  // finds 1 !== 2 and is dropped, be it a price or an error.
  let quoteReading = 0;

  async function loadDomesticQuote(): Promise<void> {
    const reading = (quoteReading += 1);
    const state = store.get();
    const { domesticModel, isServerManaged, sizePresetId, inputImageCount } = deriveImageWorkspace(state);
    // Replaces the whole quote: fields left out fall back to no value, not loading and no error,
    // so an old price never stands beside a new state.
    const keep = (change: Partial<Loadable<ManagedImageQuote | null>>): void => {
      const quote = { value: null, isLoading: false, error: '', ...change };
      if (reading === quoteReading) store.set({ domesticQuote: quote });
    };
    // Clears the quote instead of just returning, and has already raised the number, so a pending
    // answer can't bring the old price back.
    if (!state.session || !isServerManaged || !domesticModel?.enabled) return keep({});
    keep({ isLoading: true });
    const wanted = state.exportFormat === 'png' ? 'png' : 'jpeg';
    // A format that the model can't generate would not be a valid wish, so its default is priced
    // instead.
    const outputFormat = domesticModel.generatedFormats.includes(wanted)
      ? wanted
      : domesticModel.defaultParams.outputFormat;
    try {
      const value = await bridge.quoteDomesticImageJob({
        modelId: domesticModel.id,
        capability: state.imageCapability,
        prompt: '',
        aspectRatio: state.imageAspectRatio,
        sizePresetId: sizePresetId ?? '',
        outputFormat,
        outputCount: state.imageOutputCount,
        inputImageCount,
      });
      keep({ value });
    } catch (error) {
      keep({ error: errorMessage(error, '暂时无法获取服务端积分报价。') });
    }
  }

  return store.watch(
    (state) => {
      // Whatever the request depends on belongs in this list, or the price would go stale. Of the
      // session only the user's id counts, so a renewed session object for the same user asks
      // nothing new.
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
    () => void loadDomesticQuote(),
  );
}
