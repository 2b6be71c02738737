/*
 * Checks what the page's api sends to the main process and what it makes of the answers.
 * `openBridge` puts the api over a fake transport that records each call and answers from a table
 * keyed by channel.
 */
import { expect, test } from 'vitest';
import { createLensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import { ObstacleError } from '../../../shared/obstacles.ts';

type Answers = Record<string, (...args: unknown[]) => unknown>;

/** The bridge over a main process that answers as scripted. */
function openBridge(answers: Answers = {}) {
  const calls: unknown[][] = [];
  const api = createLensmoraApi({
    platform: 'linux',
    async invoke(channel, ...args) {
      // Recorded before the answer is looked up, so a call that fails is in the log too. A channel
      // without a script answers undefined.
      calls.push([channel, ...args]);
      return answers[channel]?.(...args);
    },
    on: () => () => undefined,
    getPathForFile: () => '',
  });
  return { api, calls };
}

test('a prompt reaches the page only once the main process knows that it has arrived', async () => {
  const delivery = { payload: { prompt: '一只杯子' }, receipt: { deliveryId: 'd' } };
  const { api, calls } = openBridge({ 'prompt:generate': () => delivery });
  // The page gets the payload itself, without the receipt. The receipt goes back on a second
  // channel before the promise resolves.
  expect(await api.generatePrompt({ idempotencyKey: 'k' } as never)).toBe(delivery.payload);
  expect(calls).toEqual([
    ['prompt:generate', { idempotencyKey: 'k' }],
    ['prompt:acknowledge-delivery', delivery.receipt],
  ]);

  const refuse = () => {
    throw new Error('账号已切换，请重新操作。');
  };
  const refusing = openBridge({ 'prompt:generate': () => delivery, 'prompt:acknowledge-delivery': refuse });
  // The prompt was generated, but its arrival was refused, so the page gets the refusal and not
  // the prompt.
  await expect(refusing.api.generatePrompt({} as never)).rejects.toThrow('账号已切换，请重新操作。');
});

test('arguments travel in their order, and none where a question has none', async () => {
  const { api, calls } = openBridge();
  await api.removeCanvasQueueItem('project', 'item');
  // Called without a number of days, it sends 30.
  await api.getUsageAnalytics();
  // Used directly as a click handler, the method receives an event. That must not travel on, so
  // the channel stands alone in the log. The cast allows the extra argument.
  await (api.selectImages as (event: unknown) => Promise<unknown>)({ type: 'click' });
  expect(calls).toEqual([
    ['canvas:queue-remove', 'project', 'item'],
    ['billing:get-usage-analytics', 30],
    ['image:select-many'],
  ]);
});

test('every failure is one sentence for the user, and names what stood in the way', async () => {
  const { api } = openBridge({
    'history:list': () => {
      throw new ObstacleError('line', 'Error invoking remote method "history:list": Error: fetch failed');
    },
  });
  const message = '无法连接云端服务，请检查网络连接后重试。';
  // The raw text is replaced by a sentence for the user, while the kind of obstacle survives, so
  // callers can still tell a broken connection from other failures.
  await expect(api.listHistory()).rejects.toMatchObject({ message, obstacle: 'line' });
  // Half of a surrogate pair cannot be encoded in a URL. This method is synchronous, so it throws
  // instead of rejecting, and the anchors make sure that nothing follows the sentence.
  expect(() => api.toFileUrl('\ud800')).toThrow(/^操作失败，请稍后重试。$/);
});
