/*
 * Checks that one order is paid once and delivers all its files, whatever goes wrong between the
 * app, the cloud and the disk. The shared tests run for pictures and for videos through a table
 * that hides which service of the studio is called. A trouble first leaves an order in some
 * awkward state; then the studio is restarted, resumed and asked for the same key again, and job,
 * files and charge are compared. Further tests take single cases such as stops, sign-outs and
 * refusals, and those at the end deal with one engine or with the gates in front of it.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import { fetchPatiently } from '../../../../main/cloud/fetchPatiently.ts';
import type { GenerationJob } from '../../../../shared/records/generation.ts';
import { dieAt } from '../../../doubles/dieAt.ts';
import { openStudio, type Studio, studioPassword } from '../../../doubles/openStudio.ts';
import { describeFilm, describePictures } from '../../../doubles/paidRequests.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

let standIn: StandIn;
let studio: Studio;
/**
 * The studios that the hook opens are gathered here for afterEach to close; splice(0) empties the
 * list as it hands them over, so the next test begins with none.
 */
const opened: Studio[] = [];
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());
beforeEach(async () => {
  studio = await openStudio(standIn);
  opened.push(studio);
});
afterEach(async () => {
  vi.restoreAllMocks();
  standIn.control.release();
  standIn.control.reset();
  for (const one of opened.splice(0)) await one.close();
});

/**
 * Orders without a key of their own share this one, which is why a second generate in the same
 * test is a repeat and not a new order.
 */
const key = 'the-key-of-this-order';
const ignore = (): void => {};

/**
 * What the shared tests need to know about a kind of work. The functions take the studio as an
 * argument because a test goes on with another one after a restart.
 */
interface Engine {
  createPath: string;
  /**
   * The charge for one finished order, as readCharge gives it: three pictures at 8 make 24, a
   * video costs 40.
   */
  price: number;
  fileCount: number;
  folder: string;
  calls: Record<'create' | 'read' | 'download', keyof BackendClient>;
  generate: (at: Studio, idempotencyKey?: string) => Promise<GenerationJob>;
  resume: (at: Studio) => Promise<void>;
  suspend: (at: Studio) => Promise<void>;
  cancel: (at: Studio, jobId: string) => Promise<unknown>;
}

const engines: Record<string, Engine> = {
  images: {
    createPath: '/api/generation/image-jobs',
    price: 3 * 8,
    fileCount: 3,
    folder: 'generated-images',
    calls: { create: 'createManagedImageJob', read: 'getManagedImageJob', download: 'downloadManagedArtifact' },
    generate: (at, idempotencyKey = key) =>
      at.images.generate(describePictures(at, { idempotencyKey }), ignore, at.userId),
    resume: (at) => at.images.resumePendingJobs(at.userId, ignore),
    suspend: (at) => at.images.suspendUser(at.userId),
    cancel: (at, jobId) => at.images.cancel(jobId, at.userId),
  },
  videos: {
    createPath: '/api/generation/video-jobs',
    price: 40,
    fileCount: 1,
    folder: 'generated-videos',
    calls: { create: 'createManagedVideoJob', read: 'getManagedVideoJob', download: 'downloadManagedVideoArtifact' },
    generate: (at, idempotencyKey = key) => at.videos.generate(describeFilm(at, { idempotencyKey }), ignore, at.userId),
    resume: (at) => at.videos.resumePendingJobs(at.userId, ignore),
    suspend: (at) => at.videos.suspendUser(at.userId),
    cancel: (at, jobId) => at.videos.cancel(jobId, at.userId),
  },
};

const listFiles = (job: GenerationJob): string[] =>
  job.mediaType === 'video'
    ? job.results.map(({ videoPath }) => videoPath)
    : job.results.map(({ imagePath }) => imagePath);

/**
 * Fails on a second job as well as on none, so a test that reads its job this way also proves that
 * no duplicate was stored.
 */
async function readOnlyJob(at: Studio): Promise<GenerationJob> {
  const jobs = at.database.listJobs(at.userId);
  expect(jobs).toHaveLength(1);
  return jobs[0]!;
}

