/*
 * Drives AI edits of a canvas from quote to confirmed order to stored result, against a test
 * server that counts orders and charges. Every test gets a fresh studio, which bundles the
 * services, the database and a user folder, and restart gives the next run of the app over the
 * same data. Two records must stay in step: the edit's task in tasks.json and the image job in the
 * database. Most tests break the path at one point, resume, and then compare the charge with a
 * single price, because a lost or repeated order shows there.
 */
import { existsSync } from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { CanvasAiEditService } from '../../../../main/canvas/ai-edits/CanvasAiEditService.ts';
import { ObstacleError } from '../../../../shared/obstacles.ts';
import type {
  CanvasAiEditConfirmRequest,
  CanvasAiEditQuote,
  CanvasAiEditQuoteRequest,
  CanvasAiEditTask,
} from '../../../../shared/records/canvas.ts';
import { dieAt } from '../../../doubles/dieAt.ts';
import { openStudio, type Studio } from '../../../doubles/openStudio.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

/**
 * A flat picture of 80 × 100 pixels, which fits the aspect ratio of 4 : 5 that the default quote
 * asks for.
 */
const png = (background: string): Promise<Buffer> =>
  sharp({ create: { width: 80, height: 100, channels: 4, background } })
    .png()
    .toBuffer();
const source = { mimeType: 'image/png', bytes: await png('teal') } as const;
/**
 * Transparent parts are the ones that may be changed, so this mask opens the whole picture to the
 * edit.
 */
const mask = { mimeType: 'image/png', bytes: await png('transparent') } as const;
/**
 * The charge for one picture at the default quality. An edit ordered twice would show as 16, a
 * lost one as 0.
 */
const price = 8;
const orderPath = '/api/generation/image-jobs';
const ignore = (): void => {};

let standIn: StandIn;
let studio: Studio;
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());
beforeEach(async () => void (studio = await openStudio(standIn)));
// Mocks go first so that closing runs on the unpatched methods, and held jobs are released before
// the studio they belong to is closed.
afterEach(async () => {
  vi.restoreAllMocks();
  standIn.control.release();
  standIn.control.reset();
  await studio.close();
});

/**
 * The default for the studio is read at each call, so the helpers use the one made for the current
 * test. After a restart the new studio has to be passed in.
 */
const quote = (request: Partial<CanvasAiEditQuoteRequest> = {}, at = studio): Promise<CanvasAiEditQuote> =>
  at.canvasEdits.quote(at.userId, {
    projectId: 'canvas',
    operation: 'repaint',
    quality: 'standard',
    aspectRatio: '4 : 5',
    maskMode: 'inside',
    referenceImageCount: 0,
    ...request,
  });
/**
 * The agreed price comes from the offer itself, so a test must override it to disagree. Fields in
 * the request are spread last and win, even when they are undefined, as with a mask left out.
 */
const confirm = (offer: CanvasAiEditQuote, request: Partial<CanvasAiEditConfirmRequest> = {}, at = studio) =>
  at.canvasEdits.confirm(at.userId, {
    ...offer,
    expectedPoints: offer.estimatedPoints,
    prompt: '去掉划痕',
    source,
    mask,
    ...request,
  });
const order = async (at = studio) => confirm(await quote({}, at), {}, at);

const readTask = async (at = studio): Promise<CanvasAiEditTask> => (await at.canvasEdits.listTasks(at.userId))[0]!;
/**
 * waitUntil polls until the callback gives something truthy and resolves to that value, so the
 * caller gets the task itself. A status that isn't reached ends in a timeout.
 */
const waitFor = (status: CanvasAiEditTask['status'], at = studio): Promise<CanvasAiEditTask> =>
  vi.waitUntil(async () => {
    const task = await readTask(at);
    return task?.status === status && task;
  });
/**
 * Counts what reached the server, including orders whose answers were dropped on the way back.
 */
const countOrders = (): number =>
  standIn.control.log().filter(({ method, path }) => method === 'POST' && path === orderPath).length;

