import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { MAX_GENERATION_IMAGE_BYTES } from '../../../../shared/imageFileValidation.ts';
import type { FaultAction } from '../../../doubles/Faults.ts';
import type { AiRatioAdaptationTask } from '../../../../shared/records/images.ts';
import { dieAt } from '../../../doubles/dieAt.ts';
import { openStudio, type Studio } from '../../../doubles/openStudio.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

let standIn: StandIn;
let studio: Studio;
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());
beforeEach(async () => void (studio = await openStudio(standIn)));
afterEach(async () => {
  vi.restoreAllMocks();
  standIn.control.release();
  standIn.control.reset();
  await studio.close();
});

const price = 8;

/**
 * Confirms at exactly the price just quoted. It returns as soon as the task is accepted, while the
 * picture is still to be made, so callers follow up with waitFor.
 */
async function order(at = studio): Promise<AiRatioAdaptationTask> {
  const quote = await at.outpaints.quote(at.userId, {
    sourceImagePath: at.photo,
    targetAspectRatio: '16:9',
    providerId: 'tovira-cloud',
    modelId: 'gpt-image-2',
  });
  return at.outpaints.confirm(at.userId, { ...quote, expectedPoints: quote.estimatedPoints });
}

/**
 * Reads the first task of the list; the tests keep to one task per studio. Without a task the
 * value is undefined in spite of the type, which waitFor allows for.
 */
const readTask = async (at = studio): Promise<AiRatioAdaptationTask> => (await at.outpaints.listTasks(at.userId))[0]!;
/**
 * Polls until the task has the status and resolves with that task; it rejects when Vitest's time
 * limit runs out. A status that lasts for less than one polling interval can be missed, so tests
 * hold the job when they wait for "running".
 */
const waitFor = (status: AiRatioAdaptationTask['status'], at = studio): Promise<AiRatioAdaptationTask> =>
  vi.waitUntil(async () => {
    const task = await readTask(at);
    return task?.status === status && task;
  });
const countOrders = (): number =>
  standIn.control.log().filter(({ method, path }) => method === 'POST' && path === '/api/generation/image-jobs').length;

test('a confirmed quote makes one picture, once', async () => {
  // 32:18 is the same ratio as 16:9, and the finished picture must carry the reduced form.
  const quote = await studio.outpaints.quote(studio.userId, {
    sourceImagePath: studio.photo,
    targetAspectRatio: '32:18',
    providerId: 'tovira-cloud',
    modelId: 'gpt-image-2',
  });
  const confirm = (expectedPoints: number) => studio.outpaints.confirm(studio.userId, { ...quote, expectedPoints });
  // A wrong price is turned down without using up the quote, as the same quote is confirmed next.
  await expect(confirm(1)).rejects.toThrow('确认价格与最新报价不一致');
  // Both confirmations start before either has ended, like a double click. Exactly one may win,
  // and the charge below stays at one price.
  const answers = await Promise.allSettled([confirm(quote.estimatedPoints), confirm(quote.estimatedPoints)]);
  expect(answers.map(({ status }) => status).toSorted()).toEqual(['fulfilled', 'rejected']);
  const { derivative, chargedPoints } = await waitFor('completed');
  expect(derivative?.derivative).toMatchObject({ kind: 'ai-outpaint', targetAspectRatio: '16:9' });
  expect(existsSync(derivative!.sourceImagePath)).toBe(true);
  expect([chargedPoints, await studio.readCharge()]).toEqual([price, price]);

  // Discarding deletes the picture that was made, but never the user's photo it came from.
  await studio.outpaints.discard(studio.userId, (await readTask()).id);
  expect(existsSync(derivative!.sourceImagePath)).toBe(false);
  expect(existsSync(studio.photo)).toBe(true);
});

test('a paid picture that is too large for a source is encoded anew', async () => {
  // Noise without compression keeps the PNG at no less than its raw size: 2700 × 2700 × 3 =
  // 21,870,000 bytes.
  const side = 2700;
  const raw = { width: side, height: side, channels: 3 } as const;
  const large = await sharp(randomBytes(side * side * 3), { raw })
    .png({ compressionLevel: 0 })
    .toBuffer();
  vi.spyOn(studio.client, 'downloadManagedArtifact').mockResolvedValueOnce(large);
  await order();
  const { derivative } = await waitFor('completed');
  // The size comes down by encoding as JPEG and not by shrinking: both sides still measure 2700.
  expect(derivative).toMatchObject({ mimeType: 'image/jpeg', dimensions: { width: side, height: side } });
  expect(large.length).toBeGreaterThan(MAX_GENERATION_IMAGE_BYTES);
  expect((await stat(derivative!.sourceImagePath)).size).toBeLessThan(MAX_GENERATION_IMAGE_BYTES);
});