/**
 * The path must match exactly, which leaves out cancels and other requests below it. Refused
 * orders count too, since the log is read and not the jobs.
 */
const listOrders = ({ createPath }: Engine) =>
  standIn.control.log().filter(({ path, method }) => method === 'POST' && path === createPath);

/**
 * waitUntil hands back the first truthy value, so the id itself is returned. Once it is stored,
 * the app knows the job by the name that the cloud gave it.
 */
async function waitForRemoteJob(at: Studio): Promise<string> {
  return vi.waitUntil(() => at.database.listJobs(at.userId)[0]?.remoteJobId);
}

/** Each leaves the order to be finished by the next start of the app. */
const troubles: Record<string, (engine: Engine) => Promise<void>> = {
  'two clicks': async ({ generate }) => {
    // Both calls start before either has an answer, and the key makes them one job. Neither may
    // fail, as there is no catch here.
    const [one, other] = await Promise.all([generate(studio), generate(studio)]);
    expect(one.id).toBe(other.id);
  },
  'an answer that was lost on its way': async ({ createPath, generate }) => {
    // Dropped after the backend has acted: the order exists and will be charged, but the app sees
    // only a failure.
    standIn.control.rule({ match: { method: 'POST', path: createPath }, action: { drop: 'after' } });
    await generate(studio).catch(ignore);
  },
  ...Object.fromEntries(
    [302, 404].map((status): [string, (engine: Engine) => Promise<void>] => [
      `a lost answer, and ${status} to the next try`,
      async ({ createPath, generate, resume }) => {
        // The two rules share one match and apply in turn: one request loses its answer, the next
        // gets the status. A 404 to the repeated order must not be taken for proof that nothing
        // was ordered.
        const match = { method: 'POST', path: createPath };
        standIn.control.rule({ match, action: { drop: 'after' } });
        standIn.control.rule({ match, action: { status } });
        await generate(studio).catch(ignore);
        await resume(studio);
      },
    ]),
  ),
  ...Object.fromEntries(
    [403, 404].map((status): [string, (engine: Engine) => Promise<void>] => [
      `a web filter's page with ${status} in place of every answer`,
      async ({ generate }) => {
        // The request is sent before its answer is thrown away, so the backend acts on what looks
        // refused to the app. The content type shows that the page is not the backend's word.
        studio.meddle(async (_path, send) => {
          await send();
          return new Response('<html>', { status, headers: { 'content-type': 'text/html' } });
        });
        await generate(studio).catch(ignore);
      },
    ]),
  ),
  'an answer that was cut short': async ({ createPath, generate }) => {
    standIn.control.rule({ match: { method: 'POST', path: createPath }, action: { bytes: 'short' } });
    await generate(studio).catch(ignore);
  },
  'a file that arrived spoilt': async ({ createPath, generate }) => {
    standIn.control.rule({ match: { path: `${createPath}/*/artifacts/*` }, action: { bytes: 'other-type' } });
    await generate(studio).catch(ignore);
  },
  'files that arrive spoilt for a while': async ({ createPath, generate }) => {
    // The damage lasts for four downloads, so a single repeat may not be enough to get a file.
    standIn.control.rule({ match: { path: `${createPath}/*/artifacts/*` }, action: { bytes: 'corrupt' }, times: 4 });
    await generate(studio).catch(ignore);
  },
  ...Object.fromEntries(
    [302, 403, 404, 409].flatMap((status) =>
      ['/*', '/*/artifacts/*'].map((path): [string, (engine: Engine) => Promise<void>] => [
        `an answer ${status} to ${path}`,
        async ({ createPath, generate }) => {
          // The job is held so that the app is still asking when the rule applies. Four statuses
          // and two paths give eight troubles.
          standIn.control.job({ next: { hold: true } });
          standIn.control.rule({ match: { method: 'GET', path: createPath + path }, action: { status } });
          const generation = generate(studio).catch(ignore);
          await waitForRemoteJob(studio);
          standIn.control.release();
          await generation;
        },
      ]),
    ),
  ),
  ...Object.fromEntries(
    Object.entries({
      'an unknown status': { status: 'archived' },
      'a job without a number': { id: null },
      'an end before there are files': { status: 'completed', artifacts: [] },
    }).map(([name, patch]): [string, (engine: Engine) => Promise<void>] => [
      name,
      async ({ createPath, generate }) => {
        standIn.control.job({ next: { hold: true } });
        // The patch is laid over the true answer for two reads. There is no catch below: the app
        // has to see past both within the same run and not fail the order.
        standIn.control.rule({ match: { method: 'GET', path: `${createPath}/*` }, action: { patch }, times: 2 });
        const generation = generate(studio);
        await waitForRemoteJob(studio);
        standIn.control.release();
        await generation;
      },
    ]),
  ),
  'an end of the app while the cloud works': async ({ generate, suspend }) => {
    standIn.control.job({ next: { hold: true } });
    const generation = generate(studio).catch(ignore);
    await waitForRemoteJob(studio);
    // Suspending ends the local work while the job is still held; the release comes last, so the
    // cloud finishes while the app is not listening.
    await suspend(studio);
    await generation;
    standIn.control.release();
  },
  'a death before the order leaves': async ({ calls, generate }) => {
    // Without isDone the call is not carried out, so the backend knows nothing and the next start
    // has to place the order itself.
    const death = dieAt(studio.client, calls.create);
    generate(studio).catch(ignore);
    await death;
  },
  'a death before the answer to the order': async ({ calls, generate }) => {
    // With isDone the backend has taken the order; the next start must find that one and not pay
    // for another.
    const death = dieAt(studio.client, calls.create, { isDone: true });
    generate(studio).catch(ignore);
    await death;
  },
  'a death while the cloud works': async ({ calls, generate }) => {
    standIn.control.job({ next: { hold: true } });
    const death = dieAt(studio.client, calls.read, { skip: 1 });
    generate(studio).catch(ignore);
    await death;
    standIn.control.release();
  },
  'a death before the last file': async ({ calls, fileCount, generate }) => {
    // Pictures die at the third download, with two files already fetched; the video has one file
    // and dies at the first.
    const death = dieAt(studio.client, calls.download, { skip: fileCount - 1 });
    generate(studio).catch(ignore);
    await death;
  },
  'a death before the files are noted': async ({ generate }) => {
    // One update goes through and the next does not, so the files have been fetched while the
    // database still lacks them.
    const death = dieAt(studio.database, 'updateJobForUser', { skip: 1 });
    generate(studio).catch(ignore);
    await death;
  },
  'a clock that takes an expired sign-in for a fresh one': async ({ generate }) => {
    standIn.control.job({ next: { hold: true } });
    const generation = generate(studio).catch(ignore);
    await waitForRemoteJob(studio);
    // The backend's clock moves a day ahead, so it rejects a token that still looks valid by the
    // app's clock.
    standIn.control.clock({ addMs: 24 * 3_600_000 });
    await generation;
    standIn.control.release();
  },
  'a full disk': async ({ generate }) => {
    const refuse = (): never => {
      throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
    };
    vi.spyOn(studio.client, 'downloadManagedArtifact').mockImplementationOnce(refuse);
    vi.spyOn(studio.client, 'downloadManagedVideoArtifact').mockImplementationOnce(refuse);
    await generate(studio).catch(ignore);
  },
};

