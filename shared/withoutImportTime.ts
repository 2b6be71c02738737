/** The name of a file without the time that its import put before it. */
export const withoutImportTime = (fileName: string): string =>
  fileName.replace(/^\d{4}-\d{2}-\d{2}T\d{2}-\d{2}-\d{2}-\d{3}Z-/, '');
