/** The name of a file without the times that its imports put before it: one was made of a copy of another. */
export const withoutImportTime = (fileName: string): string =>
  fileName.replace(/^(?:\d{4}-\d{2}-\d{2}T\d{2}-\d{2}-\d{2}-\d{3}Z-)+/, '');