/** What the storage for photos may answer. */
const storageFaults: Record<string, () => Promise<Response>> = {
  "a hotel's page": async () => new Response('<html>', { headers: { 'content-type': 'text/html' } }),
  'another protocol': () => fetchPatiently(standIn.url.replace('http:', 'https:')),
};

describe.each(Object.entries(engines))('%s', (_name, engine) => {
  test.each(Object.entries(troubles))('%s: one job, one charge, all files', async (_trouble, run) => {
    await run(engine);
    // What the next studio knows comes from storage and from the cloud, not from the run that met
    // the trouble.
    const next = await studio.restart();
    await engine.resume(next);
    const job = await readOnlyJob(next);
    expect(job).toMatchObject({ status: 'completed', errors: [] });
    const files = listFiles(job);
    expect(files).toHaveLength(engine.fileCount);
    expect(files.every((path) => existsSync(path))).toBe(true);
    expect(await next.readCharge()).toBe(engine.price);
    // Asking again with the same key after the end must give back the same job and leave the
    // charge as it was.
    expect((await engine.generate(next)).id).toBe(job.id);
    expect(await next.readCharge()).toBe(engine.price);
  });

  test.each(Object.entries(storageFaults))(
    '%s in place of the storage for photos: ordered when the wish comes again',
    async (_fault, answer) => {
      // Only the storage is disturbed; the rest of the backend answers as usual. No order may
      // leave without its photo, and the resume below must not make up for it by itself.
      studio.meddle((path, send) => (path.startsWith('/files/') ? answer() : send()));
      await expect(engine.generate(studio)).rejects.toThrow();
      studio.meddle((_path, send) => send());
      await engine.resume(studio);
      expect(listOrders(engine)).toEqual([]);
      expect(await engine.generate(studio)).toMatchObject({ status: 'completed', errors: [] });
      expect(listFiles(await readOnlyJob(studio))).toHaveLength(engine.fileCount);
      expect(await studio.readCharge()).toBe(engine.price);
    },
  );

  test('a job that the backend denies rests longer each time, and ends at last', async () => {
    standIn.control.job({ next: { hold: true } });
    const read = { method: 'GET', path: `${engine.createPath}/*` };
    standIn.control.rule({ match: read, action: { status: 404 }, times: 1000 });
    await expect(engine.generate(studio)).rejects.toThrow();
    const countReads = (): number => standIn.control.log().filter(({ status }) => status === 404).length;
    await engine.resume(studio);
    // The one read came from generate; the resume right after it adds none because the job rests.
    expect(countReads()).toBe(1);
    await engine.generate(studio).catch(ignore); // the user's own retry asks at once
    studio.pass(3_600_000);
    await engine.resume(studio);
    // The second read is the user's retry and the third comes after an hour of rest, which makes
    // 3.
    expect(countReads()).toBe(3);
    expect(await readOnlyJob(studio)).toMatchObject({ status: 'running', errors: [] });
    // With the hour above this makes 25 hours of denial, by the end of which the job is given up.
    for (let hour = 0; hour < 24; hour += 1) {
      studio.pass(3_600_000);
      await engine.resume(studio);
    }
    expect(await readOnlyJob(studio)).toMatchObject({
      status: 'failed',
      errors: [{ message: expect.stringContaining('已停止同步') }],
    });
  });

  test('what the disk refuses is ordered neither at once nor at the next look at the history', async () => {
    studio.fillDisk(true);
    await expect(engine.generate(studio)).rejects.toMatchObject({ code: 'ENOSPC' });
    studio.fillDisk(false);
    await engine.resume(studio);
    // An order that could not be written down is not sent, so there is neither a job to resume nor
    // a charge.
    expect(studio.database.listJobs(studio.userId)).toEqual([]);
    expect(await studio.readCharge()).toBe(0);
    await engine.generate(studio);
    expect(await studio.readCharge()).toBe(engine.price);
  });

  test('equal wishes that meet a dead line are all made when it is back', async () => {
    standIn.control.job({ next: { hold: true } });
    const first = engine.generate(studio, 'first-wish').catch(ignore);
    await waitForRemoteJob(studio);
    const others = ['second-wish', 'third-wish'].map((each) => engine.generate(studio, each).catch(ignore));
    studio.meddle(() => Promise.reject(new Error('socket hang up')));
    await first;
    // Three stored jobs show that the wishes were noted although the line is dead, so the resume
    // has something to finish for each of them.
    await vi.waitUntil(() => studio.database.listJobs(studio.userId).length === 3);
    studio.meddle((_path, send) => send());
    standIn.control.release();
    await Promise.all(others);
    await engine.resume(studio);
    expect(studio.database.listJobs(studio.userId).map(({ status }) => status)).toEqual(Array(3).fill('completed'));
    expect(await studio.readCharge()).toBe(3 * engine.price);
  });

  test('a renewed access token disturbs nothing', async () => {
    standIn.control.job({ next: { hold: true } });
    const generation = engine.generate(studio);
    await waitForRemoteJob(studio);
    standIn.control.rule({ match: { path: '/api/wallet' }, action: { status: 401 } });
    await studio.client.getWallet();
    standIn.control.release();
    expect(await generation).toMatchObject({ status: 'completed' });
  });

  test('after a sign-out nothing starts by itself, and the next sign-in finishes it', async () => {
    // Pictures of the same content are the same order.
    const keys = engine === engines.images ? ['first-order'] : ['first-order', 'second-order'];
    // A hold takes one job, so as many are asked for as there are orders; otherwise the second
    // video could finish before the suspend.
    for (let order = 0; order < keys.length; order += 1) standIn.control.job({ next: { hold: true } });
    const generations = keys.map((each) => engine.generate(studio, each).catch(ignore));
    await waitForRemoteJob(studio);
    await engine.suspend(studio);
    await Promise.all(generations);
    await studio.client.logout();
    await engine.resume(studio);
    expect(studio.database.listJobs(studio.userId).map(({ status }) => status)).not.toContain('failed');

    standIn.control.release();
    await studio.client.login({ username: studio.username, password: studioPassword });
    await engine.resume(studio);
    const jobs = studio.database.listJobs(studio.userId);
    expect(jobs.map(({ status }) => status)).toEqual(jobs.map(() => 'completed'));
    // One order of pictures makes 24, two of videos make 2 × 40 = 80.
    expect(await studio.readCharge()).toBe(engine.price * generations.length);
  });

  test('a stop reaches the cloud, also from the next start', async () => {
    standIn.control.job({ next: { hold: true } });
    const generation = engine.generate(studio).catch(ignore);
    await waitForRemoteJob(studio);
    await engine.suspend(studio);
    await generation;
    const next = await studio.restart();
    // The studio that placed the order is suspended, so this cancel works from what was stored.
    // The job is still held, and a job stopped before its end costs nothing.
    await engine.cancel(next, (await readOnlyJob(next)).id);
    await vi.waitUntil(async () => (await readOnlyJob(next)).status === 'canceled');
    expect(await next.readCharge()).toBe(0);
  });

  test.each([404, 409])(
    'a stop that the cloud answers with %d holds up no other wish, and what is made comes',
    async (status) => {
      standIn.control.job({ next: { hold: true } });
      standIn.control.job({ next: { hold: true } });
      // The count is so high that no cancel gets through during the test.
      standIn.control.rule({ match: { path: `${engine.createPath}/*/cancel` }, action: { status }, times: 1e9 });
      const stopped = engine.generate(studio, 'stopped-wish');
      await waitForRemoteJob(studio);
      const { id } = await readOnlyJob(studio);
      await engine.cancel(studio, id);
      // The generation resolves and does not throw: the job stays open because the cloud may still
      // make it.
      expect(await stopped).toMatchObject({ id, status: 'running', results: [] });
      await engine.resume(studio);
      const next = engine.generate(studio, 'next-wish');
      // Two remote ids while the first job is held prove that the next wish did not wait for the
      // stopped one.
      await vi.waitUntil(
        () => studio.database.listJobs(studio.userId).filter(({ remoteJobId }) => remoteJobId).length === 2,
      );
      standIn.control.release();
      expect(await next).toMatchObject({ status: 'completed' });
      await vi.waitUntil(() => studio.database.getJobForUser(id, studio.userId)!.status === 'completed');
      expect(await studio.readCharge()).toBe(2 * engine.price);
    },
  );

  test('a stop reaches the cloud also when the user signs out before the order is answered', async () => {
    standIn.control.job({ next: { hold: true } });
    const release = studio.hold(engine.createPath);
    const generation = engine.generate(studio).catch(ignore);
    // The backend has logged the order but its answer is held, so the app has no remote id yet and
    // can only note the stop.
    await vi.waitUntil(() => listOrders(engine).length === 1, { interval: 5 });
    const { id } = await readOnlyJob(studio);
    await engine.cancel(studio, id);
    // Not awaited before the release, since the suspension may itself wait for the held answer.
    const suspension = engine.suspend(studio);
    release();
    await suspension;
    await generation;
    standIn.control.release();
    await engine.resume(studio);
    expect(await readOnlyJob(studio)).toMatchObject({ status: 'canceled' });
    expect(await studio.readCharge()).toBe(0);
  });

  test('a job deleted while it runs leaves no file and does not come back', async () => {
    standIn.control.job({ next: { hold: true } });
    const generation = engine.generate(studio).catch(ignore);
    await waitForRemoteJob(studio);
    const { id } = await readOnlyJob(studio);
    // The job is deleted while the cloud still works; what arrives afterwards must bring back
    // neither the record nor its folder.
    await studio.database.deleteJobForever(id, studio.userId);
    standIn.control.release();
    await generation;
    expect(studio.database.listAllStoredJobs(studio.userId)).toEqual([]);
    expect(existsSync(join(studio.folder, engine.folder, id))).toBe(false);
  });

  test('an order that lacked credits leaves no failed work behind', async () => {
    standIn.control.credits({ user: studio.userId, permanent: 0 });
    await expect(engine.generate(studio)).rejects.toThrow();
    // Nothing was bought, so the record goes too. In the next test the stop comes before the
    // refusal arrives, and there the job stays, as canceled.
    expect(studio.database.listAllStoredJobs(studio.userId)).toEqual([]);
  });

  test('an order that is refused and stopped ends, and is not sent again', async () => {
    standIn.control.credits({ user: studio.userId, permanent: 0 });
    const release = studio.hold(engine.createPath);
    const generation = engine.generate(studio).catch(ignore);
    await vi.waitUntil(() => listOrders(engine).length === 1, { interval: 5 });
    const { id } = await readOnlyJob(studio);
    await engine.cancel(studio, id);
    release();
    await generation;
    await engine.resume(studio);
    expect(await readOnlyJob(studio)).toMatchObject({ status: 'canceled' });
    expect(listOrders(engine)).toHaveLength(1);
  });
});

