/*
 * Runs the bridge's memory for history against the real history handlers over a library in memory,
 * and counts what crosses the bridge. A scripted `invoke` stands for the channel: it hands the
 * handlers whichever `userId` the test holds at that moment, so changing that variable is a change
 * of account. The API object lives on through the whole test, and so does what it remembers; the
 * expected counts therefore depend on the order of the steps.
 */
import { expect, test } from 'vitest';
import { createLensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import { rememberHistory } from '../../../bridge/rememberHistory.ts';
import { createHistoryHandlers } from '../../../main/handlers/historyHandlers.ts';
import { omitPrompts } from '../../../main/library/jobPrompts.ts';
import { createImageJob, createImageResults, openMemoryLibrary } from '../main/library/testLibrary.ts';

test('the page gets its whole history each time, while only what has changed travels', async () => {
  const database = await openMemoryLibrary();
  const cloudWork = { queueCloudLibrarySync: () => {}, resumePendingCloudJobs: () => {} };
  const handlers = createHistoryHandlers({ database, recycleBin: {} as never, cloudWork });
  let userId = 'ann';
  let sentJobs = 0;
  const api = createLensmoraApi(
    rememberHistory({
      platform: 'linux',
      async invoke(_channel, part) {
        const answer = await handlers['history:list']({ userId } as never, part as never);
        // A request that carries a list is counted by the list's length; a request of another
        // shape adds nothing.
        if (Array.isArray(part)) sentJobs += part.length;
        // The round trip through JSON gives the page a copy of its own and drops undefined
        // members, which `toEqual` ignores.
        return JSON.parse(JSON.stringify(answer)) as unknown;
      },
      on: () => () => {},
      getPathForFile: () => '',
    }),
  );
  const expectHistory = async (sent: number) => {
    sentJobs = 0;
    // Two listings start together and the expected number covers both, so the first one below must
    // cost 250 and not 500.
    const [history] = await Promise.all([api.listHistory('without-prompts'), api.listHistory('without-prompts')]);
    expect(history).toEqual(database.listJobs(userId).map(omitPrompts));
    expect(JSON.stringify(history)).not.toContain('木桌上');
    expect(sentJobs).toBe(sent);
  };

  const prompts = ['木桌上', '阳光', ''];
  const results = createImageResults('r1', 'r2', 'r3').map((result, index) => ({
    ...result,
    presetId: 'scene',
    promptUsed: prompts[index]!,
  }));
  // Days 100 to 349 make 250 jobs. All have three digits, so their order as text is also their
  // order as numbers, and '200.5' below falls between '200' and '201'.
  for (let day = 100; day < 350; day += 1) {
    await database.upsertJob(
      createImageJob(`job-${day}`, { createdAt: `${day}`, results, promptSnapshots: { scene: '木桌上' } }),
    );
  }
  await expectHistory(250);
  await expectHistory(0);

  await database.upsertJob(createImageJob('job-120', { status: 'failed' }));
  await database.upsertJob(createImageJob('new', { createdAt: '200.5' }));
  await database.trashJob('job-130', 'ann');
  // The overwritten job and the new one travel; the trashed one disappears from the list at no
  // cost.
  await expectHistory(2);
  await database.restoreJob('job-130', 'ann');
  // A restored job counts as changed and has to travel once more.
  await expectHistory(1);

  // The comparison is now with bob's own list, so ann's remembered jobs must not show up in it.
  userId = 'bob';
  await expectHistory(0);
});

test('the recycle bin travels again only after a work has changed', async () => {
  const database = await openMemoryLibrary();
  const recycleBin = { listTrash: async (userId: string) => database.listTrashedJobs(userId) };
  const cloudWork = { queueCloudLibrarySync: () => {}, resumePendingCloudJobs: () => {} };
  const handlers = createHistoryHandlers({ database, recycleBin: recycleBin as never, cloudWork });
  let userId = 'ann';
  let journeys = 0;
  const api = createLensmoraApi(
    rememberHistory({
      platform: 'linux',
      async invoke(channel, part) {
        // Requests on other channels pass uncounted.
        if (channel === 'history:list-trash') journeys += 1;
        return handlers[channel as 'history:list']({ userId } as never, part as never);
      },
      on: () => () => {},
      getPathForFile: () => '',
    }),
  );
  const expectTrash = async (ids: string[], expectedJourneys: number) => {
    expect((await api.listTrashedHistory()).map(({ id }) => id)).toEqual(ids);
    expect(journeys).toBe(expectedJourneys);
  };

  await database.upsertJob(createImageJob('cup'));
  await expectTrash([], 1);
  await database.trashJob('cup', 'ann');
  await expectTrash(['cup'], 2);
  await expectTrash(['cup'], 2);
  userId = 'bob';
  // The library is as it was, but what was remembered for ann does not serve bob.
  await expectTrash([], 3);
});
