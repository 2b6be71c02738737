import type { LensmoraApi } from '../bridge/createLensmoraApi.ts';

declare global {
  interface Window {
    /** Published by the bridge before the page's first script runs. */
    readonly lensmora: LensmoraApi;
  }
}