test('a confirmed quote makes one picture, once', async () => {
  const offer = await quote();
  // The price is compared by type as well: '8' is not 8. This refusal leaves the quote usable, as
  // the next step confirms the same offer.
  await expect(confirm(offer, { expectedPoints: '8' as never })).rejects.toThrow('确认价格与最新报价不一致');
  // Both calls start before either is awaited. The first has to use up the quote before its first
  // pause, or the second would order as well.
  const [made, second] = await Promise.allSettled([confirm(offer), confirm(offer)]);
  expect(second).toMatchObject({ reason: { message: '画布 AI 报价已失效，请重新获取报价。' } });
  expect(made).toMatchObject({ value: { requestId: offer.quoteId, estimatedPoints: price, chargedPoints: price } });
  expect([countOrders(), await studio.readCharge()]).toEqual([1, price]);

  const { result, prompt } = await readTask();
  expect(existsSync(result!.imagePath)).toBe(true);
  // The user's own words come first; the rule for the mask is added after a blank line.
  expect(prompt).toMatch(/^去掉划痕\n\n只重绘指定区域.* 蒙版透明区域是允许修改的区域/);
  // Source, mask and result stay until the page has taken the result.
  expect(await studio.canvasEdits.listProtectedAssetPaths(studio.userId, 'canvas')).toHaveLength(3);
  // Once the page has taken the result, the task leaves the list and its three files lose their
  // protection from the cleanup.
  await studio.canvasEdits.acknowledgeTask(studio.userId, offer.quoteId);
  expect(await studio.canvasEdits.listProtectedAssetPaths(studio.userId)).toEqual([]);
  expect(await studio.canvasEdits.listTasks(studio.userId)).toEqual([]);
});

/** Each leaves the edit to be finished by the next start of the app. */
const troubles: Record<string, () => Promise<void>> = {
  'an answer that was lost on its way': async () => {
    standIn.control.rule({ match: { method: 'POST', path: orderPath }, action: { drop: 'after' } });
    await order().catch(ignore);
  },
  'a denied file': async () => {
    standIn.control.rule({ match: { path: `${orderPath}/*/artifacts/*` }, action: { status: 404 } });
    await order().catch(ignore);
  },
  "a web filter's page in place of the last look at the price": async () => {
    const match = { path: '/api/generation/image-quotes' };
    // Two price requests pass, the one for the quote and the first one during the confirmation.
    // The third, just before the order, gets a page that isn't the cloud's, which must count as
    // trouble on the line and not as a refusal.
    standIn.control.rule({ match, action: { status: 404, body: '<html>' }, skip: 2 });
    await expect(order()).rejects.toMatchObject({ obstacle: 'line' });
  },
  'a sign-out while the cloud works': async () => {
    // A held job stays unfinished in the cloud until release, which gives the test time to act
    // while it runs.
    standIn.control.job({ next: { hold: true } });
    const edit = order().catch(ignore);
    await vi.waitUntil(async () => (await readTask())?.remoteJobId);
    // Ends the local wait but not the job in the cloud. The task therefore fails as recoverable,
    // and the release below lets the next start find a finished picture.
    await studio.images.suspendUser(studio.userId);
    await edit;
    expect(await readTask()).toMatchObject({ status: 'failed', recoverable: true });
    standIn.control.release();
  },
  'a death before the order leaves': async () => {
    // The run stops at this call, so the order isn't awaited: its promise may stay open for good.
    // Without isDone the call itself is not carried out.
    const death = dieAt(studio.client, 'createManagedImageJob');
    order().catch(ignore);
    await death;
  },
  'a death before the answer to the order': async () => {
    // With isDone the order goes through before the run stops, so the cloud has a job that the app
    // never heard back about.
    const death = dieAt(studio.client, 'createManagedImageJob', { isDone: true });
    order().catch(ignore);
    await death;
  },
  'a death before the result is the project’s': async () => {
    // Source and mask are saved by the same method first, so skipping two calls strikes the
    // result.
    const death = dieAt(studio.canvasAssets, 'saveManagedImage', { skip: 2 });
    order().catch(ignore);
    await death;
  },
  'a disk that refuses the result': async () => {
    // Bound before the spy is set; otherwise the fallback for source and mask would call the mock
    // again without end.
    const save = studio.canvasAssets.saveManagedImage.bind(studio.canvasAssets);
    vi.spyOn(studio.canvasAssets, 'saveManagedImage').mockImplementation((request) =>
      request.role === 'ai-result'
        ? Promise.reject(Object.assign(new Error('ENOSPC: no space left on device'), { errno: -28 }))
        : save(request),
    );
    await expect(order()).rejects.toThrow('ENOSPC');
    expect(await readTask()).toMatchObject({ errorMessage: '磁盘空间不足，请清理空间后重试。', recoverable: true });
  },
};

