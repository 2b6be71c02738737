/**
 * Turns any thrown value into text; an Error with an empty message still yields an empty string.
 */
const silent: readonly unknown[] = [undefined, null, ''];

export function getErrorMessage(error: unknown): string {
  if (error instanceof Error) return error.message;
  return silent.includes(error) ? '未知错误' : String(error);
}
