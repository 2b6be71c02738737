/*
 * Holds a job for three pictures at a point where one is made, then ends it in different ways and
 * checks what is left. The setup waits on one gate and leaves the second render hanging on
 * another, so a test acts at a known moment. Four tests then cancel, break the line, restart or
 * move the clock, and compare the status, the files on disk and the charge through
 * `waitForOutcome`. The last test lets the job finish and throws a picture away while the others
 * are being fetched.
 */
import { existsSync } from 'node:fs';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ImageGenerationJob } from '../../../../shared/records/generation.ts';
import { createGate } from '../../../doubles/createGate.ts';
import { openStudio, type Studio } from '../../../doubles/openStudio.ts';
import { plainRenderers } from '../../../doubles/plainRenderers.ts';
import { describePictures } from '../../../doubles/paidRequests.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

const price = 8;
const ignore = (): void => {};

let standIn: StandIn;
let studio: Studio;
let generation: Promise<unknown>;
let secondPicture: ReturnType<typeof createGate>;

/** The cloud has made one of three pictures and is at work on the second. */
beforeEach(async () => {
  const firstPicture = createGate();
  secondPicture = createGate();
  let count = 0;
  const renderImage: typeof plainRenderers.renderImage = async (request) => {
    count += 1;
    // The second call tells the setup that it may go on, then hangs until `secondPicture` opens,
    // so the job cannot run to its end before the test acts.
    if (count === 2) {
      firstPicture.open();
      await secondPicture.opened;
    }
    return plainRenderers.renderImage(request);
  };
  standIn = await startStandIn({ pace: 0.001, renderers: { ...plainRenderers, renderImage } });
  studio = await openStudio(standIn);
  // Not awaited, because it cannot finish while the second render hangs. The catch lets a test
  // await it whether it succeeds or fails, without an unhandled rejection.
  generation = studio.images.generate(describePictures(studio), ignore, studio.userId).catch(ignore);
  await firstPicture.opened;
});
afterEach(async () => {
  // A render that still hangs must be released before the shutdown, or its await would never end.
  secondPicture.open();
  await studio.close();
  await standIn.stop();
});

const readJob = (at = studio) => at.database.listJobs(at.userId)[0] as ImageGenerationJob;

/** How the job ended, for each picture whether it is there, and what was paid. */
async function waitForOutcome(at = studio) {
  // The record may still say 'running' after `generate` has settled, so the outcome is read only
  // once that has changed.
  await vi.waitUntil(() => readJob(at).status !== 'running');
  const { status, results } = readJob(at);
  return { status, pictures: results.map(({ imagePath }) => existsSync(imagePath)), paid: await at.readCharge() };
}
const onePicture = { pictures: [true], paid: price };

test('a stop keeps the picture that is already paid', async () => {
  await studio.images.cancel(readJob().id, studio.userId);
  await generation;
  expect(await waitForOutcome()).toEqual({ ...onePicture, status: 'canceled' });
});

test('a stop keeps it also when the line breaks before it is fetched', async () => {
  standIn.control.rule({ match: { path: '/api/generation/image-jobs/*/artifacts/*' }, action: { drop: 'before' } });
  await studio.images.cancel(readJob().id, studio.userId);
  await generation;
  // With the download cut, the job must stay 'running' without results instead of ending as
  // canceled; the resume below then fetches the picture.
  expect(readJob()).toMatchObject({ status: 'running', results: [] });
  await studio.images.resumePendingJobs(studio.userId, ignore);
  expect(await waitForOutcome()).toEqual({ ...onePicture, status: 'canceled' });
});

test('a stop keeps it also from the next start', async () => {
  await studio.images.suspendUser(studio.userId);
  await generation;
  const next = await studio.restart();
  await next.images.cancel(readJob(next).id, next.userId);
  expect(await waitForOutcome(next)).toEqual({ ...onePicture, status: 'canceled' });
});

test('a job whose time is over keeps it too', async () => {
  studio.pass(21 * 60_000);
  await generation;
  expect(await waitForOutcome()).toEqual({ ...onePicture, status: 'partial' });
  expect(readJob().errors.map(({ message }) => message)).toEqual([expect.stringContaining('超过总时限')]);
});

test('a picture that is thrown away while the others are fetched stays in the bin, without them', async () => {
  const [fetching, others] = [createGate(), createGate()];
  let downloads = 0;
  studio.meddle(async (path, send) => {
    // Only artifact requests are counted. The first passes, the second fails like a lost
    // connection, and from the third on they wait for `others`.
    if (path.includes('/artifacts/') && (downloads += 1) > 1) {
      if (downloads === 2) throw new TypeError('fetch failed');
      fetching.open();
      await others.opened;
    }
    return send();
  });
  secondPicture.open();
  await generation;
  studio.pass(60_000);
  const resumed = studio.images.resumePendingJobs(studio.userId, ignore);
  await fetching.opened;
  const { id: jobId, results } = readJob();
  const { resultId, imagePath: resultPath } = results[0]!;
  // The resumed fetches hang here, so the deletion falls between their start and their end. Of
  // three pictures, two must end in the results and one in the bin.
  await studio.database.deleteJobResult(studio.userId, { jobId, resultId, resultPath });
  others.open();
  await resumed;
  expect(readJob()).toMatchObject({ status: 'completed', results: [{}, {}], trashedResults: [{ resultId }] });
});
