import type { LensmoraApi } from '../../bridge/createLensmoraApi.ts';
import type { AppState } from './AppState.ts';
import type { Store } from '../utils/createStore.ts';

/** What every controller of the page works on. */
export interface PageContext {
  store: Store<AppState>;
  bridge: LensmoraApi;
  /** Raised whenever the user changes: an answer that started under another number belongs to somebody else. */
  epochs: { session: number };
}
