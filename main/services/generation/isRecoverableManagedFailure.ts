import { isManagedSessionPausedError } from '../backend/managedRequestErrors.ts';

const networkPattern =
  /network response lost|timeout|timed ?out|abort|socket|econn|fetch failed|\b50[0234]\b|网络|无法连接|连接中断|超时/i;
const laterPattern = /temporar|retry|稍后|暂时/i;
const fileSystemCodes = new Set(['ENOSPC', 'EACCES', 'EPERM', 'EBUSY', 'EMFILE', 'ENFILE', 'EROFS', 'EIO']);

/** The disk refused a result that has been made and paid; it can be fetched again. */
export function isFileSystemFailure(error: unknown): boolean {
  return fileSystemCodes.has((error as NodeJS.ErrnoException | null)?.code ?? '');
}

/** Whether a job goes on at the next opportunity. A final answer of the backend ends it; anything unclear does not. */
export function isRecoverableManagedFailure(error: unknown, hasRemoteJob: boolean): boolean {
  if (isManagedSessionPausedError(error)) return true;
  const { transient, status } = (error ?? {}) as { transient?: unknown; status?: unknown };
  if (transient === true) return true;
  // An expired sign-in says nothing about the job; the next plain request renews it.
  if (Number.isInteger(status)) return status === 401;
  if (hasRemoteJob && isFileSystemFailure(error)) return true;
  const message = error instanceof Error ? error.message : String(error);
  const named = Number(/\bHTTP\s*(\d{3})\b/i.exec(message)?.[1]);
  if (named >= 400 && named < 500) return [401, 408, 425, 429].includes(named);
  return networkPattern.test(message) || (hasRemoteJob && laterPattern.test(message));
}
