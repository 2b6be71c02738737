/*
 * Registers the handlers of the whole folder with a `requireUserId` that refuses, calls each
 * channel once and collects those that did not answer with the refusal. Handlers are found by the
 * names of their factories, so a new file in the folder is covered without a change here. A new
 * channel has to refuse or be matched by one of the exceptions.
 */
import { readdir } from 'node:fs/promises';
import { resolve } from 'node:path';
import { expect, test } from 'vitest';
import type { RequestHandler } from '../../../../platform/index.ts';
import type { IpcHandlers } from '../../../../main/handlers/IpcHandlers.ts';
import { registerIpc } from '../../../../main/registerIpc.ts';

type CreateHandlers = (dependencies: unknown) => IpcHandlers;

/** Stands for every service: has every method, and each answers itself. */
const anything: unknown = new Proxy(() => {}, {
  // Awaiting an object with a callable `then` waits for that call to settle. Without this
  // exception an awaited service would hang.
  get: (_target, name) => (name === 'then' ? undefined : anything),
  apply: () => anything,
});

const folder = resolve(import.meta.dirname, '../../../../main/handlers');
const handlers = new Map<string, RequestHandler>();
for (const file of await readdir(folder)) {
  const module = (await import(resolve(folder, file))) as Record<string, CreateHandlers>;
  const shell = { handle: (channel: string, handler: RequestHandler) => void handlers.set(channel, handler) };
  const requireUserId = () => {
    throw new Error('请先登录账号。');
  };
  for (const [name, create] of Object.entries(module)) {
    // Other exports of these modules are passed over, and the factories get the proxy for all
    // their dependencies.
    if (/^create\w+Handlers$/.test(name)) registerIpc(shell, { requireUserId }, create(anything));
  }
}

/** Sign-in itself, what belongs to no account, and what the backend's client checks. */
const open = [
  /^(app|app-update|auth|billing|models|feedback|export):/,
  /^image:(import|select|select-many|read-local-for-canvas|persist-ratio-adaptation|discard-ratio-adaptation)$/,
  /^payments:(?!(open|show|resize)-)/,
  /^canvas:export-image$/,
];

test('whoever is not signed in is refused, wherever no exception is made', async () => {
  const answered: string[] = [];
  for (const [channel, handler] of handlers) {
    const window = anything as Parameters<RequestHandler>[0]['window'];
    // The async wrapper turns a handler's immediate throw into a rejection, so both kinds of
    // failure reach the same place.
    const answer = (async () => handler({ window }, 'id', {}))();
    const message = await answer.then(
      () => '',
      (error: Error) => error.message,
    );
    // Any other error counts as an answer too, since the handler got past the sign-in check.
    if (message !== '请先登录账号。') answered.push(channel);
  }
  expect(answered.filter((channel) => !open.some((exception) => exception.test(channel)))).toEqual([]);
  // Guards against an empty success: if no handlers were found, the check above would pass with
  // nothing tested.
  expect(answered).toEqual(expect.arrayContaining(['auth:login', 'image:import']));
});