test('a result that is too large for the app is not asked for again and again', async () => {
  // One byte above 50 MB, that is 52,428,801 bytes. The stated size is enough for the refusal, and
  // recoverable must be false, or the task would be taken up again later.
  const artifact = { id: 'huge', outputIndex: 0, mimeType: 'image/png', sizeBytes: 50 * 1024 * 1024 + 1 };
  const made = { id: 'remote', status: 'completed' as const, artifacts: [artifact] };
  vi.spyOn(studio.client, 'createManagedImageJob').mockResolvedValueOnce(made);
  await order();
  expect(await waitFor('failed')).toMatchObject({ recoverable: false, errorMessage: expect.stringContaining('50MB') });
});

test('a sign-out in the middle costs nothing twice, also over a restart and without the photo', async () => {
  standIn.control.job({ next: { hold: true } });
  await order();
  await waitFor('running');
  // Signing out ends the local work as a recoverable failure, while the job in the cloud stays as
  // it is.
  studio.outpaints.suspendUser(studio.userId);
  expect(await waitFor('failed')).toMatchObject({ recoverable: true });
  // The order has already been sent, so finishing it must not need the photo any more.
  await rm(studio.photo);
  standIn.control.release();
  const next = await studio.restart();
  await next.outpaints.resumeForUser(next.userId);
  await waitFor('completed', next);
  expect(await next.readCharge()).toBe(price);
});

// The last number says how many downloads the fault hits. The picture is already made in all three
// cases, so a failed download must lead to another download and not to another order.
test.each<[string, FaultAction, times: number]>([
  ['denied', { status: 403 }, 1],
  ['not found', { status: 404 }, 1],
  ['spoilt for a while', { bytes: 'corrupt' }, 4],
])('a picture that is %s is fetched later, and paid once', async (_fault, action, times) => {
  standIn.control.rule({ match: { path: '/api/generation/image-jobs/*/artifacts/*' }, action, times });
  await order();
  await waitFor('failed');
  // An hour (3,600,000 ms) goes by before the task is resumed, so that it is due for another
  // attempt.
  studio.pass(3_600_000);
  await studio.outpaints.resumeForUser(studio.userId);
  await waitFor('completed');
  expect([countOrders(), await studio.readCharge()]).toEqual([1, price]);
});

test('a death before the answer to the order costs nothing twice', async () => {
  // The process dies when the cloud has the order but the studio has not yet seen the answer. The
  // next start has to finish that order without paying for a second one.
  const death = dieAt(studio.client, 'createManagedImageJob', { isDone: true });
  await order();
  await death;
  const next = await studio.restart();
  await next.outpaints.resumeForUser(next.userId);
  await waitFor('completed', next);
  expect(await next.readCharge()).toBe(price);
});

test('a line that is away for a moment fails nothing: the paid picture comes by itself', async () => {
  standIn.control.job({ next: { hold: true } });
  await order();
  await waitFor('running');
  // From here on every request fails the way fetch does without a network.
  studio.meddle(() => Promise.reject(new TypeError('fetch failed')));
  // Waits until the task carries a message and then reads it again. The status must still be
  // "running", because a broken line says nothing about the job in the cloud.
  const { errorMessage } = await vi.waitUntil(async () => (await readTask()).errorMessage && readTask());
  expect([errorMessage, (await readTask()).status]).toEqual([expect.stringContaining('自动继续'), 'running']);
  // Lets requests through again. Nothing is resumed or retried by hand: the task has to go on by
  // itself and drop its message.
  studio.meddle((_path, send) => send());
  standIn.control.release();
  expect(await waitFor('completed')).not.toHaveProperty('errorMessage');
  expect([countOrders(), await studio.readCharge()]).toEqual([1, price]);
});

test('one odd entry of the catalogue takes the other models from nobody', async () => {
  // Puts an incomplete entry in front of the real ones. A response body can be read only once, so
  // answers of other paths are returned untouched and this one is built anew.
  studio.meddle(async (path, send) => {
    const answer = await send();
    if (!path.startsWith('/api/models/images')) return answer;
    const { domesticItems = [], ...rest } = (await answer.json()) as { domesticItems?: object[] };
    return Response.json({
      ...rest,
      domesticItems: [{ id: 'odd', provider: 'volcano', enabled: true }, ...domesticItems],
    });
  });
  const models = await studio.outpaints.listCompatibleModels('16:9');
  expect(models.map(({ modelId }) => modelId)).toEqual(
    expect.arrayContaining(['gpt-image-2', 'doubao-seedream-5-lite']),
  );
});

