import { findObstacle } from '../../shared/node/findObstacle.ts';
import { ManagedHttpError } from '../cloud/managedRequestErrors.ts';
import { JobEndedError } from './JobEndedError.ts';

/** In milliseconds. What spoils a file, a proxy for example, may be over a little later. */
const pauses = [1000, 2000];

/** Fetches a file that has been paid; one that arrives spoilt is fetched anew. All other failures are the caller's. */
export async function fetchSoundFile<Result>(
  fetchFile: () => Promise<Result>,
  wait: (milliseconds: number) => Promise<void>,
): Promise<Result> {
  for (const pause of pauses) {
    try {
      return await fetchFile();
    } catch (error) {
      if (findObstacle(error) || error instanceof ManagedHttpError || error instanceof JobEndedError) throw error;
    }
    await wait(pause);
  }
  return fetchFile();
}
