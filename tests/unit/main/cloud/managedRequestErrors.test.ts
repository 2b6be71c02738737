/*
 * Checks how errors of managed requests are told apart: by status, by code and by the shape that
 * readers see.
 */
import { expect, test } from 'vitest';
import { BackendNetworkError } from '../../../../main/cloud/backendErrors.ts';
import {
  isManagedSessionPausedError,
  ManagedHttpError,
  ManagedSessionPausedError,
} from '../../../../main/cloud/managedRequestErrors.ts';

test('only statuses that leave the outcome open are transient', () => {
  // 499 and 599 probe the edges: among the 4xx only 408, 425 and 429 count as transient, among the
  // 5xx each one tried.
  const transient = [400, 401, 404, 408, 409, 422, 425, 429, 499, 500, 503, 599].filter(
    (status) => new ManagedHttpError(status, '').transient,
  );
  expect(transient).toEqual([408, 425, 429, 500, 503, 599]);
});

test('a paused session is known by its code, whatever the class', () => {
  expect(isManagedSessionPausedError(new ManagedSessionPausedError())).toBe(true);
  expect(isManagedSessionPausedError({ code: 'MANAGED_SESSION_PAUSED' })).toBe(true);
  // The bare code as a string is no match; it has to be the code of an object.
  for (const other of ['MANAGED_SESSION_PAUSED', undefined, null, 1, new Error('x')])
    expect(isManagedSessionPausedError(other)).toBe(false);
});

test('readers outside the client see a backend network error as a managed one', () => {
  const error = new BackendNetworkError('断线', { cause: new Error('reset') });
  expect(error).toMatchObject({ name: 'ManagedNetworkError', transient: true, message: '断线' });
});