test('what was refused waits for the user', async () => {
  // A rule without a number of times hits one request, so the retry further down gets through.
  standIn.control.rule({ match: { method: 'POST', path: '/api/generation/image-jobs' }, action: { status: 402 } });
  await order();
  await waitFor('failed');
  studio.pass(3_600_000);
  // Neither time nor resuming may send a refused order again. The count stays at 1 until the user
  // asks for a retry.
  await studio.outpaints.resumeForUser(studio.userId);
  expect(countOrders()).toBe(1);
  await studio.outpaints.retry(studio.userId, (await readTask()).id);
  await waitFor('completed');
});

test('an order that lacked credits is not sent at a higher price before the user has read that', async () => {
  standIn.control.credits({ user: studio.userId, permanent: 0 });
  const { id } = await order();
  await waitFor('failed');
  standIn.control.credits({ user: studio.userId, permanent: 5000 });
  // Triples the prices, so the order of 8 points would now cost 24.
  standIn.control.switch({ prices: 3 });
  await studio.outpaints.retry(studio.userId, id);
  // The first retry stops at the new price and shows both numbers, 8 and 24, without charging
  // anything.
  expect((await waitFor('failed')).errorMessage).toContain(`${price}积分涨到 ${3 * price}积分`);
  studio.pass(3_600_000);
  await studio.outpaints.resumeForUser(studio.userId);
  expect([studio.outpaints.hasActiveWork(), await studio.readCharge()]).toEqual([false, 0]);

  // The user has now been told the new price, so this second retry counts as consent and is
  // charged at 24.
  await studio.outpaints.retry(studio.userId, id);
  await waitFor('completed');
  expect(await studio.readCharge()).toBe(3 * price);
});

test('a retry does not wait for a price that the cloud names no more', async () => {
  standIn.control.rule({ match: { method: 'POST', path: '/api/generation/image-jobs' }, action: { status: 402 } });
  const { id } = await order();
  await waitFor('failed');
  // Quotes stay out of reach for nine requests. The retry has to go ahead at the price already
  // agreed, and 8 points are charged.
  standIn.control.rule({ match: { path: '/api/generation/image-quotes' }, action: { status: 404 }, times: 9 });
  await studio.outpaints.retry(studio.userId, id);
  await vi.waitUntil(() => !studio.outpaints.hasActiveWork());
  expect(await readTask()).toMatchObject({ status: 'completed', chargedPoints: price });
});

test('a retry that the disk refuses is not made up for later', async () => {
  standIn.control.rule({ match: { method: 'POST', path: '/api/generation/image-jobs' }, action: { status: 422 } });
  const { id } = await order();
  const refused = await waitFor('failed');
  // The task shows as failed before its work has wound down. Moving the folder earlier could catch
  // it in the middle of a write.
  await vi.waitUntil(() => !studio.outpaints.hasActiveWork());
  const folder = join(studio.folder, 'ai-ratio-adaptation');
  // A plain file in place of the folder makes storing fail, and the real folder is put back
  // afterwards with its tasks unchanged.
  await rename(folder, `${folder}-aside`);
  await writeFile(folder, 'in the way');
  await expect(studio.outpaints.retry(studio.userId, id)).rejects.toThrow();
  await rm(folder);
  await rename(`${folder}-aside`, folder);
  // The rejected retry must leave no trace in memory either: nothing starts now, and the task
  // equals the one read before.
  await studio.outpaints.resumeForUser(studio.userId);
  expect(studio.outpaints.hasActiveWork()).toBe(false);
  expect(await readTask()).toEqual(refused);
});

test('a stop while the order is on its way reaches the cloud', async () => {
  standIn.control.job({ next: { hold: true } });
  // Holds the exchange open, so the cancellation falls between the order's arrival in the cloud
  // and its answer.
  const release = studio.hold('/api/generation/image-jobs');
  const { id } = await order();
  // A count of 1 proves that the cloud has the order; the short interval keeps the wait brief.
  await vi.waitUntil(() => countOrders() === 1, { interval: 5 });
  // The task is canceled locally at once, although no remote ID is known yet. Once the answer
  // brings the ID, the stop still has to be passed on, or the cloud would go on making a picture
  // nobody wants.
  expect(await studio.outpaints.cancel(studio.userId, id)).toMatchObject({ status: 'canceled' });
  release();
  await vi.waitUntil(async () => (await readTask()).remoteJobId);
  const remote = (await readTask()).remoteJobId!;
  await vi.waitUntil(async () => (await studio.client.getManagedImageJob(remote)).status === 'canceled');
  expect(await studio.readCharge()).toBe(0);
});