test('by a clock that is a day ahead, several jobs at once still end', async () => {
  // Putting the backend's clock a day back makes the app's a day ahead. The sign-in that follows
  // gives a session made under that difference, which nine generations then share: one of pictures
  // and eight videos.
  standIn.control.clock({ addMs: -24 * 3_600_000 });
  await studio.client.login({ username: studio.username, password: studioPassword });
  const keys = Array.from({ length: 8 }, (_, index) => `video-order-${index}`);
  const jobs = await Promise.all([
    engines.images!.generate(studio),
    ...keys.map((each) => engines.videos!.generate(studio, each)),
  ]);
  expect(jobs.map(({ status }) => status)).toEqual(jobs.map(() => 'completed'));
});

/**
 * Goes through the gates and not straight to the engine, so equal wishes meet there. The default
 * studio is looked up at the time of the call and is thus the one of the current test.
 */
const wish = (idempotencyKey: string, at = studio) =>
  at.gates.executeProductShotRequest(describePictures(at, { idempotencyKey }), at.userId);

test('equal wishes at once get pictures of their own, and a repeated wish the same ones', async () => {
  standIn.control.job({ next: { hold: true } });
  // The first and the last wish share a key. Four wishes therefore make three orders, 3 × 24 = 72,
  // and the fourth gets the job of the first.
  const keys = ['one', 'two', 'three', 'one'];
  const wishes = keys.map((each) => wish(each));
  await waitForRemoteJob(studio);
  standIn.control.release();
  const jobs = await Promise.all(wishes);
  expect(jobs.map(({ request }) => request.idempotencyKey)).toEqual(keys);
  expect(jobs.map(({ status }) => status)).toEqual(jobs.map(() => 'completed'));
  expect(await studio.readCharge()).toBe(3 * engines.images!.price);
});

