import { getErrorMessage } from '../../shared/node/getErrorMessage.ts';
import { isManagedSessionPausedError } from '../cloud/managedRequestErrors.ts';
import { isFileSystemFailure } from './DiskFailures.ts';

// Whether a job goes on at the next opportunity. A final answer of the backend ends it; anything unclear does not.

/** An answer that can't be read was cut short, or came from a proxy: it says nothing about the job either. */
const networkPattern =
  /network\s+response\s+lost|timeout|timed ?out|abort|socket|econn|fetch\s+failed|\b50[0234]\b|网络|无法连接|连接中断|超时|响应格式异常/i;
const laterPattern = /temporar|retry|稍后|暂时/i;

/** For videos. */
export function isRecoverableManagedRequest(error: unknown, hasRemoteJob: boolean): boolean {
  return judgeByKind(error, hasRemoteJob) ?? judgeByWords(getErrorMessage(error), hasRemoteJob);
}

/** For pictures, whose failures may name the backend's status only in their text. */
export function isRecoverableManagedFailure(error: unknown, hasRemoteJob: boolean): boolean {
  const message = getErrorMessage(error);
  return judgeByKind(error, hasRemoteJob) ?? judgeByNamedStatus(message) ?? judgeByWords(message, hasRemoteJob);
}

function judgeByKind(error: unknown, hasRemoteJob: boolean): boolean | undefined {
  const { transient, status } = (error ?? {}) as { transient?: unknown; status?: unknown };
  if (isManagedSessionPausedError(error) || transient === true) return true;
  // An expired sign-in says nothing about the job; the next plain request renews it.
  if (Number.isInteger(status)) return status === 401;
  return hasRemoteJob && isFileSystemFailure(error) ? true : undefined;
}

function judgeByNamedStatus(message: string): boolean | undefined {
  const status = Number(/\bHTTP\s+(\d{3})\b/i.exec(message)?.[1]);
  return status >= 400 && status < 500 ? [401, 408, 425, 429].includes(status) : undefined;
}

function judgeByWords(message: string, hasRemoteJob: boolean): boolean {
  return networkPattern.test(message) || (hasRemoteJob && laterPattern.test(message));
}