test('a stop after an order whose answer was lost reaches the cloud', async () => {
  standIn.control.job({ next: { hold: true } });
  // The replacement serves one call and is already used up when it runs, so the inner call reaches
  // the real method. The order is placed, and then its answer is lost.
  vi.spyOn(studio.client, 'createManagedImageJob').mockImplementationOnce(async (input) => {
    await studio.client.createManagedImageJob(input);
    throw new Error('socket hang up');
  });
  const { id } = await order();
  await waitFor('failed');
  expect(await studio.outpaints.cancel(studio.userId, id)).toMatchObject({ status: 'canceled' });
  // The studio never saw the ID of this job, so it has to learn it first and can stop the job only
  // then.
  const remote = await vi.waitUntil(async () => (await readTask()).remoteJobId);
  await vi.waitUntil(async () => (await studio.client.getManagedImageJob(remote)).status === 'canceled');
  expect(await studio.readCharge()).toBe(0);
});

test('a stop after a death in the middle of the order reaches the cloud', async () => {
  standIn.control.job({ next: { hold: true } });
  const death = dieAt(studio.client, 'createManagedImageJob', { isDone: true });
  const { id } = await order();
  await death;
  const next = await studio.restart();
  // The stop is given to the new studio, which knows the task from disk but has no remote ID for
  // it.
  expect(await next.outpaints.cancel(next.userId, id)).toMatchObject({ status: 'canceled' });
  const remote = await vi.waitUntil(async () => (await readTask(next)).remoteJobId);
  await vi.waitUntil(async () => (await next.client.getManagedImageJob(remote)).status === 'canceled');
});

test('a stop after a lost answer reaches the cloud also when a proxy first turns the next try away', async () => {
  standIn.control.job({ next: { hold: true } });
  const death = dieAt(studio.client, 'createManagedImageJob', { isDone: true });
  const { id } = await order();
  await death;
  const next = await studio.restart();
  // Refuses the next order request once, after the cloud already has the job. That refusal must
  // not be taken as proof that there is nothing to stop.
  standIn.control.rule({ match: { method: 'POST', path: '/api/generation/image-jobs' }, action: { status: 403 } });
  await next.outpaints.cancel(next.userId, id);
  // The attempt has to end before time moves on, so that resuming starts a new one.
  await vi.waitUntil(() => !next.outpaints.hasActiveWork());
  next.pass(3_600_000);
  await next.outpaints.resumeForUser(next.userId);
  const remote = await vi.waitUntil(async () => (await readTask(next)).remoteJobId);
  await vi.waitUntil(async () => (await next.client.getManagedImageJob(remote)).status === 'canceled');
  expect(await next.readCharge()).toBe(0);
});

test('a stop that the line swallowed is sent again, also after a restart', async () => {
  standIn.control.job({ next: { hold: true } });
  const { id } = await order();
  await waitFor('running');
  standIn.control.rule({ match: { path: '/api/generation/image-jobs/*/cancel' }, action: { status: 502 } });
  // The cloud has not confirmed the stop, so the task may not claim to be canceled. It stays
  // recoverable, and the stop is sent again after the restart.
  expect(await studio.outpaints.cancel(studio.userId, id)).toMatchObject({ status: 'failed', recoverable: true });
  standIn.control.reset();
  const next = await studio.restart();
  await next.outpaints.resumeForUser(next.userId);
  await waitFor('canceled', next);
  // The held job is let go after the stop has arrived, to show that nothing is charged for it any
  // more.
  standIn.control.release();
  expect(await next.readCharge()).toBe(0);
});

test.each([503, 409])('a stop that the cloud answers with %d goes on by itself, also over a retry', async (status) => {
  standIn.control.job({ next: { hold: true } });
  const { id } = await order();
  await waitFor('running');
  // With a billion times the rule holds until it is reset, so no attempt at a stop gets through
  // before that.
  standIn.control.rule({ match: { path: '/api/generation/image-jobs/*/cancel' }, action: { status }, times: 1e9 });
  expect(await studio.outpaints.cancel(studio.userId, id)).toMatchObject({ status: 'failed', isStopOpen: true });
  // While a stop is open, a retry must carry on with the stop and not bring the order back to
  // life. The task therefore ends as canceled and costs nothing.
  await studio.outpaints.retry(studio.userId, id);
  standIn.control.reset();
  await waitFor('canceled');
  standIn.control.release();
  expect(await studio.readCharge()).toBe(0);
});