test('the failure of an equal wish is not that of the next', async () => {
  standIn.control.rule({ match: { method: 'POST', path: engines.images!.createPath }, action: { status: 422 } });
  const release = studio.hold(engines.images!.createPath);
  // The rejection is turned into a value, so that it counts as handled although the test awaits it
  // only after other steps.
  const first = wish('first').catch((error: unknown) => error);
  const second = wish('second');
  await vi.waitUntil(() => studio.database.listJobs(studio.userId).length > 0);
  release();
  expect(await first).toBeInstanceOf(Error);
  expect(await second).toMatchObject({ status: 'completed', request: { idempotencyKey: 'second' } });
  expect(await studio.readCharge()).toBe(engines.images!.price);
});

test('a wish that is called off while it waits for an equal one is not ordered any more', async () => {
  standIn.control.job({ next: { hold: true } });
  const first = wish('first').catch(ignore);
  await waitForRemoteJob(studio);
  // The check passes at first and is made to throw only once the second wish has begun, so looking
  // at it just at the start would not be enough.
  const assertWanted = vi.fn<() => void>();
  const request = describePictures(studio, { idempotencyKey: 'second' });
  const second = studio.gates.executeProductShotRequest(request, studio.userId, ignore, ignore, assertWanted);
  assertWanted.mockImplementation(() => {
    throw new Error('called off');
  });
  studio.meddle(() => Promise.reject(new Error('socket hang up')));
  await first;
  await expect(second).rejects.toThrow();
  expect(await readOnlyJob(studio)).toMatchObject({ request: { idempotencyKey: 'first' } });
});

