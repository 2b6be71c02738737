/*
 * Builds the handlers of eight factories over one proxy and calls those with personal channels as
 * a sender without an account, expecting the login error from each.
 */
import { expect, test } from 'vitest';
import { createAccountHandlers } from '../../../main/handlers/accountHandlers.ts';
import { createCommerceHandlers } from '../../../main/handlers/commerceHandlers.ts';
import { createGalleryHandlers } from '../../../main/handlers/galleryHandlers.ts';
import { createGenerationHandlers } from '../../../main/handlers/generationHandlers.ts';
import { createHistoryHandlers } from '../../../main/handlers/historyHandlers.ts';
import { createImageHandlers } from '../../../main/handlers/imageHandlers.ts';
import { createPromptHandlers } from '../../../main/handlers/promptHandlers.ts';
import { createStorageHandlers } from '../../../main/handlers/storageHandlers.ts';

const sender = {} as never;
const signedOut = {
  sender,
  // The error comes from reading the id, so a handler that does its work without reading it is
  // answered and fails the test.
  get userId(): string {
    throw new Error('请先登录账号。');
  },
};
/** Stands for every service, each of their members, and what these answer. */
const service: object = new Proxy(() => sender, { get: () => service });
const services = service as never;
const handlers = {
  ...createStorageHandlers(services),
  ...createAccountHandlers(services),
  ...createPromptHandlers(services),
  ...createCommerceHandlers(services),
  ...createImageHandlers(services),
  ...createGenerationHandlers(services),
  ...createHistoryHandlers(services),
  ...createGalleryHandlers(services),
};
/**
 * The listed prefixes must open the channel name and end in a colon; the other two parts may stand
 * anywhere in it.
 */
const personal = /^(storage|workspace|prompt|product|video|history|gallery):|-ai-ratio|(open|show|resize)-alipay/;

test('no personal request is answered for somebody who is not signed in', async () => {
  const channels = Object.keys(handlers).filter((channel) => personal.test(channel));
  const answers = channels.map(async (channel) => {
    const handler = handlers[channel as keyof typeof handlers] as (...args: unknown[]) => unknown;
    // The inner async function turns a direct throw into a rejection, so one catch serves both
    // kinds of handler.
    const failure = await (async () => handler(signedOut, {}, {}))().catch((error: Error) => error.message);
    return [channel, failure];
  });
  // Each message is paired with its channel, so a mismatch shows which one.
  expect(await Promise.all(answers)).toEqual(channels.map((channel) => [channel, '请先登录账号。']));
});
