const codes = new Set<unknown>(['ENOSPC', 'EACCES', 'EPERM', 'EBUSY', 'EMFILE', 'ENFILE', 'EROFS', 'EIO']);

/** True when the system could not use a file, as on a disk that is full or not to be written to. */
export const isDiskError = (error: unknown): boolean => codes.has((error as NodeJS.ErrnoException | null)?.code);
