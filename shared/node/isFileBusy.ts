import { hasErrorCode } from './hasErrorCode.ts';

/** What Windows says of a file that another program holds open. */
const busyCodes = ['EPERM', 'EBUSY', 'EACCES'];

export const isFileBusy = (error: unknown): boolean => busyCodes.some((code) => hasErrorCode(error, code));
