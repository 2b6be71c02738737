import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { MemoryBackendSessionStore } from '../../../../main/cloud/session/MemoryBackendSessionStore.ts';
import type { GenerationProgress } from '../../../../shared/records/generation.ts';
import { dieAt } from '../../../doubles/dieAt.ts';
import { openStudio, type Studio, studioPassword } from '../../../doubles/openStudio.ts';
import { describeFilm, describePictures } from '../../../doubles/paidRequests.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

let standIn: StandIn;
let studio: Studio;
// The void keeps the hook from returning what it assigns, since Vitest would take a returned
// function for a cleanup.
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());
beforeEach(async () => void (studio = await openStudio(standIn)));
afterEach(async () => {
  vi.restoreAllMocks();
  standIn.control.reset();
  await studio.close();
});

const ignore = (): void => {};
const cloudModel = { providerId: 'tovira-cloud', modelId: 'gpt-image-2' };
const serverManagedModel = { providerId: 'volcano', modelId: 'doubao-seedream-5-lite' };

function order(
  model: typeof cloudModel,
  onProgress: (progress: GenerationProgress) => void = ignore,
  onManagedJobCreated?: () => void,
) {
  const request = describePictures(studio, model);
  return studio.images.generate(request, onProgress, studio.userId, onManagedJobCreated);
}

test.each([
  ['a cloud model', cloudModel, 'failed', '只有两张'],
  ['a server-managed model', serverManagedModel, 'completed', '实际生成 2 张图片，已按实际结果结算。'],
])('%s that makes less than was ordered', async (_name, model, status, message) => {
  // Two pictures of three make the job partial for both models. They differ in the last report:
  // the cloud model ends as failed with the backend's own words, the server-managed one as
  // completed with a note on settling for what was made.
  standIn.control.job({ next: { make: 2, errorMessage: '只有两张' } });
  const reports: GenerationProgress[] = [];
  const job = await order(model, (progress) => reports.push(progress));
  expect(job).toMatchObject({ status: 'partial', errors: [{ presetId: 'scene', message: '只有两张' }] });
  expect(job.results).toHaveLength(2);
  expect(reports.at(-1)).toMatchObject({ status, message });
});

test('an order that a busy cloud does not take yet says so until it is taken', async () => {
  standIn.control.rule({ match: { path: '/api/generation/image-jobs' }, action: { status: 503 }, times: 2 });
  const reports: GenerationProgress[] = [];
  await order(cloudModel, (progress) => reports.push(progress));
  // The two refusals give the two 'cloud' entries; the reports before and after them carry no
  // obstacle, so the notice goes away once the order is taken.
  expect(reports.map(({ obstacle }) => obstacle)).toEqual([undefined, 'cloud', 'cloud', undefined, undefined]);
});

/** An answer about a job, in place of the backend's own. */
const retell = (change: (job: { id: string; artifacts: object[] }) => object): void =>
  studio.meddle(async (path, send) => {
    // The request goes out first, so the backend does its work and only the answer is changed.
    // Paths with /artifacts/ are left alone because they carry files and not JSON.
    const answer = await send();
    const isAboutJob = path.includes('image-jobs') && !path.includes('/artifacts/');
    return isAboutJob ? Response.json(change((await answer.json()) as never)) : answer;
  });

test('a completed job that never lists all pictures ends with those that it lists', async () => {
  retell((job) => ({ ...job, artifacts: [...job.artifacts.slice(0, 2), null] }));
  const job = await order(cloudModel);
  expect(job).toMatchObject({ status: 'partial', errors: [{ message: '云端模型仅返回 2/3 张图片。' }] });
  expect(job.results).toHaveLength(2);
});

test('a job of which one picture can never be had ends with the others, which are paid', async () => {
  // Index 0 is falsy, so the first artifact alone gets the impossible size of -1 and the other two
  // stay as they were.
  retell((job) => ({
    ...job,
    artifacts: job.artifacts.map((file, index) => (index ? file : { ...file, sizeBytes: -1 })),
  }));
  const errors = [{ message: '云端图片产物大小声明异常，已停止下载。' }];
  expect(await order(cloudModel)).toMatchObject({ status: 'partial', results: [{}, {}], errors });
});