test('while the backend denies a job, an equal wish is made all the same, and the first one later', async () => {
  standIn.control.job({ next: { hold: true } });
  const read = { method: 'GET', path: `${engines.images!.createPath}/*` };
  standIn.control.rule({ match: read, action: { status: 403 }, times: 1000 });
  await expect(wish('first')).rejects.toThrow();
  // Three clicks with one key are one order, so the final charge is for two wishes, 2 × 24 = 48.
  for (let click = 0; click < 3; click += 1) {
    expect(await wish('second')).toMatchObject({ status: 'completed', request: { idempotencyKey: 'second' } });
  }
  standIn.control.reset();
  standIn.control.release();
  expect(await wish('first')).toMatchObject({ status: 'completed' });
  expect(await studio.readCharge()).toBe(2 * engines.images!.price);
});

test('a video that is ordered again while its status cannot be read is still open, and its failure is told', async () => {
  standIn.control.job({ next: { hold: true } });
  const read = { method: 'GET', path: `${engines.videos!.createPath}/*` };
  standIn.control.rule({ match: read, action: { status: 403 }, times: 1000 });
  await expect(engines.videos!.generate(studio)).rejects.toThrow();
  // The repeat gives back the open job as running, while the gates below turn the same state into
  // an error, so their caller does not take an unfinished video for a finished one.
  expect(await engines.videos!.generate(studio)).toMatchObject({ status: 'running' });
  const again = describeFilm(studio, { idempotencyKey: key });
  await expect(studio.gates.executeVideoRequest(again, studio.userId)).rejects.toThrow('尚未完成');
  standIn.control.reset();
  standIn.control.release();
  expect(await engines.videos!.generate(studio)).toMatchObject({ status: 'completed' });
  expect(await studio.readCharge()).toBe(engines.videos!.price);
});

test('a key means one content', async () => {
  await engines.images!.generate(studio);
  const changed = describePictures(studio, { productBrief: '夜里', idempotencyKey: key });
  await expect(studio.images.generate(changed, ignore, studio.userId)).rejects.toThrow('已用于不同请求');
  // The name of the product is not part of what is compared, so this repeat is accepted, while
  // another brief or another length under the same key is refused.
  const renamed = describePictures(studio, { productName: '杯子', idempotencyKey: key });
  expect(await studio.images.generate(renamed, ignore, studio.userId)).toMatchObject({ status: 'completed' });
  await engines.videos!.generate(studio);
  const longer = describeFilm(studio, { durationSeconds: 10, idempotencyKey: key });
  await expect(studio.videos.generate(longer, ignore, studio.userId)).rejects.toThrow('已用于不同请求');
});

test('a stop by its key prevents a video that does not exist yet', async () => {
  // The stop is remembered by the key alone, as no job exists yet. The later order meets it and
  // ends as canceled before anything is charged.
  await studio.videos.cancelByIdempotencyKey(key, studio.userId);
  expect(await engines.videos!.generate(studio)).toMatchObject({ status: 'canceled' });
  expect(await studio.readCharge()).toBe(0);
});