describe.each(Object.keys(troubles))('after %s', (name) => {
  test('the edit is finished and paid once', async () => {
    await troubles[name]?.();
    const next = await studio.restart();
    // Jobs and edits resume side by side and may meet at the same order, which must still be
    // charged once. The call for another user must leave this user's edit alone.
    await Promise.all([
      next.images.resumePendingJobs(next.userId, ignore),
      next.canvasEdits.resumeForUser('somebody else'),
      next.canvasEdits.resumeForUser(next.userId),
    ]);
    const { result } = await waitFor('completed', next);
    expect(existsSync(result!.imagePath)).toBe(true);
    expect(await next.readCharge()).toBe(price);
  });
});

test('an edit waits for the cloud when another run of its order is cut off', async () => {
  const generate = studio.images.generate.bind(studio.images);
  // The job truly runs to its end; only the answer is changed to look unfinished. The picture thus
  // exists already, and the resumed edit has to pick it up without paying again.
  vi.spyOn(studio.images, 'generate').mockImplementationOnce(async (...input) => ({
    ...(await generate(...input)),
    status: 'running',
    results: [],
  }));
  await expect(order()).rejects.toThrow('可重新登录后继续恢复');
  await studio.canvasEdits.resumeForUser(studio.userId);
  await waitFor('completed');
  expect(await studio.readCharge()).toBe(price);
});

test('an edit that is confirmed again while the same one is under way joins its order for good', async () => {
  standIn.control.job({ next: { hold: true } });
  const save = studio.canvasAssets.saveManagedImage.bind(studio.canvasAssets);
  // Refusing only the result keeps both edits unfinished after the shared job is done, so both
  // have to find their way back to the same order when they resume.
  const disk = vi
    .spyOn(studio.canvasAssets, 'saveManagedImage')
    .mockImplementation((request) =>
      request.role === 'ai-result' ? Promise.reject(new Error('ENOSPC')) : save(request),
    );
  const generate = vi.spyOn(studio.images, 'generate');
  const edits = [order(), order()];
  // Both edits must have entered generate before the job may finish, or the second would come too
  // late to join.
  await vi.waitUntil(() => generate.mock.calls.length === 2);
  await studio.images.cancel('no job', studio.userId); // waits until both orders have been looked up
  await vi.waitUntil(() => studio.database.listJobs(studio.userId)[0]?.remoteJobId);
  standIn.control.release();
  await Promise.allSettled(edits);
  // The disk has to work again before the resume, which stores the result for each of the two
  // tasks.
  disk.mockRestore();
  await studio.canvasEdits.resumeForUser(studio.userId);
  await vi.waitUntil(async () => {
    const tasks = await studio.canvasEdits.listTasks(studio.userId);
    return tasks.every(({ status }) => status === 'completed');
  });
  expect(await studio.readCharge()).toBe(price);
});

// With one edit stopped the other still needs the picture, so the job completes and costs 8. With
// both stopped nobody waits for it, and the job is canceled at no charge.
test.each([
  [1, ['canceled', 'completed'], price],
  [2, ['canceled', 'canceled'], 0],
])('an order that two edits share goes on until both are stopped: %i of 2', async (count, statuses, charge) => {
  standIn.control.job({ next: { hold: true } });
  const edits = [order(), order()].map((edit) => edit.catch(ignore));
  const tasks = await vi.waitUntil(async () => {
    const listed = await studio.canvasEdits.listTasks(studio.userId);
    // One remote job number among the two tasks is enough to show that the shared order has
    // reached the cloud.
    return listed.length === 2 && listed.some(({ remoteJobId }) => remoteJobId) && listed;
  });
  for (const { requestId } of tasks.slice(0, count)) await studio.canvasEdits.cancel(studio.userId, requestId);
  // Released only when an edit is left to wait for the picture. With both stopped, the edits must
  // end although the job is still held.
  if (count === 1) standIn.control.release();
  await Promise.all(edits);
  const ended = await studio.canvasEdits.listTasks(studio.userId);
  // Sorted because it doesn't matter which of the two tasks was the stopped one.
  expect(ended.map(({ status }) => status).toSorted()).toEqual(statuses);
  expect([countOrders(), await studio.readCharge()]).toEqual([1, charge]);
});

