/** Tells failures of the system apart, such as "ENOENT" for a missing file. */
export function hasErrorCode(error: unknown, code: string): boolean {
  return error instanceof Error && 'code' in error && error.code === code;
}
