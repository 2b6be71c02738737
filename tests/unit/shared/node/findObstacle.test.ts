/*
 * Sorts errors by what stands in the way of the work: session, line, cloud, credits or disk.
 * Anything else gives undefined.
 */
import { expect, test } from 'vitest';
import {
  ManagedHttpError,
  ManagedNetworkError,
  ManagedSessionPausedError,
} from '../../../../main/cloud/managedRequestErrors.ts';
import { findObstacle } from '../../../../shared/node/findObstacle.ts';

// The code may lie deeper in the chain of causes: the second ENOSPC is two levels down, on a plain
// object. EACCES counts as the line here because a network error wraps it.
test.each([
  [new ManagedSessionPausedError(), 'session'],
  [new ManagedHttpError(401, ''), 'session'],
  [new ManagedHttpError(302, ''), 'line'],
  [new ManagedNetworkError('', { cause: Object.assign(new Error(), { code: 'EACCES' }) }), 'line'],
  [new ManagedHttpError(429, ''), 'cloud'],
  [new ManagedHttpError(503, ''), 'cloud'],
  [new ManagedHttpError(402, ''), 'credits'],
  [Object.assign(new Error(), { code: 'ENOSPC' }), 'disk'],
  [new Error('未能保存。', { cause: new Error('', { cause: { code: 'ENOSPC' } }) }), 'disk'],
  [new ManagedHttpError(422, ''), undefined],
  [new Error('所需文件不存在。'), undefined],
  [undefined, undefined],
])('what stands in the way: %s is "%s"', (error, obstacle) => expect(findObstacle(error)).toBe(obstacle));