test('an edit that is ordered again while the cloud still stops the first one gets a picture of its own', async () => {
  standIn.control.job({ next: { hold: true } });
  const first = order().catch(ignore);
  const { requestId, remoteJobId } = await vi.waitUntil(async () => {
    const task = await readTask();
    return task?.remoteJobId && task;
  });
  // Holds back the request to cancel, so that the first job is marked as stopped here while the
  // cloud hasn't confirmed it yet.
  const release = studio.hold(`${orderPath}/${remoteJobId}/cancel`);
  const stop = studio.canvasEdits.cancel(studio.userId, requestId);
  // The second edit must start after this mark is stored. Before it, the first job would still
  // look like one that can be joined.
  await vi.waitUntil(() => studio.database.listJobs(studio.userId)[0]?.cancelRequestedAt);
  const offer = await quote();
  const second = confirm(offer);
  // The second task has to exist before the cancel goes on, or the two would no longer overlap.
  await vi.waitUntil(async () => (await studio.canvasEdits.listTasks(studio.userId)).length === 2);
  release();
  await Promise.all([first, stop]);
  expect(await second).toMatchObject({ requestId: offer.quoteId, chargedPoints: price });
  expect(await studio.readCharge()).toBe(price);
});

test('a stopped edit costs nothing, and a quote can be taken back', async () => {
  standIn.control.job({ next: { hold: true } });
  // Catching at once keeps the rejection from going unhandled while the test does other things,
  // and turns the error into text to compare.
  const outcome = order().catch((error: Error) => error.message);
  const { requestId } = await vi.waitUntil(async () => {
    const task = await readTask();
    return task?.remoteJobId && task;
  });
  // A cancel under another user's name changes nothing: the next check still finds the task
  // running.
  await studio.canvasEdits.cancel('somebody else', requestId);
  await expect(studio.canvasEdits.acknowledgeTask(studio.userId, requestId)).rejects.toThrow('任务仍在运行');
  await studio.canvasEdits.cancel(studio.userId, requestId);
  expect(await outcome).toBe('画布 AI 操作已取消，未完成部分不会扣积分。');
  expect(await readTask()).toMatchObject({ status: 'canceled', recoverable: false });

  const offer = await quote();
  // A quote is canceled by the number that its task would bear later, so the same call serves
  // before and after the confirmation.
  await studio.canvasEdits.cancel(studio.userId, offer.quoteId);
  await expect(confirm(offer)).rejects.toThrow('报价已失效');
  expect(await studio.readCharge()).toBe(0);
});

test('a stop finds the order of an edit also when the app died before the edit heard of it', async () => {
  standIn.control.job({ next: { hold: true } });
  const death = dieAt(studio.client, 'createManagedImageJob', { isDone: true });
  order().catch(ignore);
  await death;
  const file = join(studio.folder, 'canvas-ai-edit', 'tasks.json');
  const { tasks } = JSON.parse(await readFile(file, 'utf8'));
  // JSON.stringify drops undefined fields, so the stored task has no link to its job, as if the
  // app had died before writing it. The cancel must find the job without that link.
  await writeFile(file, JSON.stringify({ version: 1, tasks: [{ ...tasks[0], localJobId: undefined }] }));
  const next = await studio.restart();
  // Not awaited, because the job is still held in the cloud and the resume would wait for it.
  next.images.resumePendingJobs(next.userId, ignore).catch(ignore);
  await next.canvasEdits.cancel(next.userId, tasks[0].requestId);
  await vi.waitUntil(() => next.database.listPendingImageJobs(next.userId).length === 0);
  expect(await next.readCharge()).toBe(0);
});

test('an edit that is stopped while its order is prepared is never ordered', async () => {
  const offer = await quote();
  const outcome = confirm(offer).catch((error: Error) => error.message);
  // Called without a pause after confirm, so it strikes while the order is still being prepared.
  // No task is left behind, not even a canceled one.
  await studio.canvasEdits.cancel(studio.userId, offer.quoteId);
  expect(await outcome).toMatch('画布 AI 操作已取消');
  expect([await readTask(), countOrders()]).toEqual([undefined, 0]);
});

test('an edit that was refused is ordered again only when the user confirms it again', async () => {
  standIn.control.rule({ match: { method: 'POST', path: orderPath }, action: { status: 402 } });
  await order().catch(ignore);
  // From here the server accepts orders again, so a refused edit that wrongly resumed would
  // succeed and raise the charge to 16.
  standIn.control.reset();
  expect(await order()).toMatchObject({ chargedPoints: price });
  await studio.canvasEdits.resumeForUser(studio.userId);
  await vi.waitUntil(async () =>
    (await studio.canvasEdits.listTasks(studio.userId)).every((task) => !task.recoverable),
  );
  expect(await studio.readCharge()).toBe(price);
});

