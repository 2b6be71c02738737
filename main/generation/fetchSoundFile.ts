import { ManagedHttpError } from '../cloud/managedRequestErrors.ts';
import { isRecoverableManagedFailure } from './isRecoverableManagedFailure.ts';

const attempts = 3;

/**
 * Fetches a file that has been paid. One that arrives spoilt, by a proxy for example, is fetched anew before that counts.
 * Failures that say something about the line or the job are the caller's.
 */
export async function fetchSoundFile<Result>(fetchFile: () => Promise<Result>): Promise<Result> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await fetchFile();
    } catch (error) {
      const isSpoilt = !(error instanceof ManagedHttpError) && !isRecoverableManagedFailure(error, true);
      if (!isSpoilt || attempt === attempts) throw error;
    }
  }
}
