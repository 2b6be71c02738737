import { isPassing, readObstacle } from '../../../shared/obstacles.ts';
import type { AppState, Loadable } from '../../page/AppState.ts';
import type { PageContext } from '../../page/PageContext.ts';
import { combineStops } from '../../utils/combineStops.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import { keepReferences } from '../../utils/keepReferences.ts';

interface QuoteSource<Quote> {
  /** The quote is asked for anew whenever one of these has changed. */
  listInputs: (state: AppState) => readonly unknown[];
  /** Null when there is nothing to ask. */
  fetchQuote: (state: AppState) => Promise<Quote> | null;
  keep: (quote: Loadable<Quote | null>) => void;
  failure: string;
}

/** Before a price that could not be read is asked for again, in milliseconds. */
const firstPause = 2000;
const longestPause = 30_000;

/** Keeps the server's price for what is set up on a page. Only the latest question counts, however late answers come. */
export function createQuoteWatch<Quote>(store: PageContext['store'], source: QuoteSource<Quote>) {
  const { listInputs, fetchQuote, keep, failure } = source;
  let lastReading = 0;
  let pricedInputs: readonly unknown[] | null = null;
  let pause = firstPause;
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** A repetition that nobody asked for shows nothing until it has an answer. */
  async function load({ isRepeated = false } = {}): Promise<void> {
    clearTimeout(timer);
    const reading = (lastReading += 1);
    const inputs = listInputs(store.get());
    const request = fetchQuote(store.get());
    // A catalogue that was read again says the same in new records: the known price stands until the new one is there.
    const isKnown = pricedInputs !== null && keepReferences(pricedInputs, inputs) === pricedInputs;
    if (!isKnown) {
      pricedInputs = null;
      if (!isRepeated) keep({ value: null, isLoading: request !== null, error: '' });
    }
    try {
      const value = await request;
      if (reading !== lastReading || !value) return;
      pause = firstPause;
      pricedInputs = inputs;
      keep({ value, isLoading: false, error: '' });
    } catch (error) {
      if (reading !== lastReading) return;
      if (!isKnown) keep({ value: null, isLoading: false, error: errorMessage(error, failure) });
      if (!isPassing(readObstacle(error))) return;
      timer = setTimeout(() => void load({ isRepeated: true }), pause);
      pause = Math.min(2 * pause, longestPause);
    }
  }

  function start(): () => void {
    return combineStops(
      store.watch(listInputs, () => void load()),
      () => clearTimeout(timer),
    );
  }

  return { load, start };
}
