/*
 * Checks when a project's files are cleaned up and which paths are spared: those named in the
 * database joined with those protected by AI edits, without repeats.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { CanvasAssetCleanup, type CanvasAssetCleanupDependencies } from '../../../../main/canvas/CanvasAssetCleanup.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('files are looked through now and then, and never by a list that came too late', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  const cleanupProjectAssets = vi.fn<() => Promise<void>>().mockResolvedValue();
  let isSlow = true;
  const cleanup = new CanvasAssetCleanup({
    database: { listUserCanvasAssetPaths: () => ['/named', '/both'] },
    canvasAssetService: { cleanupProjectAssets },
    canvasAiEditService: {
      listProtectedAssetPaths: async () => {
        // Just over the two seconds allowed. Cleaning up without this list would delete files that
        // an edit still needs.
        if (isSlow) await new Promise((resolve) => setTimeout(resolve, 2001));
        return ['/both', '/edited'];
      },
    },
  } as unknown as CanvasAssetCleanupDependencies);
  cleanup.queueCanvasAssetCleanup('ann', 'one');
  await vi.advanceTimersByTimeAsync(3000);
  expect(cleanupProjectAssets).not.toHaveBeenCalled();

  isSlow = false;
  // Requests come at 0, 200 and 400 seconds; the second is too close to the first, so two cleanups
  // run. The failed attempt above doesn't delay them.
  for (const wait of [0, 200_000, 200_000]) {
    await vi.advanceTimersByTimeAsync(wait);
    cleanup.queueCanvasAssetCleanup('ann', 'one');
  }
  await vi.advanceTimersByTimeAsync(0);
  const call = ['one', ['/named', '/both', '/edited']];
  expect(cleanupProjectAssets.mock.calls).toEqual([call, call]);
});
