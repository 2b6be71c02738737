/*
 * Checks what the page gets to hear while a picture or video is generated: which request a report
 * belongs to, who may see it and how a failure arrives. `createStudio` puts one fake `generate`
 * behind both services, and the real handlers and gates run around it. The prompt steers the fake,
 * and whatever reaches the sender is collected in `sent`.
 */
import { expect, test } from 'vitest';
import { GenerationGates, type GenerationGateDependencies } from '../../../../main/generation/GenerationGates.ts';
import { createGenerationHandlers, type GenerationDependencies } from '../../../../main/handlers/generationHandlers.ts';
import type { RequestContext } from '../../../../main/handlers/IpcHandlers.ts';
import type { ProductShotRequest, VideoGenerationRequest } from '../../../../shared/records/generation.ts';

/** Each generation reports twice; between the reports somebody else signs in when the request says so. */
function createStudio() {
  const sent: object[] = [];
  // Handlers and gates share this object, so changing `userId` during a generation acts as a new
  // sign-in for both.
  const accountService = {
    userId: 'ann',
    getSession: () => ({ userId: accountService.userId }),
    requireSession: () => ({ userId: accountService.userId }),
  };
  const generate = async ({ prompt }: { prompt: string }, report: (progress: object) => void) => {
    report({ jobId: '1' });
    if (prompt === 'leave') accountService.userId = 'bob';
    if (prompt === 'fail') throw Object.assign(new Error('HTTP 401'), { recoverable: true });
    report({ jobId: '2' });
    // Keeps the reporter for use after the answer, when the request is already over.
    reportLate = () => report({ jobId: '2', status: 'completed' });
    return {};
  };
  let reportLate = (): void => {};
  const engines = { accountService, productShotService: { generate }, videoGenerationService: { generate } };
  const handlers = createGenerationHandlers({
    ...engines,
    generationGates: new GenerationGates(engines as unknown as GenerationGateDependencies),
  } as unknown as GenerationDependencies);
  const sender = { destroyed: false, send: (_channel: string, progress: object) => void sent.push(progress) };
  const context = { sender, userId: 'ann' } as unknown as RequestContext;
  const order = { providerId: 'tovira-cloud', modelId: 'gpt-image-2', prompt: '' };
  return {
    sent,
    sender,
    // Looks the variable up when called. Returning `reportLate` itself would hand out the empty
    // function it starts with.
    reportLate: () => reportLate(),
    drawPicture: async (request: object) =>
      handlers['product:generate'](context, { ...order, ...request } as unknown as ProductShotRequest),
    makeVideo: async (request: object) =>
      handlers['video:generate'](context, { ...order, ...request } as unknown as VideoGenerationRequest),
  };
}

test('the page can tell the progress of its own request from that of others', async () => {
  const { sent, drawPicture, makeVideo } = createStudio();
  await drawPicture({});
  await drawPicture({ idempotencyKey: ' key ' });
  await makeVideo({ idempotencyKey: ' key ' });
  // Each of the three generations reports twice, so indexes 0, 2 and 4 are the first reports. The
  // picture request gets its key back with the blanks, the video request gets it trimmed.
  expect(sent.filter((_, index) => index % 2 === 0)).toEqual([
    { jobId: '1' },
    { jobId: '1', requestId: ' key ' },
    { jobId: '1', requestId: 'key' },
  ]);
  sent.length = 0;
  // A blank video key is replaced by a generated id, which must be the same in both reports.
  await makeVideo({ idempotencyKey: ' ' });
  const [first, second] = sent as { requestId: string }[];
  expect(first?.requestId).toMatch(/^[\da-f-]{36}$/);
  expect(second?.requestId).toBe(first?.requestId);
});

test('an end that comes after the answer belongs to no request', async () => {
  const { sent, drawPicture, reportLate } = createStudio();
  await drawPicture({ idempotencyKey: 'key' });
  reportLate();
  // The job is still named, but the request id is gone, although the call had a key.
  expect(sent.at(-1)).toEqual({ jobId: '2', status: 'completed' });
});

test('nobody else sees the progress, and a page that has closed does no harm', async () => {
  const { sent, drawPicture } = createStudio();
  await drawPicture({ prompt: 'leave' });
  // The first report was sent while Ann was signed in; the second came after Bob's sign-in and is
  // held back.
  expect(sent).toHaveLength(1);
  // The context still names Ann while the account is now Bob's, so a further request is refused.
  await expect(drawPicture({})).rejects.toThrow('当前登录账号与工作流不一致。');
  const closed = createStudio();
  closed.sender.destroyed = true;
  await closed.drawPicture({});
  expect(closed.sent).toEqual([]);
});

test('a failure reaches the page as one sentence, and a retired model makes no job', async () => {
  const { sent, drawPicture } = createStudio();
  const failure = await drawPicture({ prompt: 'fail' }).catch((error: unknown) => error);
  expect(failure).toBeInstanceOf(Error);
  // The fake adds `recoverable` to its error, and the page must get an error without it.
  expect(failure).not.toHaveProperty('recoverable');
  sent.length = 0;
  await expect(drawPicture({ providerId: 'aliyun', modelId: 'old' })).rejects.toThrow('旧版本地直连图片模型已停用');
  // The refusal comes before any report, so the page never hears of a job.
  expect(sent).toEqual([]);
});