test('a job goes on while its answers leave its end open, and its files come whatever their size', async () => {
  let count = 0;
  retell((job) => {
    count += 1;
    // Answers 1 and 3 are archived, 2 and 4 are a bare id without a status. The answer to the
    // order itself counts as well, since its path also contains image-jobs. Answers 5 and 6 have a
    // null status, and from the 7th on the job is told truly except for the sizes.
    if (count <= 4) return [{ id: job.id }, { ...job, status: 'archived' }][count % 2]!;
    if (count <= 6) return { id: job.id, status: null, artifacts: null };
    return { ...job, artifacts: job.artifacts.map((file) => ({ ...file, sizeBytes: null })) };
  });
  expect(await order(cloudModel)).toMatchObject({ status: 'completed', results: [{}, {}, {}], errors: [] });
});

test.each([cloudModel, serverManagedModel])(
  '$modelId: only a clear answer ends a job that is over its time',
  async (model) => {
    standIn.control.job({ next: { hold: true } });
    const made = order(model);
    await vi.waitUntil(() => studio.database.listJobs(studio.userId)[0]?.remoteJobId);
    // From here on this answer meets the cancel as well. Canceling is not an end, so the app may
    // report neither a cancel nor a failure as certain.
    studio.meddle(async () => Response.json({ id: 'job', status: 'canceling' }));
    studio.pass(21 * 60_000);
    await expect(made).rejects.toThrow('云端取消状态暂未确认');
    studio.meddle((_path, send) => send());
    standIn.control.release();
    // A charge above 0 shows that the backend has finished the job, so the resume finds a result
    // to fetch and not a job still under way.
    await vi.waitUntil(async () => (await studio.readCharge()) > 0);
    await studio.images.resumePendingJobs(studio.userId, ignore);
    expect(studio.database.listJobs(studio.userId)).toMatchObject([{ status: 'completed', results: [{}, {}, {}] }]);
  },
);

test('an order that waited for hours has its full time once the cloud has taken it, also after a restart', async () => {
  standIn.control.job({ next: { hold: true } });
  const letAnswerThrough = studio.hold('/api/generation/image-jobs');
  order(cloudModel).catch(ignore);
  await vi.waitUntil(() => standIn.control.log().some(({ path }) => path === '/api/generation/image-jobs'));
  // The order has reached the backend but its answer is held, so these three hours are waiting and
  // must not use up the time of the job itself.
  studio.pass(3 * 3_600_000);
  letAnswerThrough();
  await vi.waitUntil(() => studio.database.listJobs(studio.userId)[0]?.remoteJobId);
  await studio.images.suspendUser(studio.userId);
  const next = await studio.restart();
  // These hours are far over the 21 minutes that end a job in other tests here, so the resumed job
  // must be given its time anew.
  next.pass(3 * 3_600_000);
  const resumed = next.images.resumePendingJobs(next.userId, ignore);
  const countReads = (): number =>
    standIn.control.log().filter(({ method, path }) => method === 'GET' && path.includes('image-jobs/')).length;
  const readCount = countReads();
  // More than three further reads while the job is held show that the app keeps following it and
  // has not given it up for its age.
  await vi.waitUntil(() => countReads() > readCount + 3);
  standIn.control.release();
  await resumed;
  expect(next.database.listJobs(next.userId)).toMatchObject([{ status: 'completed' }]);
});

test('a job that is over its time costs nothing, although its first cancel was lost', async () => {
  standIn.control.job({ next: { hold: true } });
  const path = '/api/generation/image-jobs/*/cancel';
  // The request is dropped before the backend acts on it, so the job can cost nothing only if the
  // app sends its cancel again.
  standIn.control.rule({ match: { path }, action: { drop: 'before' } });
  const made = order(cloudModel);
  await vi.waitUntil(() => studio.database.listJobs(studio.userId)[0]?.remoteJobId);
  studio.pass(21 * 60_000);
  await expect(made).rejects.toThrow('超过总时限');
  standIn.control.release();
  expect(await studio.client.getWallet()).toMatchObject({ usedCents: 0, reservedCents: 0 });
});