test('an edit whose photo the line has kept goes on by itself, but not at a higher price', async () => {
  const cut = new ObstacleError('line', 'read ECONNRESET');
  // Only the upload of the photo fails. The order never leaves, so nothing has been paid when the
  // line comes back.
  studio.meddle((path, send) => (path.startsWith('/api/generation/input-assets') ? Promise.reject(cut) : send()));
  await order().catch(ignore);
  expect(await readTask()).toMatchObject({ errorMessage: expect.stringContaining('检查网络连接'), recoverable: true });
  studio.meddle((_path, send) => send());
  // Doubles the prices, from 8 to 16. The user agreed to 8, so the resumed edit has to stop and
  // can't be recovered without a new confirmation.
  standIn.control.switch({ prices: 2 });
  await studio.canvasEdits.resumeForUser(studio.userId);
  await vi.waitUntil(() => !studio.canvasEdits.hasActiveWork());
  expect(await readTask()).toMatchObject({
    errorMessage: expect.stringContaining(`${price}积分涨到 ${2 * price}积分`),
    recoverable: false,
  });
  expect(await studio.readCharge()).toBe(0);
});

test('an edit that was removed before it could be ordered is not made', async () => {
  standIn.control.job({ next: { hold: true } });
  // One failed send leaves a job pending in the database, which a later resume would order.
  vi.spyOn(studio.client, 'createManagedImageJob').mockRejectedValueOnce(new Error('fetch failed'));
  await order().catch(ignore);
  // Removing the task has to take the pending job along, or a picture would be made that no edit
  // waits for.
  await studio.canvasEdits.acknowledgeTask(studio.userId, (await readTask()).requestId);
  await vi.waitUntil(() => studio.database.listPendingImageJobs(studio.userId).length === 0);
  expect(await studio.readCharge()).toBe(0);
});

test('an edit whose project was deleted is given up for good', async () => {
  vi.spyOn(studio.client, 'createManagedImageJob').mockRejectedValueOnce(new Error('fetch failed'));
  await order().catch(ignore);
  // A second service over the same folder, so it reads the task that the first one stored. Its
  // ownership check fails as it would for a deleted project.
  const canvasEdits = new CanvasAiEditService({
    userDataPath: studio.folder,
    backend: studio.client,
    productShotService: studio.images,
    canvasAssetService: studio.canvasAssets,
    assertProjectOwned: () => Promise.reject(new Error('个人画布项目不存在或不属于当前账号。')),
  });
  await canvasEdits.resumeForUser(studio.userId);
  await vi.waitUntil(() => !canvasEdits.hasActiveWork());
  expect(await canvasEdits.listTasks(studio.userId)).toMatchObject([{ status: 'failed', recoverable: false }]);
});

test('a photo that has no room as PNG is ordered as WebP', async () => {
  // Without a replacement the spy calls through, so the edit runs as usual and the file handed to
  // generate can be read back. It must hold the given bytes, not a picture encoded anew.
  const generate = vi.spyOn(studio.images, 'generate');
  const bytes = await sharp(source.bytes).webp().toBuffer();
  await confirm(await quote(), { source: { mimeType: 'image/webp', bytes } });
  expect(await readFile(generate.mock.lastCall![0].sourceImagePath)).toEqual(bytes);
});

test('an edit whose task cannot be stored is never ordered', async () => {
  // A file where the folder belongs makes each write of the task file fail.
  await writeFile(join(studio.folder, 'canvas-ai-edit'), 'in the way');
  await expect(order()).rejects.toThrow();
  // With the obstacle gone, an edit left over in memory would be able to go on; the resume shows
  // that there is none.
  await rm(join(studio.folder, 'canvas-ai-edit'));
  await studio.canvasEdits.resumeForUser(studio.userId);
  expect([await readTask(), studio.canvasEdits.hasActiveWork(), countOrders()]).toEqual([undefined, false, 0]);
});

test('without a network an edit is tried again now and then, not all the time', async () => {
  const create = vi.spyOn(studio.client, 'createManagedImageJob').mockRejectedValue(new Error('fetch failed'));
  await order().catch(ignore);
  for (let poll = 0; poll < 3; poll += 1) {
    await studio.canvasEdits.resumeForUser(studio.userId);
    await vi.waitUntil(() => !studio.canvasEdits.hasActiveWork());
  }
  // The order and three polls make four chances, but only two of them reach the cloud; the other
  // polls fall within the waiting time.
  expect(create).toHaveBeenCalledTimes(2);
  create.mockRestore();
  // Moves the studio's clock on by a minute, which is enough for the next try to be due.
  studio.pass(60_000);
  await studio.canvasEdits.resumeForUser(studio.userId);
  await waitFor('completed');
});