test('a picture that is made in spite of a refused stop is paid, and there', async () => {
  standIn.control.job({ next: { hold: true } });
  const { id } = await order();
  await waitFor('running');
  standIn.control.rule({
    match: { path: '/api/generation/image-jobs/*/cancel' },
    action: { status: 409 },
    times: 1e9,
  });
  // The cloud refuses this stop for good, and the job then runs to its end. The user pays for the
  // picture, so it has to be kept and shown as completed.
  await studio.outpaints.cancel(studio.userId, id);
  standIn.control.release();
  const { derivative, chargedPoints } = await waitFor('completed');
  expect([existsSync(derivative!.sourceImagePath), chargedPoints]).toEqual([true, price]);
});

test('a stop of a job that the cloud no longer knows ends at last', async () => {
  standIn.control.job({ next: { hold: true } });
  const { id } = await order();
  await waitFor('running');
  // Both the job and its cancellation answer 404, so the cloud can never confirm the stop.
  for (const path of ['/api/generation/image-jobs/*', '/api/generation/image-jobs/*/cancel']) {
    standIn.control.rule({ match: { path }, action: { status: 404 }, times: 1e9 });
  }
  expect(await studio.outpaints.cancel(studio.userId, id)).toMatchObject({ status: 'failed' });
  // Goes through 24 rounds of one hour each. Waiting until the work is idle makes every round a
  // separate attempt, and within this day the task must settle as canceled instead of trying for
  // ever.
  for (let hour = 0; hour < 24; hour += 1) {
    await vi.waitUntil(() => !studio.outpaints.hasActiveWork());
    studio.pass(3_600_000);
    await studio.outpaints.resumeForUser(studio.userId);
  }
  expect(await readTask()).toMatchObject({ status: 'canceled' });
});

test('an extension that the disk refused to store is made only when it is confirmed again, and once', async () => {
  const folder = join(studio.folder, 'ai-ratio-adaptation');
  // A file where the task folder belongs, so the order cannot be stored.
  await writeFile(folder, 'in the way');
  await expect(order()).rejects.toThrow();
  // It is the listing itself that fails: an empty list would give undefined here and no error.
  await expect(readTask()).rejects.toThrow();
  await rm(folder);
  // The refused order must not have stayed in memory, or resuming would now make and charge a
  // picture that was never accepted.
  await studio.outpaints.resumeForUser(studio.userId);
  expect(studio.outpaints.hasActiveWork()).toBe(false);
  await order();
  await waitFor('completed');
  await studio.outpaints.resumeForUser(studio.userId);
  expect([countOrders(), await studio.readCharge()]).toEqual([1, price]);
});

test('a result that the disk refused comes later, and the user reads why in plain words', async () => {
  const folder = join(studio.folder, 'derived-images');
  await mkdir(folder, { recursive: true });
  // Blocks the folder for finished pictures alone. The task can still be stored, so the order is
  // made and paid before saving its result fails.
  await writeFile(join(folder, 'ai-outpaint'), 'in the way');
  await order();
  expect((await waitFor('failed')).errorMessage).toMatch(/^无法读写文件/);
  await rm(join(folder, 'ai-outpaint'));
  // After the block is gone, the paid picture is fetched and stored. The count of one order shows
  // that it was not made a second time.
  studio.pass(3_600_000);
  await studio.outpaints.resumeForUser(studio.userId);
  await waitFor('completed');
  expect([countOrders(), await studio.readCharge()]).toEqual([1, price]);
});

test('a task file of a later version is kept aside', async () => {
  await order();
  await waitFor('completed');
  const folder = join(studio.folder, 'ai-ratio-adaptation');
  // Version 2 stands for a format that this program does not know, so its tasks can be neither
  // read nor shown.
  const later = JSON.stringify({ version: 2, tasks: [{ id: 'paid' }] });
  await writeFile(join(folder, 'tasks.json'), later);
  const next = await studio.restart();
  expect(await next.outpaints.listTasks(next.userId)).toEqual([]);
  // A new order writes tasks.json again, which would destroy the unknown file if it were still
  // under that name.
  await order(next);
  await waitFor('completed', next);
  // Whatever else lies in the folder must be the file set aside, and its text has to be unchanged
  // to the last character.
  const kept = (await readdir(folder)).find((name) => name !== 'tasks.json');
  expect(await readFile(join(folder, kept!), 'utf8')).toBe(later);
});
