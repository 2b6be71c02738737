import { findObstacle } from '../../shared/node/findObstacle.ts';
import { getErrorMessage } from '../../shared/node/getErrorMessage.ts';
import { isPassing } from '../../shared/obstacles.ts';
import { JobEndedError } from './JobEndedError.ts';

// Whether a job goes on at the next opportunity. One that the cloud has taken on is paid: only its own record or the
// app's time limit ends it. An order that may not have arrived ends with a clear refusal.

/** An answer that can't be read was cut short, or came from a proxy: it says nothing about the order. */
const networkPattern =
  /network\s+response\s+lost|timeout|timed ?out|abort|socket|econn|fetch\s+failed|\b50[0234]\b|网络|无法连接|连接中断|超时|响应格式异常/i;

/** For videos. */
export function isRecoverableManagedRequest(error: unknown, isTaken: boolean): boolean {
  return judgeByKind(error, isTaken) ?? networkPattern.test(getErrorMessage(error));
}

/** For pictures, whose failures may name the backend's status only in their text. */
export function isRecoverableManagedFailure(error: unknown, isTaken: boolean): boolean {
  const message = getErrorMessage(error);
  return judgeByKind(error, isTaken) ?? judgeByNamedStatus(message) ?? networkPattern.test(message);
}

function judgeByKind(error: unknown, isTaken: boolean): boolean | undefined {
  if (isTaken) return !(error instanceof JobEndedError);
  if (isPassing(findObstacle(error))) return true;
  return typeof (error as { status?: unknown } | null)?.status === 'number' ? false : undefined;
}

function judgeByNamedStatus(message: string): boolean | undefined {
  const status = Number(/\bHTTP\s+(\d{3})\b/i.exec(message)?.[1]);
  return status >= 400 && status < 500 ? [401, 408, 425, 429].includes(status) : undefined;
}
