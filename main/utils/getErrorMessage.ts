export function getErrorMessage(error: unknown): string {
  if (error instanceof Error) return error.message;
  return [error].join('') || '未知错误'; // A missing value joins as the empty text.
}
