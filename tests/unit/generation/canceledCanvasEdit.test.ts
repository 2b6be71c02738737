import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { openStudio } from '../../doubles/openStudio.ts';
import { startStandIn } from '../../doubles/startStandIn.ts';

test('a canvas edit that is cancelled while its order is being prepared is neither made nor charged', async () => {
  const standIn = await startStandIn();
  const { canvasEdits, userId, photo, readCharge, close } = await openStudio(standIn);
  const quote = await canvasEdits.quote(userId, {
    projectId: 'project-1',
    operation: 'retouch',
    quality: 'high',
    aspectRatio: '4:5',
    maskMode: 'none',
    referenceImageCount: 0,
  });
  const source = { mimeType: 'image/png' as const, bytes: new Uint8Array(await readFile(photo)) };
  // Not awaited, so that the cancellation arrives while the order is under way.
  const order = canvasEdits.confirm(userId, {
    ...quote,
    expectedPoints: quote.estimatedPoints,
    prompt: '更亮',
    source,
  });
  // The expectation is attached before the cancellation; otherwise the rejection could come while
  // nobody handles it.
  const refusal = expect(order).rejects.toThrow('画布 AI 操作已取消');
  await canvasEdits.cancel(userId, quote.quoteId);
  await refusal;
  expect([await canvasEdits.listTasks(userId), await readCharge()]).toEqual([[], 0]);
  await close();
  await standIn.stop();
});
