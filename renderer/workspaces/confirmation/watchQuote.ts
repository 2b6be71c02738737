import type { AppState, Loadable } from '../../page/AppState.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import { keepReferences } from '../../utils/keepReferences.ts';
import type { PageContext } from '../../page/PageContext.ts';

interface QuoteSource<Quote> {
  /** The quote is asked for anew whenever one of these has changed. */
  listInputs: (state: AppState) => readonly unknown[];
  /** Null when there is nothing to ask. */
  fetchQuote: (state: AppState) => Promise<Quote> | null;
  keep: (quote: Loadable<Quote | null>) => void;
  failure: string;
}

/** Keeps the server's price for what is set up on a page. Only the latest question counts, however late answers come. */
export function watchQuote<Quote>(store: PageContext['store'], source: QuoteSource<Quote>): () => void {
  const { listInputs, fetchQuote, keep, failure } = source;
  let lastReading = 0;
  let pricedInputs: readonly unknown[] | null = null;
  async function load(): Promise<void> {
    const reading = (lastReading += 1);
    const inputs = listInputs(store.get());
    const request = fetchQuote(store.get());
    // A catalogue that was read again says the same in new records: the known price stands until the new one is there.
    const isKnown = pricedInputs !== null && keepReferences(pricedInputs, inputs) === pricedInputs;
    if (!isKnown) {
      pricedInputs = null;
      keep({ value: null, isLoading: request !== null, error: '' });
    }
    try {
      const value = await request;
      if (reading !== lastReading || !value) return;
      pricedInputs = inputs;
      keep({ value, isLoading: false, error: '' });
    } catch (error) {
      if (reading === lastReading && !isKnown) {
        keep({ value: null, isLoading: false, error: errorMessage(error, failure) });
      }
    }
  }
  return store.watch(listInputs, () => void load());
}
