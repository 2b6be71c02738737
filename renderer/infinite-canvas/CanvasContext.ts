import type { LensmoraApi } from '../../bridge/createLensmoraApi.ts';
import type { Store } from '../utils/createStore.ts';
import type { CanvasState } from './CanvasState.ts';

/** What every controller of the canvas works on. After a wait, read the state again: the user goes on meanwhile. */
export interface CanvasContext {
  store: Store<CanvasState>;
  bridge: LensmoraApi;
  /** What controllers measure; null while it isn't on the screen. */
  elements: { stage: HTMLElement | null };
  /** By node id: what the page itself runs. Kept in step with `localRunningNodeIds`. */
  localGenerations: Map<string, LocalNodeGeneration>;
  /** The canvas's one status line; it stays until the next message. Empty text hides it. */
  showCanvasMessage: (text: string) => void;
  /** For what nobody waits for: the user hears of its failure. */
  tellFailure: (action: Promise<void>) => void;
}

/** One node that the page runs. */
export interface LocalNodeGeneration {
  nodeId: string;
  /** A draft's own id until its first save. */
  projectId: string;
  cancelRequested: boolean;
  /** For those who wait for the node. */
  ending?: Promise<void>;
  /** Idempotency key of the request in flight. */
  requestId?: string;
  jobId?: string;
}