// 'toString' is a name that every plain object inherits, so looking up operations in an object
// without checking for own keys would let it through.
test.each<[string, Partial<CanvasAiEditQuoteRequest>]>([
  ['画布项目编号无效。', { projectId: '../canvas' }],
  ['画布 AI 操作类型无效。', { operation: 'toString' as never }],
  ['画布 AI 图片比例无效。', { aspectRatio: '4:5:6' }],
  ['必须先创建选区', { maskMode: 'none' }],
  ['不应附加局部蒙版', { operation: 'outpaint' }],
])('no price is asked for: %s', async (message, request) => {
  const ask = vi.spyOn(studio.client, 'quoteManagedImageJob');
  await expect(quote(request)).rejects.toThrow(message);
  expect(ask).not.toHaveBeenCalled();
});

const attachment = {
  documentRevision: 3,
  sourceImagePath: '/a.png',
  maskMode: 'inside' as const,
  crop: { x: -4, y: 0, width: 80, height: 100 },
};

// Limits are passed by the least amount: 4001 characters, and 20 MB plus one byte. The large mask
// isn't a PNG either, so its message also shows that the size is checked before the content.
test.each<[string, Partial<CanvasAiEditConfirmRequest>]>([
  ['不能为空且不能超过 4000 个字符', { prompt: '字'.repeat(4001) }],
  ['待编辑画布必须是 PNG 图片。', { source: { mimeType: 'image/jpeg', bytes: source.bytes } }],
  ['待编辑画布文件内容不是有效 PNG。', { source: { mimeType: 'image/png', bytes: Buffer.from('not a png') } }],
  ['画布 AI 蒙版必须小于 20MB。', { mask: { mimeType: 'image/png', bytes: new Uint8Array(20 * 1024 * 1024 + 1) } }],
  ['需要有效选区蒙版', { mask: undefined }],
  ['报价未包含参考图', { reference: source }],
  ['附着信息与报价不一致', { attachment: { ...attachment, maskMode: 'none' } }],
  ['选区过于复杂', { attachment: { ...attachment, selection: 'x'.repeat(2_000_000) } }],
])('nothing is ordered: %s', async (message, request) => {
  const offer = await quote();
  await expect(confirm(offer, request)).rejects.toThrow(message);
  // A faulty request uses up the quote, so the correct one that follows needs a new offer.
  await expect(confirm(offer)).rejects.toThrow('报价已失效');
  expect(countOrders()).toBe(0);
});

test('a price that has changed or grown old is not charged', async () => {
  const offer = await quote();
  const ask = studio.client.quoteManagedImageJob.bind(studio.client);
  // The new look at the price during the confirmation gives 9 instead of the 8 agreed to, and that
  // one point is enough to refuse.
  vi.spyOn(studio.client, 'quoteManagedImageJob').mockImplementationOnce(async (request) => ({
    ...(await ask(request)),
    estimatedPoints: price + 1,
  }));
  await expect(confirm(offer)).rejects.toThrow('画布 AI 价格已更新，请重新获取报价后确认。');
  const old = await quote();
  // Five minutes later the quote has run out, though its price is unchanged.
  studio.pass(300_000);
  await expect(confirm(old)).rejects.toThrow('报价已失效');
  expect(countOrders()).toBe(0);
});

test('what the page is done with makes room in the task file for what it is not', async () => {
  await confirm(await quote(), { attachment });
  const file = join(studio.folder, 'canvas-ai-edit', 'tasks.json');
  const { tasks } = JSON.parse(await readFile(file, 'utf8'));
  // Together with the finished edit these fill the file with 100 tasks. Dated far ahead, they
  // count as the newest, so dropping tasks by age alone would lose the edit that the page hasn't
  // taken yet.
  const claimed = Array.from({ length: 99 }, (_, index) => ({
    ...tasks[0],
    requestId: `claimed-${index}`,
    status: 'claimed',
    createdAt: '2099-01-01T00:00:00.000Z',
  }));
  await writeFile(file, JSON.stringify({ version: 1, tasks: [...tasks, ...claimed] }));
  const next = await studio.restart();
  await order(next);
  const last = await next.restart();
  // Both edits outlive the restart, newest first, and the older one still has its attachment.
  // Claimed tasks aren't listed.
  expect(await last.canvasEdits.listTasks(last.userId)).toMatchObject([{}, { attachment, status: 'completed' }]);
});
