/*
 * Checks that a refused video stays listed as a failure after later work and a restart, and that
 * hiding it lasts through a restart too. What the page saves goes to the database of the studio,
 * and the page opened after a restart has to show the same.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { listVisibleVideoFailures } from '../../../../renderer/workspaces/deriveVideoWorkspace.ts';
import { jobErrorKey } from '../../../../renderer/works/jobRecords.ts';
import { createBareWindow, openSellerPage } from '../../../doubles/openSellerPage.ts';
import { openStudio } from '../../../doubles/openStudio.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

let standIn: StandIn;
beforeAll(async () => {
  for (const [name, value] of Object.entries(createBareWindow())) vi.stubGlobal(name, value);
  standIn = await startStandIn();
});
afterAll(async () => {
  await standIn.stop();
  vi.unstubAllGlobals();
});

test('a refused video stays on the page until it is hidden, whatever is made after it', async () => {
  let studio = await openStudio(standIn);
  let { page, close } = await openSellerPage(studio);
  // Reads page when called, because each restart puts a new page in that variable.
  const listFailures = () => listVisibleVideoFailures(page.store.get());
  page.store.set(({ importedImages }) => ({ firstFrames: importedImages, videoPrompt: '镜头推近' }));
  await page.store.until(({ videoQuote }) => videoQuote.value !== null);
  // Just the next job is refused, so the second video is completed after it.
  standIn.control.job({ next: { make: 0, status: 'failed' } });
  for (let count = 0; count < 2; count += 1) page.videoGeneration.enqueueVideoConfiguration('queued');
  await page.store.until(({ videoQueue }) => videoQueue.map(({ status }) => status).join() === 'failed,completed');
  await page.status.loadHistory();
  expect(listFailures()).toHaveLength(1);

  const hiddenKey = jobErrorKey(listFailures()[0], 0);
  // The first round restarts with the failure still shown, the second after hiding it.
  for (const [stored, count] of [['completed', 1] as const, [hiddenKey, 0] as const]) {
    if (count === 0) page.store.set({ dismissedFailureKeys: new Set([hiddenKey]) });
    // Saving comes later than the change, so closing before the key is in the database could lose
    // it.
    await vi.waitUntil(() =>
      JSON.stringify(studio.database.getGenerationWorkspaceSnapshot(studio.userId)).includes(stored),
    );
    close();
    studio = await studio.restart();
    ({ page, close } = await openSellerPage(studio));
    await page.status.loadHistory();
    expect(listFailures()).toHaveLength(count);
  }
  close();
  await studio.close();
});