test('a sign-in that ends before the catalogue is read leaves the order for the next one', async () => {
  standIn.control.token({ user: studio.userId, end: 'session' });
  await expect(order(serverManagedModel)).rejects.toThrow('请重新登录原账号后继续同步');
  const [job] = studio.database.listJobs(studio.userId);
  expect(job).toMatchObject({ status: 'running', errors: [] });
  await studio.client.login({ username: studio.username, password: studioPassword });
  await studio.images.resumePendingJobs(studio.userId, ignore);
  expect(studio.database.getJobForUser(job!.id, studio.userId)).toMatchObject({ status: 'completed' });
});

test.each<[change: string, model: typeof cloudModel, make: (next: Studio) => void]>([
  [
    'its model has been closed',
    serverManagedModel,
    () => standIn.control.switch({ models: { [serverManagedModel.modelId]: false } }),
  ],
  [
    'its model is no longer listed',
    serverManagedModel,
    ({ meddle }) =>
      meddle(async (path, send) =>
        path === '/api/models/images' ? Response.json({ domesticItems: [{ id: 'newer' }] }) : send(),
      ),
  ],
  [
    'the keychain takes no new session',
    cloudModel,
    ({ client }) => {
      // The expiry at the epoch in the next line makes the access token stale, so it has to be
      // renewed, and the renewed session then meets a store that refuses once.
      vi.spyOn(MemoryBackendSessionStore.prototype, 'save').mockRejectedValueOnce(new Error('locked'));
      client.currentSession = { ...client.currentSession!, accessTokenExpiresAt: new Date(0).toISOString() };
    },
  ],
])('an order whose answer was lost is found again although %s since', async (_change, model, make) => {
  // The call is carried out and then the app dies, so the backend has the order while the app
  // never learned its remote id.
  const death = dieAt(studio.client, 'createManagedImageJob', { isDone: true });
  order(model).catch(ignore);
  await death;
  const next = await studio.restart();
  make(next);
  await next.images.resumePendingJobs(next.userId, ignore);
  expect(next.database.listJobs(next.userId)).toMatchObject([{ status: 'completed', errors: [] }]);
});

test('an order whose answer was lost waits until a hotel lets the app through to the cloud', async () => {
  const death = dieAt(studio.client, 'createManagedImageJob', { isDone: true });
  order(serverManagedModel).catch(ignore);
  await death;
  const next = await studio.restart();
  // The page comes with status 200, so an answer has to be judged by its content and not by its
  // status alone.
  next.meddle(async () => new Response('<html>', { headers: { 'content-type': 'text/html' } }));
  await next.images.resumePendingJobs(next.userId, ignore);
  expect(next.database.listJobs(next.userId)).toMatchObject([{ status: 'running', errors: [] }]);
  next.meddle((_path, send) => send());
  await next.images.resumePendingJobs(next.userId, ignore);
  expect(next.database.listJobs(next.userId)).toMatchObject([{ status: 'completed', errors: [] }]);
});

test('a listener that fails once the order is paid ends neither pictures nor videos', async () => {
  const fail = (): never => {
    throw new Error('full');
  };
  // The listener's error reaches the caller, but the job is already stored, and the resume below
  // finishes it.
  await expect(order(cloudModel, ignore, fail)).rejects.toThrow('full');
  await expect(studio.videos.generate(describeFilm(studio), ignore, studio.userId, fail)).rejects.toThrow('full');
  await studio.images.resumePendingJobs(studio.userId, ignore);
  await studio.videos.resumePendingJobs(studio.userId, ignore);
  expect(studio.database.listJobs(studio.userId).map(({ status }) => status)).toEqual(['completed', 'completed']);
});
