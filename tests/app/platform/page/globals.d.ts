import type { PageMessaging } from '../../../../platform/page/createPageMessaging.ts';

declare global {
  /** What the test page offers to the tests. */
  var shell: PageMessaging;
  var ticks: unknown[];
  var droppedPaths: string[] | undefined;
  var dialogLife: string[] | undefined;
}
