/*
 * Loses the page of a window repeatedly under fake timers and checks that createWindow reloads it,
 * until the losses come too close together and the app is ended. The log keeps the order of the
 * calls.
 */
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createWindow, type WindowDependencies } from '../../../../main/window/createWindow.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a lost page is opened again; one that is lost again and again ends the app, which says why', async () => {
  const log: string[] = [];
  const note = (name: string) => async () => void log.push(name);
  const window = Object.assign(new EventEmitter(), { reload: note('reload') });
  createWindow({
    shell: { createWindow: () => window, showFailure: note('say why') },
    preload: '',
    closeProtocol: { reset: () => {}, handlePageLost: () => {}, shutDown: note('end') },
    checkout: { close: () => {} },
  } as unknown as WindowDependencies);

  // Nine losses an hour apart never add up, so each leads to a reload.
  for (let hour = 0; hour < 9; hour++) {
    window.emit('page-gone');
    await vi.advanceTimersByTimeAsync(3_600_000);
  }
  expect(log).toEqual(Array(9).fill('reload'));
  log.length = 0;
  // Only 5 seconds apart, three losses are met with a reload; the fourth shows the failure first
  // and then ends the app.
  for (let loss = 0; loss < 4; loss++) {
    window.emit('page-gone');
    await vi.advanceTimersByTimeAsync(5000);
  }
  expect(log).toEqual(['reload', 'reload', 'reload', 'say why', 'end']);
});
