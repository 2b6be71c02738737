import type { AppState, Loadable } from '../app-shell/AppState.ts';
import { errorMessage } from '../app-shell/errorMessage.ts';
import type { PageContext } from '../app-shell/PageContext.ts';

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
  async function load(): Promise<void> {
    const reading = (lastReading += 1);
    const request = fetchQuote(store.get());
    keep({ value: null, isLoading: request !== null, error: '' });
    if (!request) return;
    const quote = await request.then(
      (value) => ({ value, isLoading: false, error: '' }),
      (error: unknown) => ({ value: null, isLoading: false, error: errorMessage(error, failure) }),
    );
    if (reading === lastReading) keep(quote);
  }
  return store.watch(listInputs, () => void load());
}
