/*
 * Checks when reuseOrderIdempotencyKey keeps the key of an order and when it has a new one made.
 */
import { expect, test } from 'vitest';
import { reuseOrderIdempotencyKey } from '../../../../renderer/account/recharge/checkoutState.ts';

test('an order that is tried again keeps its key; another channel or plan, and the way back, get new ones', () => {
  let count = 0;
  const createKey = (): string => `key-${(count += 1)}`;
  let record: Parameters<typeof reuseOrderIdempotencyKey>[0] = null;
  // Each result becomes the next record, so only the latest order is remembered: the fifth equals
  // the first but follows alipay:b, and gets key-4.
  const keys = (['wechat:a', 'wechat:a', 'alipay:a', 'alipay:b', 'wechat:a'] as const).map((order) => {
    const [channel, planId] = order.split(':') as ['wechat' | 'alipay', string];
    record = reuseOrderIdempotencyKey(record, channel, planId, createKey);
    return record.idempotencyKey;
  });
  expect(keys).toEqual(['key-1', 'key-1', 'key-2', 'key-3', 'key-4']);
});
