import { withTimeLimit } from '../../../shared/withTimeLimit.ts';

const readLimit = 60_000;
const slowAfter = 5000;

/** Gives up waiting after the limit; the work itself goes on. */
export const withPersonalCanvasTimeout = <Value>(
  promise: Promise<Value>,
  milliseconds: number,
  message: string,
): Promise<Value> => withTimeLimit(milliseconds, new Error(message), () => promise);

/** For reading a picture or a project; `onSlow` hears of it once when that takes long. */
export async function withPersonalCanvasRead<Value>(promise: Promise<Value>, onSlow: () => void): Promise<Value> {
  const timer = setTimeout(onSlow, slowAfter);
  try {
    return await withPersonalCanvasTimeout(promise, readLimit, '读取修图项目超时，请检查网络后重试。');
  } finally {
    clearTimeout(timer);
  }
}
